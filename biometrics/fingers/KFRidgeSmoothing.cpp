#include "biometrics/fingers/KFRidgeSmoothing.h"

#include <algorithm>

#include "biometrics/fingers/KFOrientation.h"
#include "core/base/KVectorised.h"
#include "core/services/KList.h"

namespace {

constexpr KInt32 reach = KFLineWeights::reach;

struct Source {  // the image before the pass, with zeros around it
  KInt32 width, height, stride;
  const KInt16* values;
  const KInt16* inside;  // a row of it that has 1 in place of each pixel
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
K_VECTORISED void SmoothRow(const Source source, KInt32 y, const KFLineWeights& weights,
                            const KUInt8* orientation, const KUInt8* counts, KUInt8* result) {
  const double share = 1.0 / weights.total;
  const bool isAtRim = y < reach || y >= source.height - reach;
  const KInt16* middle = source.values + (y + reach) * source.stride;
  for (KInt32 x = 0; x < source.width; x++) {
    if (counts && !counts[x]) continue;
    const KFLineWeights::Line& line = weights.lines[orientation[x] & 127];
    const KInt32 sum = line.rows <= 2   ? Weigh(line, -2, 2, middle + x, source.stride)
                       : line.rows <= 4 ? Weigh(line, -4, 4, middle + x, source.stride)
                                        : Weigh(line, -reach, reach, middle + x, source.stride);
    if (isAtRim || x < reach || x >= source.width - reach) {
      const KInt32 first = std::max(-line.rows, -y), last = std::min(line.rows, source.height - 1 - y);
      result[x] = KUInt8(sum / Weigh(line, first, last, source.inside + x, 0));
    } else {
      result[x] = KUInt8(KInt32((sum + 0.5) * share));  // half a unit makes up for the inexact share
    }
  }
}

class Smoother {
 public:
  KResult Init(const KFWorkImage& image) {
    width = image.Width();
    height = image.Height();
    stride = width + 16;
    K_TRY(inside.SetCount(stride));
    std::fill_n(&inside[reach], width, 1);
    return values.SetCount(stride * (height + 2 * reach));
  }

  Source Load(const KFWorkImage& image) {
    for (KInt32 y = 0; y < height; y++) std::copy_n(image[y], width, &values[(y + reach) * stride + reach]);
    return {width, height, stride, values.begin(), inside.begin()};
  }

  void SmoothAll(KFWorkImage& image, const KFWorkImage& orientation, const KFLineWeights& weights) {
    const Source source = Load(image);
    for (KInt32 y = 0; y < height; y++) SmoothRow(source, y, weights, orientation[y], nullptr, image[y]);
  }

 private:
  KInt32 width = 0, height = 0, stride = 0;
  KListOf<KInt16> values, inside;
};

}  // namespace

KResult KFSmoothAlongRidges(KFWorkImage& image, const KFWorkImage& orientation,
                            const KFLineWeights& weights) {
  Smoother smoother;
  K_TRY(smoother.Init(image));
  smoother.SmoothAll(image, orientation, weights);
  return 0;
}

KResult KFResmoothBinary(KFWorkImage& image, KInt32 radius, KInt32 passes, const KFLineWeights& weights) {
  KFWorkImage orientation;
  K_TRY(KFWorkImageCreate(image.Width(), image.Height(), &orientation));
  Smoother smoother;
  K_TRY(smoother.Init(image));
  for (; passes > 0; passes--) {
    K_TRY(KFOrientationOnly(image, radius, orientation));
    smoother.SmoothAll(image, orientation, weights);
  }
  return 0;
}

KResult KFSmoothByCode(KFWorkImage& image, const KFWorkImage& orientation, KFWorkImage& density) {
  Smoother smoother;
  K_TRY(smoother.Init(image));
  KListOf<KUInt8> counts;
  K_TRY(counts.SetCount(image.Width()));
  for (KUInt8 left = 1; left;) {
    left = 0;
    const Source source = smoother.Load(image);
    for (KInt32 y = 0; y < image.Height(); y++) {
      KUInt8* codes = density[y];
      for (KInt32 x = 0; x < image.Width(); x++) {
        counts[x] = codes[x] & kfSmoothingCount;
        left |= counts[x];
        codes[x] -= counts[x] > 0;
      }
      SmoothRow(source, y, KFLongLineWeights(), orientation[y], counts.begin(), image[y]);
    }
  }
  return 0;
}
