#include "biometrics/fingers/extraction/KFRidgeSmoothing.h"

#include <algorithm>
#include <numeric>

#include "biometrics/fingers/extraction/KFOrientation.h"
#include "biometrics/fingers/pixels/KFLineSums.h"
#include "core/base/KVectorised.h"

namespace {

constexpr KInt32 reach = KFLineWeights::reach;

// How often the pixels of a row are still to be smoothed; counts one down. 0: none is.
K_VECTORISED KUInt8 TakeCounts(KUInt8* codes, KInt32 width, KUInt8* counts) {
  KUInt8 any = 0;
  for (KInt32 x = 0; x < width; x++) {
    const KUInt8 count = codes[x] & kfSmoothingCount;
    any |= count;
    counts[x] = count;
    codes[x] = KUInt8(codes[x] - (count > 0));
  }
  return any;
}

// Pixels whose count is 0 keep their value; without counts, none does.
K_VECTORISED void DivideRow(const KInt32* sums, KInt32 total, const KUInt8* counts, KInt32 width,
                            KUInt8* values) {
  const double share = 1.0 / total;  // half a unit makes up for it being inexact
  if (counts)
    for (KInt32 x = 0; x < width; x++)
      values[x] = counts[x] ? KUInt8(KInt32((sums[x] + 0.5) * share)) : values[x];
  else
    for (KInt32 x = 0; x < width; x++) values[x] = KUInt8(KInt32((sums[x] + 0.5) * share));
}

// How much of a line lies in the image. An image of ones tells; a small one, for all that counts is how far
// away the sides are, up to the lines' reach.
class Totals {
 public:
  KResult Init(const KFLineWeights& weights, const KFWorkImage& image) {
    height = image.Height();
    KFWorkImage ones;
    K_TRY(KFWorkImageCreate(std::min(image.Width(), size), std::min(height, size), &ones));
    std::fill(ones.begin(), ones.end(), 1);
    K_TRY(sums.Init(weights, ones.Width(), ones.Height()));
    sums.Load(ones, 0);
    K_TRY(columns.SetCount(image.Width()));
    for (KInt32 x = 0; x < image.Width(); x++) columns[x] = PlaceOf(x, image.Width());
    return 0;
  }
  void Find(KInt32 x, KInt32 y, const KUInt8* orientation, const KUInt8* counts, KInt32 count,
            KInt32* totals) const {
    sums.Sum(PlaceOf(y, height), &columns[x], orientation, counts, count, totals);
  }

 private:
  static constexpr KInt32 size = 2 * reach + 1;

  static KInt32 PlaceOf(KInt32 position, KInt32 length) {
    return position < reach || length <= size ? position : std::max(reach, position - length + size);
  }

  KInt32 height = 0;
  KFLineSums sums;
  KListOf<KInt32> columns;
};

// Smooths an image row by row, each pixel by what stood around it before.
class Pass {
 public:
  KResult Init(KFWorkImage& target, const KFWorkImage& directions, const KFLineWeights& weights) {
    image = &target;
    orientation = &directions;
    total = weights.total;
    K_TRY(totals.Init(weights, *image));
    K_TRY(lineSums.Init(weights, image->Width(), bandHeight));
    for (KListOf<KInt32>* row : {&columns, &sums, &totalsAtRim}) K_TRY(row->SetCount(image->Width()));
    std::iota(columns.begin(), columns.end(), 0);
    return 0;
  }

  void Begin() { lineSums.Forget(); }
  void SmoothRow(KInt32 y, const KUInt8* counts) {  // from the top to the bottom; some may be left out
    const KInt32 width = image->Width(), row = y % bandHeight;
    lineSums.Load(*image, y - row);
    lineSums.Sum(row, columns.begin(), (*orientation)[y], counts, width, sums.begin());
    DivideRow(sums.begin(), total, counts, width, (*image)[y]);
    if (y < reach || y >= image->Height() - reach || width <= 2 * reach) {
      CorrectRim(0, y, width, counts);
    } else {
      CorrectRim(0, y, reach, counts);
      CorrectRim(width - reach, y, reach, counts);
    }
  }

  void Smooth() {
    Begin();
    for (KInt32 y = 0; y < image->Height(); y++) SmoothRow(y, nullptr);
  }

 private:
  static constexpr KInt32 bandHeight = 16;

  void CorrectRim(KInt32 left, KInt32 y, KInt32 count, const KUInt8* counts) {  // where lines leave the image
    if (counts) counts += left;
    totals.Find(left, y, (*orientation)[y] + left, counts, count, totalsAtRim.begin());
    for (KInt32 i = 0; i < count; i++)
      if (!counts || counts[i]) (*image)[y][left + i] = KUInt8(sums[left + i] / totalsAtRim[i]);
  }

  KFWorkImage* image = nullptr;
  const KFWorkImage* orientation = nullptr;
  KInt32 total = 0;
  Totals totals;
  KFLineSums lineSums;
  KListOf<KInt32> columns, sums, totalsAtRim;
};

}  // namespace

KResult KFSmoothAlongRidges(KFWorkImage& image, const KFWorkImage& orientation,
                            const KFLineWeights& weights) {
  Pass pass;
  K_TRY(pass.Init(image, orientation, weights));
  pass.Smooth();
  return 0;
}

KResult KFResmoothBinary(KFWorkImage& image, KInt32 radius, KInt32 passes, const KFLineWeights& weights) {
  KFWorkImage orientation;
  Pass pass;
  K_TRY(KFWorkImageCreate(image.Width(), image.Height(), &orientation));
  K_TRY(pass.Init(image, orientation, weights));
  for (; passes > 0; passes--) {
    K_TRY(KFOrientationOnly(image, radius, orientation));
    pass.Smooth();
  }
  return 0;
}

KResult KFSmoothByCode(KFWorkImage& image, const KFWorkImage& orientation, KFWorkImage& density) {
  Pass pass;
  K_TRY(pass.Init(image, orientation, KFLongLineWeights()));
  KListOf<KUInt8> counts;
  K_TRY(counts.SetCount(image.Width()));
  for (bool isSmoothing = true; isSmoothing;) {
    isSmoothing = false;
    pass.Begin();
    for (KInt32 y = 0; y < image.Height(); y++) {
      if (!TakeCounts(density[y], image.Width(), counts.begin())) continue;
      pass.SmoothRow(y, counts.begin());
      isSmoothing = true;
    }
  }
  return 0;
}
