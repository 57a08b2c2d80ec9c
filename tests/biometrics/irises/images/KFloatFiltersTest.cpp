/*
 * Checks mirrored padding, scaling to a range and smoothing on a picture of 3 by 2 pixels, small
 * enough to work out by hand.
 */
#include "biometrics/irises/images/KFloatFilters.h"

#include "tests/KTest.h"

TEST(KFloatFiltersTest, ImagesGoOnAsInAMirror) {
  KFloatImage image, padded;
  K_OK(KFloatImageCreate(3, 2, &image));
  for (KInt32 i = 0; i < 6; i++) image.Row(i / 3)[i % 3] = KSingle(i);
  K_OK(KFloatPadMirror(image, 3, &padded));
  const auto rowOf = [&](KInt32 y) { return std::vector<KSingle>(padded.Row(y), padded.Row(y) + 9); };
  // The edge pixel itself is not repeated. A border of 3 is wider than one reflection of these
  // rows can fill, so the mirror turns back again: columns -3 to -1 read pixels 1, 2, 1.
  const std::vector<KSingle> upper{1, 2, 1, 0, 1, 2, 1, 0, 1}, lower{4, 5, 4, 3, 4, 5, 4, 3, 4};
  for (KInt32 y = 0; y < 8; y++) EXPECT_EQ(rowOf(y), y % 2 ? upper : lower) << y;

  KFloatNormalizeRange(&image);
  EXPECT_EQ(image.Row(1)[2], 1);
  KFloatExponentialSmooth(&image, 0.5f);
  EXPECT_GT(image.Row(0)[0], 0.2);
  EXPECT_LT(image.Row(1)[2], 0.8);
  K_FAILS("-11 One of fImage elements is NULL (fImage)", [] {
    KFloatImage none;
    return KFloatImageSmoothRecursive(&none, {0, 0, 5, 5}, 0.5f);
  }());
}
