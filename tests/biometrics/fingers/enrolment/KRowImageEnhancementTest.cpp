#include "biometrics/fingers/enrolment/KRowImageEnhancement.h"

#include <cmath>

#include "biometrics/fingers/extraction/KFRidgeSmoothing.h"
#include "biometrics/fingers/pixels/KFRidgeFlow.h"
#include "biometrics/fingers/pixels/KRowImageFilters.h"
#include "tests/biometrics/fingers/pixels/KFTestArea.h"

namespace {

constexpr KRect box{6, 4, 44, 32};

KFWorkImage Directions() {
  return KFTestImage(60, 45, [](KInt32 x, KInt32 y) { return (x * 3 + y * 5) % 128 | (x < 12 ? 128 : 0); });
}

}  // namespace

TEST(KRowImageEnhancementTest, SmoothsTheRowsOfTheArea) {
  const KFWorkImage source = KFTestNoise(60, 45), direction = Directions();
  const KRowImageArea area = KFTestSlantedArea(source, box);
  // What lies above and below the area is as if it weren't there.
  KFWorkImage band = KFTestImage(60, 32, [&](KInt32 x, KInt32 y) { return source[y + 4][x]; });
  K_OK(KFSmoothAlongRidges(band, KFTestImage(60, 32, [&](KInt32 x, KInt32 y) { return direction[y + 4][x]; }),
                           KFLongLineWeights()));
  for (const KFSmoothing smoothing : {KFSmoothing::All, KFSmoothing::Checker}) {
    KFWorkImage image = KFTestCopy(source);
    K_OK(KRowImageSmoothAlongRidges(image, direction, smoothing, area));
    EXPECT_TRUE(KFTestEquals(image, [&](KInt32 x, KInt32 y) -> KInt32 {
      const bool isSmoothed = smoothing == KFSmoothing::All || (x + y) % 2 == 0;
      return isSmoothed && KFTestHolds(area.band, x, y, 0) ? band[y - 4][x] : source[y][x];
    }));
  }

  KFWorkImage image = KFTestCopy(source), own = KFTestCopy(direction), expected = KFTestCopy(source),
              expectedOwn = KFTestCopy(direction);
  K_OK(KRowImageSmoothIterate(image, own, 12, 2, KFSmoothing::Checker, area));
  for (int pass = 0; pass < 2; pass++) {
    K_OK(KRowImageOrientation(expected, 12, area, expectedOwn));
    K_OK(KRowImageSmoothAlongRidges(expected, expectedOwn, KFSmoothing::Checker, area));
  }
  EXPECT_TRUE(KFTestEquals(image, [&](KInt32 x, KInt32 y) { return expected[y][x]; }));
}

TEST(KRowImageEnhancementTest, SetsRidgesOff) {
  const KFWorkImage source = KFTestCrop(KFTestPrint().pixels, 150, 150, 60, 45), direction = Directions();
  const KRowImageArea area = KFTestSlantedArea(source, box);
  const auto evenOut = [&](const KFWorkImage& image, KInt32 radius) {
    KFWorkImage mean = KFTestCopy(image);
    EXPECT_EQ(KRowImageBoxMean(mean, radius, area), 0);
    EXPECT_EQ(KRowImageNormalizeContrast(image, mean, radius, area), 0);
    return mean;
  };
  const KFWorkImage fine = evenOut(source, 3);
  KFWorkImage smooth = KFTestCopy(fine);
  K_OK(KRowImageSmoothAlongRidges(smooth, direction, KFSmoothing::Checker, area));
  const KFWorkImage coarse = evenOut(smooth, 7);
  KRect inner{box.x + 1, box.y + 1, box.width - 2, box.height - 2};
  KInt32 low = 1000, high = 0;
  const KFWorkImage less = KFTestImage(60, 45, [&](KInt32 x, KInt32 y) -> KInt32 {
    if (!KFTestHolds(inner, x, y)) return source[y][x];
    KInt32 sum = 0;
    KFTestWindow(source, x, y, 1, [&](KInt32 i, KInt32 j) { sum += std::max(0, fine[j][i] - coarse[j][i]); });
    const KInt32 value = std::max(0, source[y][x] - (sum + 4) / 9);
    low = std::min(low, value);
    high = std::max(high, value);
    return value;
  });
  KFWorkImage image = KFTestCopy(source);
  K_OK(KRowImageEnhance(image, direction, KFSmoothing::Checker, area));
  EXPECT_TRUE(KFTestEquals(image, [&](KInt32 x, KInt32 y) -> KInt32 {
    if (!KFTestHolds(box, x, y)) return source[y][x];
    const double grey = (less[y][x] - low) * 255.0 / (high - low);
    return KInt32(std::clamp(std::floor(grey + 0.5), 0.0, 255.0));
  }));
}

TEST(KRowImageEnhancementTest, OnlySmoothsTheDark) {
  const KFWorkImage source = KFTestImage(60, 45, [](KInt32 x, KInt32) { return x % 2 ? 100 : 60; });
  const KRowImageArea area = KFTestSlantedArea(source, box);
  KFWorkImage image = KFTestCopy(source), mean = KFTestCopy(source);
  K_OK(KRowImageEnhance(image, KFTestImageOf(60, 45, 0), KFSmoothing::Checker, area));  // 80 on the whole
  K_OK(KRowImageMean3x3(mean, area));
  EXPECT_TRUE(KFTestEquals(image, [&](KInt32 x, KInt32 y) { return mean[y][x]; }));
  image = KFTestCopy(source);
  K_OK(KRowImageEnhance(image, KFTestImageOf(60, 45, 128), KFSmoothing::Checker, area));  // no finger
  EXPECT_TRUE(KFTestEquals(image, [&](KInt32 x, KInt32 y) { return source[y][x]; }));
}
