#include "biometrics/fingers/pixels/KFRidgeFlow.h"

#include "biometrics/fingers/pixels/KFWindowRows.h"
#include "biometrics/fingers/pixels/KRowImageMasks.h"
#include "tests/biometrics/fingers/pixels/KFTestFlow.h"

TEST(KFRidgeFlowTest, FollowsTheFormulasAtEveryPixel) {
  const KFWorkImage sources[] = {KFTestNoise(41, 33), KFTestCrop(KFTestPrint().pixels, 160, 160, 50, 45),
                                 KFTestCrop(KFTestPrint().ridges, 20, 100, 50, 45),
                                 KFTestImage(40, 40, [](KInt32 x, KInt32) { return 100 + x / 8; })};
  for (const KFWorkImage& source : sources)
    for (const KInt32 radius : {6, 12}) {
      KFWorkImage coherence = KFTestCopy(source), orientation = KFTestCopy(source), only = KFTestCopy(source);
      K_OK(KFOrientationOnly(source, radius, only));
      K_OK(KFPixelOrientation(coherence, radius, 70, orientation));
      const auto ridgesAt = [&](KInt32 x, KInt32 y) { return KFTestRidgesAt(source, x, y, radius, 70); };
      EXPECT_TRUE(KFTestEquals(orientation, [&](KInt32 x, KInt32 y) { return ridgesAt(x, y).orientation; }));
      EXPECT_TRUE(KFTestEquals(coherence, [&](KInt32 x, KInt32 y) { return ridgesAt(x, y).coherence; }));
      EXPECT_TRUE(KFTestEquals(only, [&](KInt32 x, KInt32 y) { return orientation[y][x]; }));
    }
}

TEST(KFRidgeFlowTest, BlocksOfTheStrongestTextureDoNotOverflow) {
  const KFWorkImage image = KFTestImage(85, 90, [](KInt32 x, KInt32) { return x & 2 ? 255 : 0; });
  KFWorkImage orientation = KFTestNoise(5, 5), coherence = KFTestNoise(5, 5);
  K_OK(KFBlockOrientation(image, 70, orientation, coherence));
  EXPECT_TRUE(KFTestEquals(orientation, [](KInt32, KInt32) { return 64; }));
  EXPECT_EQ(coherence[2][2], 255);
  coherence[0][0] = coherence[4][2] = 60;  // at the threshold
  KFMarkWeakBlocks(orientation, coherence, 60);
  EXPECT_TRUE(KFTestEquals(orientation, [](KInt32 x, KInt32 y) {
    return (x == 0 || x == 4) && (y == 0 || y == 4) ? 64 | 128 : 64;
  }));

  KFWorkImage none = KFTestNoise(15, 80), noBlocks = KFTestNoise(0, 5);
  K_OK(KFBlockOrientation(none, 70, noBlocks, noBlocks));
}

TEST(KFRidgeFlowTest, AreasHaveDirectionsOfTheirOwn) {
  constexpr KRect box{4, 2, 50, 41};
  const KFWorkImage sources[] = {KFTestNoise(60, 50), KFTestCrop(KFTestPrint().pixels, 160, 160, 60, 50),
                                 // The strongest texture: sums over its windows need more than 32 bits.
                                 KFTestImage(60, 50, [](KInt32 x, KInt32) { return x & 2 ? 255 : 0; })};
  const KFWorkImage old = KFTestImage(60, 50, [](KInt32 x, KInt32 y) { return 17 | (x > y ? 128 : 0); });
  const KFWorkImage guide = KFTestImage(60, 50, [](KInt32 x, KInt32) { return x > 30 ? 150 : 149; });
  for (const KFWorkImage& source : sources) {
    const KRowImageArea area = KFTestSlantedArea(source, box);
    const auto roundDown = [](KInt32 radius) {
      const KInt64 pixels = (2 * radius + 1) * (2 * radius + 1);
      return
          [=](KInt64 sum) { return (sum + pixels / 2) * KInt64(((1LL << 32) + pixels - 1) / pixels) >> 32; };
    };
    const auto expect = [&](const KFWorkImage& direction, auto orientationAt) {
      EXPECT_TRUE(KFTestEquals(direction, [&](KInt32 x, KInt32 y) -> KInt32 {
        return KFTestHolds(box, x, y) ? (old[y][x] & 128) | orientationAt(x, y) : old[y][x];
      }));
    };
    KFWorkImage direction = KFTestCopy(old), coherence = KFTestCopy(source);
    K_OK(KRowImageOrientation(source, 12, area, direction));
    expect(direction, [&](KInt32 x, KInt32 y) {
      return KFTestRidgesIn(source, box, x, y, 12, 0, false, roundDown(12)).orientation;
    });

    direction = KFTestCopy(old);
    K_OK(KRowImageOrientationTwoWindows(coherence, guide, 12, 24, 70, area, direction));
    const auto nearbyAt = [&](KInt32 x, KInt32 y) {
      return KFTestRidgesIn(source, box, x, y, 12, 70, true, [](KInt64 sum) { return (sum + 312) / 625; });
    };
    expect(direction, [&](KInt32 x, KInt32 y) {
      return x > 30 ? nearbyAt(x, y).orientation
                    : KFTestRidgesIn(source, box, x, y, 24, 70, true, roundDown(24)).orientation;
    });
    EXPECT_TRUE(KFTestEquals(coherence, [&](KInt32 x, KInt32 y) -> KInt32 {
      return KFTestHolds(box, x, y) ? nearbyAt(x, y).coherence : source[y][x];
    }));
  }
}

TEST(KFRidgeFlowTest, ReciprocalsRoundUp) {
  EXPECT_EQ(KReciprocal32(1), 0xFFFFFFFF);
  EXPECT_EQ(KReciprocal32(2), 0x80000000);
  EXPECT_EQ(KReciprocal32(3), 0x55555556u);
}
