#include "biometrics/fingers/extraction/KFRidgeSmoothing.h"

#include <algorithm>

#include "biometrics/fingers/extraction/KFOrientation.h"
#include "core/base/KVectorised.h"
#include "core/services/lists/KList.h"

namespace {

constexpr KInt32 reach = KFLineWeights::reach;

struct Source {  // a row as it was before the pass, with the rows around it
  KInt32 width, height, stride, y;
  const KInt16* values;  // `reach` pixels before the row's first one; zeros lie around the image
  const KInt16* inside;  // the same with 1 in place of each pixel
};

[[gnu::always_inline]] inline KInt32 Weigh(const KFLineWeights::Line& line, KInt32 first, KInt32 last,
                                           const KInt16* middle, KSSizeType stride) {
  KInt32 sum = 0;
  for (KInt32 row = first; row <= last; row++) {
    const KInt16 *value = middle + row * stride, *weight = line.weights[reach + row];
    for (int i = 0; i < 16; i++) sum += value[i] * weight[i];
  }
  return sum;
}

// Smooths the pixels of a row whose count is not 0; without counts, all of them.
K_VECTORISED void SmoothRow(const Source source, const KFLineWeights& weights, const KUInt8* orientation,
                            const KUInt8* counts, KUInt8* result) {
  const double share = 1.0 / weights.total;
  const bool isAtRim = source.y < reach || source.y >= source.height - reach;
  const KInt16* middle = source.values;
  for (KInt32 x = 0; x < source.width; x++) {
    if (counts && !counts[x]) continue;
    const KFLineWeights::Line& line = weights.lines[orientation[x] & 127];
    const KInt32 sum = line.rows <= 2   ? Weigh(line, -2, 2, middle + x, source.stride)
                       : line.rows <= 4 ? Weigh(line, -4, 4, middle + x, source.stride)
                       : line.rows <= 5 ? Weigh(line, -5, 5, middle + x, source.stride)
                                        : Weigh(line, -reach, reach, middle + x, source.stride);
    if (isAtRim || x < reach || x >= source.width - reach) {
      const KInt32 first = std::max(-line.rows, -source.y),
                   last = std::min(line.rows, source.height - 1 - source.y);
      result[x] = KUInt8(sum / Weigh(line, first, last, source.inside + x, 0));
    } else {
      result[x] = KUInt8(KInt32((sum + 0.5) * share));  // half a unit makes up for the inexact share
    }
  }
}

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

// Keeps the rows of an image that a pass still needs, a band at a time.
class Pass {
 public:
  KResult Init(const KFWorkImage& source) {
    image = &source;
    stride = image->Width() + 16;
    K_TRY(inside.SetCount(stride));
    std::fill_n(&inside[reach], image->Width(), 1);
    return values.SetCount(stride * (bandHeight + 2 * reach));
  }

  // Asked for from the top to the bottom; what lies above may have changed.
  Source RowAt(KInt32 y) {
    if (y % bandHeight == 0) Load(y);
    return {image->Width(), image->Height(), stride, y, &values[(y % bandHeight + reach) * stride],
            inside.begin()};
  }

 private:
  static constexpr KInt32 bandHeight = 32;

  void Load(KInt32 top) {
    const KInt32 known = top > 0 ? 2 * reach : 0;
    std::copy_n(&values[bandHeight * stride], known * stride, values.begin());
    for (KInt32 i = known; i < bandHeight + 2 * reach; i++) {
      const KInt32 y = top + i - reach;
      KInt16* row = &values[i * stride];
      if (y >= 0 && y < image->Height())
        std::copy_n((*image)[y], image->Width(), row + reach);
      else
        std::fill_n(row, stride, 0);
    }
  }

  const KFWorkImage* image = nullptr;
  KInt32 stride = 0;
  KListOf<KInt16> values, inside;
};

}  // namespace

KResult KFSmoothAlongRidges(KFWorkImage& image, const KFWorkImage& orientation,
                            const KFLineWeights& weights) {
  Pass pass;
  K_TRY(pass.Init(image));
  for (KInt32 y = 0; y < image.Height(); y++)
    SmoothRow(pass.RowAt(y), weights, orientation[y], nullptr, image[y]);
  return 0;
}

KResult KFResmoothBinary(KFWorkImage& image, KInt32 radius, KInt32 passes, const KFLineWeights& weights) {
  KFWorkImage orientation;
  K_TRY(KFWorkImageCreate(image.Width(), image.Height(), &orientation));
  for (; passes > 0; passes--) {
    K_TRY(KFOrientationOnly(image, radius, orientation));
    K_TRY(KFSmoothAlongRidges(image, orientation, weights));
  }
  return 0;
}

KResult KFSmoothByCode(KFWorkImage& image, const KFWorkImage& orientation, KFWorkImage& density) {
  Pass pass;
  K_TRY(pass.Init(image));
  KListOf<KUInt8> counts;
  K_TRY(counts.SetCount(image.Width()));
  for (bool isSmoothing = true; isSmoothing;) {
    isSmoothing = false;
    for (KInt32 y = 0; y < image.Height(); y++) {
      const Source source = pass.RowAt(y);
      if (!TakeCounts(density[y], image.Width(), counts.begin())) continue;
      SmoothRow(source, KFLongLineWeights(), orientation[y], counts.begin(), image[y]);
      isSmoothing = true;
    }
  }
  return 0;
}
