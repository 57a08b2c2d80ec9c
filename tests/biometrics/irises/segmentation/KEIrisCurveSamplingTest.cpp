#include "biometrics/irises/segmentation/KEIrisCurveSampling.h"

#include <cmath>

#include "biometrics/irises/segmentation/KEIrisNormalization.h"
#include "tests/KTest.h"

namespace {

constexpr KInt32 width = 256, height = 32;

KEIrisBoundaryCurves Circles(KSingle x, KSingle y, KSingle inner, KSingle outer) {
  KEIrisBoundaryCurves curves{.isPresent = true, .x = x, .y = y};
  curves.inner[0] = inner, curves.outer[0] = outer;
  return curves;
}

template <class Light>
KRef<KImage> Draw(Light light) {
  KRef<KImage> image;
  EXPECT_EQ(KImageCreate(kpfGrayscale8U, 320, 240, 0, 0, image.Out()), 0);
  for (KUInt32 y = 0; y < 240; y++)
    for (KUInt32 x = 0; x < 320; x++) image->Row(y)[x] = KUInt8(light(x - 160.0, y - 120.0));
  return image;
}

struct Normalized {
  std::vector<KUInt16> samples = std::vector<KUInt16>(width * height);
  std::vector<KUInt8> mask = std::vector<KUInt8>(width * height);
};

}  // namespace

TEST(KEIrisCurveSamplingTest, TheRingGoesRoundAsThePointsDo) {
  // Lighter outwards, and with three rays, of which one points to the right.
  const KRef<KImage> image = Draw([](double x, double y) {
    return 20 + 1.2 * std::min(std::hypot(x, y), 115.0) + 50 * std::cos(3 * std::atan2(y, x) - 0.5);
  });
  const KRef<KImage> mask = Draw([](double, double y) { return y < -90 ? 255 : 0; });  // the upper lid
  Normalized n;
  K_OK(KEIrisNormalizeByCurves(image, mask, Circles(160, 120, 40, 105), width, height, n.samples.data(),
                               n.mask.data()));
  for (KInt32 row = 0; row < height; row += 3)
    for (KInt32 column = 0; column < width; column += 5) {
      const double radius = 40 + 65.0 * row / (height - 1), angle = -2 * M_PI * column / width;
      EXPECT_NEAR(n.samples[KSizeType(row * width + column)] / 256.0,
                  20 + 1.2 * radius + 50 * std::cos(3 * angle - 0.5), 2)
          << row << ' ' << column;
    }
  EXPECT_EQ(n.mask[KSizeType((height - 1) * width + width / 4)], kEIrisCovered);
  EXPECT_EQ(n.mask[KSizeType((height - 1) * width + 3 * width / 4)], 0);
}

TEST(KEIrisCurveSamplingTest, KeepsToTheImageWhateverTheCurves) {
  const KRef<KImage> image = Draw([](double, double) { return 100; });
  Normalized n;
  const auto normalize = [&](const KEIrisBoundaryCurves& curves) {
    return KEIrisNormalizeByCurves(image, image, curves, width, height, n.samples.data(), n.mask.data());
  };
  K_OK(normalize(Circles(160, 120, 40, 1e30f)));
  EXPECT_EQ(n.mask.back(), kEIrisOutside);
  K_FAILS("-10 curves is invalid (curves)", normalize(Circles(160, 120, NAN, 100)));
  K_FAILS("-10 curves is invalid (curves)", normalize(Circles(160, 120, 40, 40)));
  K_FAILS("-10 curves is invalid (curves)", normalize({}));
}

TEST(KEIrisCurveSamplingTest, ABandShowsItsCurveInTheMiddle) {
  KFloatImage source;
  K_OK(KFloatImageFromBytes(Draw([](double x, double y) { return std::hypot(x, y); }), &source));
  for (const KSingle radius : {10, 25, 40, 90}) {  // sampled directly, finer, and coarser once or twice
    KFourierCurve circle;
    KFloatImage band;
    circle.values[0] = radius;
    K_OK(KFloatImageCreate(96, 16, &band));
    K_OK(KEIrisSampleRadialProfiles(source, {160, 120}, circle, &band));
    const double step = 2 * M_PI * radius / 96;
    for (KInt32 y = 5; y < 11; y++)
      EXPECT_NEAR(band.Row(y)[7] * 255, radius + (y - 7.5) * step, 1) << radius << ' ' << y;
  }
}
