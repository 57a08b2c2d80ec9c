#include "biometrics/fingers/pixels/KFBinarization.h"

#include "biometrics/fingers/extraction/KFForeground.h"
#include "biometrics/fingers/extraction/KFOrientation.h"
#include "biometrics/fingers/extraction/KFRidgeSmoothing.h"
#include "biometrics/fingers/pixels/KFContrast.h"
#include "tests/biometrics/fingers/pixels/KFTestImage.h"

TEST(KFBinarizationTest, WindowsDecide) {
  const KFWorkImage source = KFTestCrop(KFTestPrint().pixels, 150, 150, 45, 40);
  KFWorkImage binary = KFTestCopy(source);
  K_OK(KFBinarizeTwoMeans(source, 3, 7, binary));
  EXPECT_TRUE(KFTestEquals(binary, [&](KInt32 x, KInt32 y) {
    return source[y][x] >= (KFTestMean(source, x, y, 3) + KFTestMean(source, x, y, 7)) >> 1 ? 255 : 0;
  }));

  const KFWorkImage density = KFTestImage(45, 40, [](KInt32 x, KInt32) { return 108 + x; });
  KFWorkImage adaptive = KFTestCopy(source);
  K_OK(KFBinarizeAdaptive(adaptive, density, {130, 115, 3, 5, 7}));
  EXPECT_TRUE(KFTestEquals(adaptive, [&](KInt32 x, KInt32 y) {
    const KInt32 radius = density[y][x] >= 130 ? 3 : density[y][x] >= 115 ? 5 : 7;
    return source[y][x] >= KFTestMean(source, x, y, radius) ? 255 : 0;
  }));
}

TEST(KFBinarizationTest, EdgeDensityCountsTheForeground) {
  const KFWorkImage binary = KFTestCrop(KFTestPrint().ridges, 150, 150, 50, 40);
  const KFWorkImage orientation =
      KFTestImage(50, 40, [](KInt32 x, KInt32 y) { return (x + y) % 128 | (x < 20 ? 128 : 0); });
  const auto isEdge = [&](KInt32 x, KInt32 y) {
    KInt32 sum = 0;
    KFTestWindow(binary, x, y, 1, [&](KInt32 i, KInt32 j) { sum += binary[j][i]; });
    return sum >= 9 && sum <= 2286;
  };
  const auto shareOf = [&](KInt32 x, KInt32 y, KInt32 radius) {
    KInt32 pixels = 0, edges = 0;
    KFTestWindow(binary, x, y, radius, [&](KInt32 i, KInt32 j) {
      if (i < 1 || j < 1 || i > 48 || j > 38 || i < 20) return;
      pixels++;
      edges += isEdge(i, j);
    });
    return pixels ? edges * 255 / pixels : 0;
  };
  constexpr KInt32 factors[] = {100, 99, 97, 93, 89, 85, 81, 79, 78};  // every 4 steps
  KFWorkImage density = KFTestCopy(binary);
  K_OK(KFEdgeDensity(density, orientation, 8));
  for (KInt32 y = 0; y < 40; y++)
    for (KInt32 x = 0; x < 50; x++) {
      const KInt32 angle = (x + y) % 64, fromAxis = std::min(angle, 64 - angle);
      if (fromAxis % 4 == 0) ASSERT_EQ(density[y][x], shareOf(x, y, 8) * factors[fromAxis / 4] / 100);
    }
  EXPECT_EQ(density[20][5], 0);  // far from the foreground
  EXPECT_EQ(KFRidgeEdgeShare(binary, orientation), shareOf(25, 20, 50));
  EXPECT_EQ(KFRidgeEdgeShare(binary, KFTestImage(50, 40, [](KInt32, KInt32) { return 128; })), 0);
}

TEST(KFBinarizationTest, MajoritiesClean) {
  const KFWorkImage source =
      KFTestImage(12, 9, [](KInt32 x, KInt32 y) { return (x * 7 + y * 5) % 3 ? 255 : 0; });
  KFWorkImage majority = KFTestCopy(source);
  K_OK(KFMajority3x3(majority));
  EXPECT_TRUE(KFTestEquals(majority, [&](KInt32 x, KInt32 y) {
    if (x == 0 || y == 0 || x == 11 || y == 8) return 255;
    KInt32 white = 0;
    KFTestWindow(source, x, y, 1, [&](KInt32 i, KInt32 j) { white += source[j][i] == 255; });
    return white >= 5 ? 255 : 0;
  }));

  // A lone ridge pixel outweighs its few neighbours at the rim only.
  for (const KDrawnPoint spot : {KDrawnPoint{4, 4}, {0, 4}, {4, 8}, {0, 0}, {8, 0}}) {
    const auto isSpot = [&](KInt32 x, KInt32 y) { return x == spot.x && y == spot.y; };
    const KFWorkImage lone = KFTestImage(9, 9, [&](KInt32 x, KInt32 y) { return isSpot(x, y) ? 0 : 255; });
    KFWorkImage result = KFTestCopy(lone);
    KFWeightedMajority3x3(lone, result);
    const bool stays = spot.x != 4 || spot.y != 4;
    EXPECT_TRUE(KFTestEquals(result, [&](KInt32 x, KInt32 y) { return isSpot(x, y) && stays ? 0 : 255; }));
  }
}

// The stages in the order in which extraction runs them.
TEST(KFBinarizationTest, FindsTheRidgesOfDrawnPrints) {
  KFSingularPoints points;
  const KFAdaptiveWindows windows{130, 115, 3, 5, 7};
  for (KUInt64 seed = 1; seed <= 3; seed++) {
    const KDrawnPrint print = KDrawPrint(KDrawFinger(seed), seed);
    KFWorkImage image = KFTestImageOf(print.pixels);
    KFWorkImage work = KFTestCopy(image), orientation = KFTestCopy(image);
    K_OK(KFBoxMean(work, 4));
    K_OK(KFNormalizeContrast(image, work, 128));
    K_OK(KFPixelOrientation(work, 12, 70, orientation));
    K_OK(KFForegroundMask(work, points, 16, 60, 16, orientation));
    K_OK(KFSmoothAlongRidges(image, orientation, KFLongLineWeights()));
    K_OK(KFBinarizeTwoMeans(image, 3, 7, work));
    K_OK(KFEdgeDensity(work, orientation, 16));
    K_OK(KFBoxMean(work, 16));
    K_OK(KFBinarizeAdaptive(image, work, windows));
    K_OK(KFResmoothBinary(image, 12, 2, KFLongLineWeights()));
    K_OK(KFRefineOrientation(image, points, {}, orientation, work));
    K_OK(KFSmoothByCode(image, orientation, work));
    K_OK(KFBinarizeAdaptive(image, work, windows));
    K_OK(KFMajority3x3(image));

    KInt32 pixels = 0, equal = 0;
    for (KInt32 i = 0; i < KDrawnPrint::width * KDrawnPrint::height; i++)
      if (!((print.orientation[i] | orientation.begin()[i]) & kfBackground)) {
        pixels++;
        equal += image.begin()[i] == print.ridges[i];
      }
    EXPECT_GT(pixels, 60000);
    EXPECT_GT(equal, pixels * 0.88) << seed << ": " << double(equal) / pixels;
  }
}
