#include "biometrics/fingers/extraction/KFOrientation.h"

#include <algorithm>
#include <cmath>

#include "biometrics/fingers/pixels/KFContrast.h"
#include "biometrics/fingers/extraction/KFForeground.h"
#include "biometrics/fingers/pixels/KRowImageMasks.h"
#include "tests/biometrics/fingers/pixels/KFTestImage.h"

namespace {

struct Ridges {
  KInt32 orientation, coherence;
};

// By the formulas, one pixel at a time.
Ridges FindRidges(const KFWorkImage& image, KInt32 x, KInt32 y, KInt32 radius, KInt32 energyThreshold) {
  KInt64 xx = 0, yy = 0, xy = 0;
  KFTestWindow(image, x, y, radius, [&](KInt32 i, KInt32 j) {
    if (i == 0 || j == 0 || i == image.Width() - 1 || j == image.Height() - 1) return;
    const auto at = [&](KInt32 dx, KInt32 dy) -> KInt32 { return image[j + dy][i + dx]; };
    const KInt32 gx = 4 * (at(1, 0) - at(-1, 0)) + at(1, -1) + at(1, 1) - at(-1, -1) - at(-1, 1);
    const KInt32 gy = 4 * (at(0, 1) - at(0, -1)) + at(-1, 1) + at(1, 1) - at(-1, -1) - at(1, -1);
    xx += gx * gx;
    yy += gy * gy;
    xy += gx * gy;
  });
  const KInt32 pixels = (2 * radius + 1) * (2 * radius + 1);
  const KInt32 mxx = KInt32((xx + pixels / 2) / pixels), myy = KInt32((yy + pixels / 2) / pixels);
  const KInt32 mxy = KInt32((xy + pixels / 2) / pixels);

  KInt32 along = std::abs(mxx - myy), across = std::abs(2 * mxy);
  if (const KInt32 longer = std::max(along, across); longer >= 64) {
    along = (126 * along + longer) / (2 * longer);
    across = (126 * across + longer) / (2 * longer);
  }
  KInt32 angle = along || across ? KInt32(std::lround(std::atan2(across, along) * 64 / M_PI)) : 32;
  if (mxx > myy)
    angle = mxy >= 0 ? angle : 128 - angle;
  else
    angle = mxy > 0 ? 64 - angle : 64 + angle;

  const KInt32 fx = mxx / 36, fy = myy / 36, g = fx >> 2, h = fy >> 2, i = 2 * ((mxy / 36) >> 2);
  const KInt32 energy = (g + h) * (g + h) / 65025;
  KInt32 coherence = 0;
  if (energy && fx + fy >= energyThreshold * energyThreshold)
    coherence = KInt32(std::lround(std::sqrt((i * i + (g - h) * (g - h)) / energy)));
  return {(angle + 64) % 128, std::min(coherence, 255)};
}

// The median of the differences to the true direction where the finger touched, in degrees.
double MedianError(const KFWorkImage& orientation, const KDrawnPrint& print) {
  std::vector<KInt32> errors;
  for (KInt32 i = 0; i < KDrawnPrint::width * KDrawnPrint::height; i++)
    if (!((print.orientation[i] | orientation.begin()[i]) & kfBackground)) {
      const KInt32 difference = std::abs(print.orientation[i] - orientation.begin()[i]);
      errors.push_back(std::min(difference, 128 - difference));
    }
  EXPECT_GT(errors.size(), 60000u);
  std::nth_element(errors.begin(), errors.begin() + errors.size() / 2, errors.end());
  return errors[errors.size() / 2] * 180 / 128.0;
}

}  // namespace

TEST(KFOrientationTest, FollowsTheFormulasAtEveryPixel) {
  const KFWorkImage sources[] = {KFTestNoise(41, 33), KFTestCrop(KFTestPrint().pixels, 160, 160, 50, 45),
                                 KFTestCrop(KFTestPrint().ridges, 20, 100, 50, 45),
                                 KFTestImage(40, 40, [](KInt32 x, KInt32) { return 100 + x / 8; })};
  for (const KFWorkImage& source : sources)
    for (const KInt32 radius : {6, 12}) {
      KFWorkImage coherence = KFTestCopy(source), orientation = KFTestCopy(source), only = KFTestCopy(source);
      K_OK(KFOrientationOnly(source, radius, only));
      K_OK(KFPixelOrientation(coherence, radius, 70, orientation));
      const auto ridgesAt = [&](KInt32 x, KInt32 y) { return FindRidges(source, x, y, radius, 70); };
      EXPECT_TRUE(KFTestEquals(orientation, [&](KInt32 x, KInt32 y) { return ridgesAt(x, y).orientation; }));
      EXPECT_TRUE(KFTestEquals(coherence, [&](KInt32 x, KInt32 y) { return ridgesAt(x, y).coherence; }));
      EXPECT_TRUE(KFTestEquals(only, [&](KInt32 x, KInt32 y) { return orientation[y][x]; }));
    }
}

TEST(KFOrientationTest, BlocksOfTheStrongestTextureDoNotOverflow) {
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

TEST(KFOrientationTest, FindsTheRidgesOfDrawnPrints) {
  KFSingularPoints points;
  for (KUInt64 seed = 1; seed <= 3; seed++) {
    const KDrawnPrint print = KDrawPrint(KDrawFinger(seed), seed);
    const KFWorkImage source = KFTestImageOf(print.pixels);
    KFWorkImage image = KFTestCopy(source), orientation = KFTestCopy(source);
    K_OK(KFBoxMean(image, 4));
    K_OK(KFNormalizeContrast(source, image, 128));
    K_OK(KFPixelOrientation(image, 12, 70, orientation));
    K_OK(KFForegroundMask(image, points, 16, 60, 16, orientation));
    EXPECT_LT(MedianError(orientation, print), 5) << seed;
  }
}

TEST(KFOrientationTest, RefinementCountsWhereTheDirectionIsUnclear) {
  const KFWorkImage image = KFTestCrop(KFTestPrint().pixels, 160, 160, 60, 60);
  KFSingularPoints points;
  K_OK(points.deltas.Add({.x = 50, .y = 50}));
  KFWorkImage orientation = KFTestImage(60, 60, [](KInt32 x, KInt32) { return x < 10 ? 128 : 5; });
  KFWorkImage density = KFTestImage(60, 60, [](KInt32, KInt32) { return 0xAF; });
  K_OK(KFRefineOrientation(image, points, {.radius = 12, .margin = 16}, orientation, density));
  bool seen[5] = {};
  EXPECT_TRUE(KFTestEquals(density, [&](KInt32 x, KInt32 y) {
    const KInt32 clarity = FindRidges(image, x, y, 12, 0).coherence;
    const bool isNearDelta = (x - 50) * (x - 50) + (y - 50) * (y - 50) < 256;
    const KInt32 count = x < 10 || isNearDelta ? 0
                         : clarity >= 254      ? 0
                         : clarity >= 252      ? 1
                         : clarity >= 249      ? 2
                         : clarity >= 247      ? 3
                                               : 4;
    seen[count] = true;
    return 0xA8 | count;
  }));
  EXPECT_TRUE(seen[1] && seen[2] && seen[3] && seen[4]);
  EXPECT_TRUE(KFTestEquals(orientation, [&](KInt32 x, KInt32 y) {
    return FindRidges(image, x, y, 12, 0).orientation | (x < 10 ? 128 : 0);
  }));
}
