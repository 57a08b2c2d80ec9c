/*
 * Checks unrolling a disc into a rectangle and cutting out a turned patch. In the test picture the
 * grey value equals the column, so each result tells which x it was read from.
 */
#include "biometrics/irises/images/KImageWarp.h"

#include <cmath>

#include "tests/biometrics/irises/Eyes.h"

TEST(KImageWarpTest, UnrollsRoundAPlace) {
  std::vector<KUInt8> pixels(200 * 200);
  for (KInt32 i = 0; i < 200 * 200; i++) pixels[KSizeType(i)] = KUInt8(i % 200);  // lighter to the right
  KRef<KImage> patch;
  K_OK(KImagePolarUnwrap(ImageOf(pixels, 200), {100, 100}, 60, 120, 120, patch.Out()));
  for (const KInt32 column : {0, 12, 60, 119}) {
    // The 120 columns are 3.75 degrees apart, and column 12 looks almost exactly to the right. Row
    // 80 of 120 on a radius of 60 lies 40 from the centre, so column 12 reads about 140 and column
    // 60 about 60.
    const KDouble angle = (315.625 + 3.75 * column) * M_PI / 180;
    EXPECT_NEAR(patch->Row(80)[column], 100 + 40 * std::cos(angle), 1.01) << column;
  }
  K_OK(KImagePolarUnwrap(ImageOf(pixels, 200), {190, 100}, 60, 120, 120, patch.Out()));
  EXPECT_EQ(patch->Row(100)[12], 0);  // outside

  K_OK(KImageRotateCrop(ImageOf(pixels, 200), {100, 60}, 40, 20, 90, 7, patch.Out()));
  EXPECT_EQ(patch->width, 40u);
  EXPECT_NEAR(patch->Row(10)[5], 100, 1);
  EXPECT_NEAR(patch->Row(15)[5], 95, 1);  // down is to the left
  // The patch lies wholly beside the picture, so its middle has the fill value 7.
  K_OK(KImageRotateCrop(ImageOf(pixels, 200), {300, 60}, 40, 20, 0, 7, patch.Out()));
  EXPECT_EQ(patch->Row(10)[20], 7);
  K_OK(KImageRotateCrop(ImageOf({200}, 1), {-0.5f, -0.5f}, 1, 1, 0, 7, patch.Out()));
  EXPECT_EQ(patch->Row(0)[0], 7);  // a single pixel has none beside it
}
