/*
 * Checks ridge directions against drawn prints, whose true directions are known, and the
 * refinement against a slow computation per pixel. Directions take 128 steps for half a turn, and
 * bit 128 flags background. The refinement also writes a smoothing count into the low bits of the
 * density image.
 */
#include "biometrics/fingers/extraction/KFOrientation.h"

#include <algorithm>

#include "biometrics/fingers/extraction/KFForeground.h"
#include "biometrics/fingers/pixels/KFContrast.h"
#include "tests/biometrics/fingers/pixels/KFTestFlow.h"

namespace {

// The median of the differences to the true direction where the finger touched, in degrees.
double MedianError(const KFWorkImage& orientation, const KDrawnPrint& print) {
  std::vector<KInt32> errors;
  for (KInt32 i = 0; i < KDrawnPrint::width * KDrawnPrint::height; i++)
    if (!((print.orientation[i] | orientation.begin()[i]) & kfBackground)) {
      // Directions wrap at 128: 2 and 126 differ by 124, which is really 4 steps, or 5.6 degrees.
      // A median below 5 degrees thus allows 3 steps at most.
      const KInt32 difference = std::abs(print.orientation[i] - orientation.begin()[i]);
      errors.push_back(std::min(difference, 128 - difference));
    }
  EXPECT_GT(errors.size(), 60000u);
  std::nth_element(errors.begin(), errors.begin() + errors.size() / 2, errors.end());
  return errors[errors.size() / 2] * 180 / 128.0;
}

}  // namespace

TEST(KFOrientationTest, FindsTheRidgesOfDrawnPrints) {
  KFSingularPoints points;
  for (KUInt64 seed = 1; seed <= 3; seed++) {
    const KDrawnPrint print = KDrawPrint(KDrawFinger(seed), seed);
    const KFWorkImage source = KFTestImageOf(print.pixels);
    KFWorkImage image = KFTestCopy(source), orientation = KFTestCopy(source);
    // The same image is handed from call to call, first as the local mean and at last as the
    // coherence that the mask reads, so the order of these steps matters.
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
    const KInt32 clarity = KFTestRidgesAt(image, x, y, 12, 0).coherence;
    const bool isNearDelta = (x - 50) * (x - 50) + (y - 50) * (y - 50) < 256;
    // Less clarity asks for more passes, up to 4. Background and pixels within the margin of 16
    // around the delta (16 * 16 = 256) get none.
    const KInt32 count = x < 10 || isNearDelta ? 0
                         : clarity >= 254      ? 0
                         : clarity >= 252      ? 1
                         : clarity >= 249      ? 2
                         : clarity >= 247      ? 3
                                               : 4;
    seen[count] = true;
    // Only the three low bits of 0xAF are replaced; the upper ones, 0xA8, must survive.
    return 0xA8 | count;
  }));
  EXPECT_TRUE(seen[1] && seen[2] && seen[3] && seen[4]);
  EXPECT_TRUE(KFTestEquals(orientation, [&](KInt32 x, KInt32 y) {
    // Directions are renewed in the background as well, but its flag stays.
    return KFTestRidgesAt(image, x, y, 12, 0).orientation | (x < 10 ? 128 : 0);
  }));
}
