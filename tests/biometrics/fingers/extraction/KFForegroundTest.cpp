/*
 * Checks that the mask flags pixels as background with bit 128, leaving their direction in the
 * lower bits.
 */
#include "biometrics/fingers/extraction/KFForeground.h"

#include "tests/biometrics/fingers/pixels/KFTestImage.h"

TEST(KFForegroundTest, NeedsHalfAWindowOfClearRidgesOrASingularPoint) {
  KFSingularPoints points;
  K_OK(points.cores.Add({.x = 58, .y = 3}));
  K_OK(points.doubleCores.Add({.x = 200, .y = 20}));  // outside the image
  const KFWorkImage coherence = KFTestImage(60, 40, [](KInt32 x, KInt32) { return x < 30 ? 61 : 60; });
  KFWorkImage orientation = KFTestImage(60, 40, [](KInt32, KInt32) { return 9; });
  K_OK(KFForegroundMask(coherence, points, 8, 60, 7, orientation));
  EXPECT_TRUE(KFTestEquals(orientation, [&](KInt32 x, KInt32 y) {
    KInt32 clear = 0;
    // Coherence must exceed 60, so only the columns with 61 count. The window has 17 * 17 = 289
    // pixels and needs 145 clear ones; at a corner only 9 * 9 = 81 lie inside the image.
    KFTestWindow(coherence, x, y, 8, [&](KInt32 i, KInt32 j) { clear += coherence[j][i] > 60; });
    const bool isNearCore = (x - 58) * (x - 58) + (y - 3) * (y - 3) < 49;
    return clear > 144 || isNearCore ? 9 : 9 | 128;
  }));
  EXPECT_EQ(orientation[20][20], 9);
  EXPECT_EQ(orientation[0][0], 9 | 128);  // a corner's window is never half full
}
