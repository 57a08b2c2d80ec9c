#include "biometrics/fingers/pixels/KFRowEdges.h"

#include <algorithm>

#include "core/services/lists/KList.h"

namespace {

// One side of the image; steps are counted inwards.
struct Side {
  KFWorkImage& image;
  bool isLeft;
  KListOf<KInt32> ends = {};  // the last white pixel of each row from the top, until a row has none

  KUInt8& At(KInt32 row, KInt32 step) { return image[row][isLeft ? step : image.Width() - 1 - step]; }

  KResult FindEnds(KInt32 threshold) {
    for (KInt32 row = 0; row < image.Height(); row++) {
      KInt32 end = 0, greatest = 0;
      for (KInt32 step = 0; step < image.Width() - 1 && At(row, step) >= threshold; step++)
        if (const KInt32 drop = At(row, step) - At(row, step + 1); drop > greatest) {
          greatest = drop;
          end = step;
        }
      if (greatest == 0) break;
      K_TRY(ends.Add(end));
    }
    return 0;
  }

  template <class F>
  void ForEachRowAround(KInt32 row, KInt32 radius, F use) {
    for (KInt32 i = std::max(0, row - radius); i <= std::min(ends.count - 1, row + radius); i++) use(i);
  }

  KResult SetEnds(KInt32 radius, KInt32 percentile) {
    KListOf<KUInt8> inside;
    for (KInt32 row = 0; row < ends.count; row++) {
      K_TRY(inside.Clear());
      KResult added = 0;
      ForEachRowAround(row, radius, [&](KInt32 i) { KKeepFirst(added, inside.Add(At(i, ends[i] + 1))); });
      K_TRY(added);
      std::sort(inside.begin(), inside.end(), std::greater<>());
      At(row, ends[row]) = inside[(percentile * (inside.count - 1) + 50) / 100];
    }
    return 0;
  }

  void FillOutwards(KInt32 radius) {
    bool isFilling = true;
    for (KInt32 beyond = 0; isFilling; beyond++) {
      isFilling = false;
      for (KInt32 row = 0; row < ends.count; row++) {
        if (beyond >= ends[row]) continue;
        KInt32 sum = 0, count = 0;
        ForEachRowAround(row, radius, [&](KInt32 i) {
          if (beyond >= ends[i]) return;
          sum += At(i, ends[i] - beyond);
          count++;
        });
        At(row, ends[row] - beyond - 1) = KUInt8(sum / count);
        isFilling = true;
      }
    }
  }
};

}  // namespace

KResult KFPadRowEdges(KFWorkImage& image, const KFRowPadding& padding) {
  Side sides[] = {{image, true}, {image, false}};
  for (Side& side : sides) K_TRY(side.FindEnds(padding.threshold));
  for (Side& side : sides) {
    K_TRY(side.SetEnds(padding.radius, padding.percentile));
    side.FillOutwards(padding.fillRadius);
  }
  return 0;
}
