/*
 * Checks the blur made of repeated boxes and the conversion of a picture to floats with a mean of
 * about zero. The blur is held against what a true bell curve would give, and the conversion is
 * tried on flat pictures as well as on a drawn eye, in both light modes.
 */
#include "biometrics/irises/images/KStandardizedImage.h"

#include <numeric>

#include "tests/biometrics/irises/Eyes.h"

TEST(KStandardizedImageTest, BoxesMakeABell) {
  // A box of width w has the variance (w * w - 1) / 12. Radii 3, 3 and 4 mean widths 7, 7 and 9
  // and together 14.7, close to 4 * 4 = 16.
  EXPECT_EQ(KBoxBlurRadius(4, 3, 0), 3);
  EXPECT_EQ(KBoxBlurRadius(4, 3, 1), 3);
  EXPECT_EQ(KBoxBlurRadius(4, 3, 5), 4);
  EXPECT_EQ(KBoxBlurRadius(8, 3, 1), 7);
  EXPECT_EQ(KBoxBlurRadius(8, 3, 2), 8);

  KRef<KImage> blurred;
  for (const KUInt32 width : {1u, 5u, 50u}) {  // narrower than the boxes, too
    // A flat picture must stay flat up to its last column, so the border may not darken it.
    K_OK(KImageGaussianBlur(ImageOf(std::vector<KUInt8>(width * 40, 77), width), 8, blurred.Out()));
    for (KUInt32 y = 0; y < 40; y++) EXPECT_EQ(blurred->Row(y)[width - 1], 77);
  }
  std::vector<KUInt8> edge(60);
  std::fill(edge.begin() + 30, edge.end(), 200);
  K_OK(KImageGaussianBlur(ImageOf(edge, 60), 4, blurred.Out()));
  EXPECT_EQ(blurred->Row(0)[10], 0);
  // The edge lies halfway between pixels 29 and 30, so by symmetry their values add up to 200.
  EXPECT_NEAR(blurred->Row(0)[29] + blurred->Row(0)[30], 200, 2);
  // Pixel 33 is 3.5 from the edge at 29.5, which is 0.875 deviations, where the bell curve has
  // passed 0.81 of its area.
  EXPECT_NEAR(blurred->Row(0)[33], 200 * 0.81, 4);  // a deviation further
}

TEST(KStandardizedImageTest, LightIsEvened) {
  std::vector<KSingle> values(640 * 480);
  for (const KLightMode mode : {KLightMode::Plain, KLightMode::Even}) {
    // A flat picture has no deviation to divide by and must give zeros instead of NaN.
    for (const KUInt8 grey : {0, 90}) {
      K_OK(KImageToStandardizedFloats(ImageOf(std::vector<KUInt8>(640 * 480, grey)), mode, values.data()));
      for (const KSingle value : values) ASSERT_EQ(value, 0);
    }
    K_OK(KImageToStandardizedFloats(ImageOf(KDrawEye(1, 1)).image, mode, values.data()));
    EXPECT_LE(*std::ranges::max_element(values), 1.5);
    if (mode == KLightMode::Even) EXPECT_GE(*std::ranges::min_element(values), -5);
    EXPECT_NEAR(std::accumulate(values.begin(), values.end(), 0.0) / KDouble(values.size()), 0, 0.1);
  }
}
