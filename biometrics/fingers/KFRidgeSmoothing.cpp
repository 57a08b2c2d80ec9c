#include "biometrics/fingers/KFRidgeSmoothing.h"

#include <algorithm>

#include "biometrics/fingers/KFOrientation.h"
#include "core/services/KList.h"

namespace {

class Smoother {
 public:
  Smoother(const KFLineWeights& w) : weights(w), share(1.0 / w.total) {}

  KResult Init(const KFWorkImage& image) {
    width = image.Width();
    height = image.Height();
    stride = width + 16;
    K_TRY(inside.SetCount(stride));
    std::fill_n(&inside[reach], width, 1);
    return values.SetCount(stride * (height + 2 * reach));
  }

  void Load(const KFWorkImage& image) {  // the values that At reads
    for (KInt32 y = 0; y < height; y++) std::copy_n(image[y], width, &values[(y + reach) * stride + reach]);
  }

  KUInt8 At(KInt32 x, KInt32 y, KUInt8 orientation) const {
    const KFLineWeights::Line& line = weights.lines[orientation & 127];
    const KInt32 sum = Weigh(line, -line.rows, line.rows, &values[(y + reach) * stride + x], stride);
    if (x < reach || y < reach || x >= width - reach || y >= height - reach) {
      const KInt32 first = std::max(-line.rows, -y), last = std::min(line.rows, height - 1 - y);
      return KUInt8(sum / Weigh(line, first, last, &inside[x], 0));
    }
    return KUInt8(KInt32((sum + 0.5) * share));
  }

 private:
  static constexpr KInt32 reach = KFLineWeights::reach;

  static KInt32 Weigh(const KFLineWeights::Line& line, KInt32 first, KInt32 last, const KInt16* middle,
                      KSSizeType stride) {
    KInt32 sum = 0;
    for (KInt32 row = first; row <= last; row++) {
      const KInt16 *value = middle + row * stride, *weight = line.weights[reach + row];
      for (int i = 0; i < 16; i++) sum += value[i] * weight[i];
    }
    return sum;
  }

  const KFLineWeights& weights;
  double share;  // of a weight in the result
  KInt32 width = 0, height = 0, stride = 0;
  KListOf<KInt16> values, inside;  // with zeros around the image; a row that has 1 inside it
};

void SmoothAll(Smoother& smoother, KFWorkImage& image, const KFWorkImage& orientation) {
  smoother.Load(image);
  for (KInt32 y = 0; y < image.Height(); y++)
    for (KInt32 x = 0; x < image.Width(); x++) image[y][x] = smoother.At(x, y, orientation[y][x]);
}

}  // namespace

KResult KFSmoothAlongRidges(KFWorkImage& image, const KFWorkImage& orientation,
                            const KFLineWeights& weights) {
  Smoother smoother(weights);
  K_TRY(smoother.Init(image));
  SmoothAll(smoother, image, orientation);
  return 0;
}

KResult KFResmoothBinary(KFWorkImage& image, KInt32 radius, KInt32 passes, const KFLineWeights& weights) {
  KFWorkImage orientation;
  K_TRY(KFWorkImageCreate(image.Width(), image.Height(), &orientation));
  Smoother smoother(weights);
  K_TRY(smoother.Init(image));
  for (; passes > 0; passes--) {
    K_TRY(KFOrientationOnly(image, radius, orientation));
    SmoothAll(smoother, image, orientation);
  }
  return 0;
}

KResult KFSmoothByCode(KFWorkImage& image, const KFWorkImage& orientation, KFWorkImage& density) {
  Smoother smoother(KFLongLineWeights());
  K_TRY(smoother.Init(image));
  for (bool hasChanged = true; hasChanged;) {
    hasChanged = false;
    smoother.Load(image);
    for (KInt32 y = 0; y < image.Height(); y++)
      for (KInt32 x = 0; x < image.Width(); x++) {
        if (!(density[y][x] & kfSmoothingCount)) continue;
        image[y][x] = smoother.At(x, y, orientation[y][x]);
        density[y][x]--;
        hasChanged = true;
      }
  }
  return 0;
}
