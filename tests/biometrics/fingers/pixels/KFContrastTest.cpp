#include "biometrics/fingers/pixels/KFContrast.h"

#include "tests/biometrics/fingers/pixels/KFTestImage.h"

TEST(KFContrastTest, MeansAreThoseOfTheClippedWindow) {
  const KFWorkImage source = KFTestNoise(37, 23);
  for (const KInt32 radius : {1, 4, 16, 30}) {  // the last one reaches beyond the image everywhere
    KFWorkImage image = KFTestCopy(source);
    K_OK(KFBoxMean(image, radius));
    EXPECT_TRUE(KFTestEquals(image, [&](KInt32 x, KInt32 y) { return KFTestMean(source, x, y, radius); }))
        << radius;
  }
  // A window of white is white: neither its sum nor the mean may fall short.
  KFWorkImage white = KFTestImage(300, 270, [](KInt32, KInt32) { return 255; });
  K_OK(KFBoxMean(white, 128));
  EXPECT_TRUE(KFTestEquals(white, [](KInt32, KInt32) { return 255; }));
}

TEST(KFContrastTest, NormalizeStretchesBetweenTheDeviationsOfTheWindow) {
  const KFWorkImage image = KFTestCrop(KFTestPrint().pixels, 150, 150, 60, 40);
  KFWorkImage mean = KFTestCopy(image);
  K_OK(KFBoxMean(mean, 4));
  const KFWorkImage oldMean = KFTestCopy(mean);
  for (const KInt32 radius : {6, 128}) {
    KFWorkImageCopy(mean, oldMean);
    K_OK(KFNormalizeContrast(image, mean, radius));
    EXPECT_TRUE(KFTestEquals(mean, [&](KInt32 x, KInt32 y) -> KInt32 {
      KInt32 deviation = 0;
      deviation /= KFTestWindow(image, x, y, radius, [&](KInt32 i, KInt32 j) {
        deviation += std::abs(oldMean[j][i] - image[j][i]);
      });
      const KInt32 value = image[y][x], low = std::max(0, oldMean[y][x] - deviation);
      const KInt32 high = std::min(255, oldMean[y][x] + deviation);
      return low == high     ? value
             : value <= low  ? 0
             : value >= high ? 255
                             : (value - low) * 255 / (high - low);
    })) << radius;
  }
  KFWorkImage even = KFTestImage(20, 20, [](KInt32, KInt32) { return 77; });
  K_OK(KFNormalizeContrast(KFTestCopy(even), even, 5));
  EXPECT_EQ(even[10][10], 77);
}

TEST(KFContrastTest, WeightedSmoothing) {
  const KFWorkImage source = KFTestNoise(9, 7);
  KFWorkImage result = KFTestCopy(source);
  KFWeightedSmooth3x3(source, result);
  EXPECT_TRUE(KFTestEquals(result, [&](KInt32 x, KInt32 y) {
    const bool isInside = x > 0 && y > 0 && x < 8 && y < 6;
    KInt32 sum = 0, weights = 0;
    KFTestWindow(source, x, y, 1, [&](KInt32 i, KInt32 j) {
      const KInt32 distance = std::abs(i - x) + std::abs(j - y);
      const KInt32 weight = isInside ? (distance == 0 ? 72 : distance == 1 ? 7 : 5) : distance == 0 ? 4 : 1;
      sum += weight * source[j][i];
      weights += weight;
    });
    return sum / weights;
  }));
}
