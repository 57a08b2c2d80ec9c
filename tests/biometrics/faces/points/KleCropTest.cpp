/*
 * Crops a small picture whose red tells the column and whose green tells the row, so that a pixel
 * of the crop shows where it came from.
 */
#include "biometrics/faces/points/KleCrop.h"

#include <numbers>

#include "tests/KTest.h"

TEST(KleCropTest, TurnsAndFillsEachColour) {
  KRef<KImage> image, crop;
  K_OK(KImageCreate(kpfRgb8U, 40, 20, 0, 0, image.Out()));
  for (KUInt32 y = 0; y < 20; y++)
    for (KUInt32 x = 0; x < 40; x++) {
      KUInt8* pPixel = image->Row(y) + 3 * x;
      pPixel[0] = KUInt8(5 * x);
      pPixel[1] = KUInt8(10 * y);
      pPixel[2] = 77;
    }
  K_OK(KleCropRotatedColor(image, 20, 10, std::numbers::pi / 2, 5, 5, false, 0, 10, 10, 0, crop.Out()));
  EXPECT_TRUE(crop->pixelFormat == kpfRgb8U);
  const KUInt8* pPixel = crop->Row(5) + 3 * 1;  // its right side shows what was below the middle
  // Pixel 1 is 4 left of the crop's middle, which after the quarter turn is 4 above (20, 10):
  // column 20, row 6. The limits allow for an error of about one pixel.
  EXPECT_NEAR(pPixel[0], 5 * 20, 6);
  EXPECT_NEAR(pPixel[1], 10 * 6, 11);
  EXPECT_EQ(pPixel[2], 77);
  K_OK(KleCropRotatedColor(image, 0, 0, 0, 8, 8, false, 0x030201, 16, 16, 0, crop.Out()));
  // This pixel lies outside the picture and takes the fill colour, whose lowest byte goes to the
  // first channel.
  EXPECT_EQ(std::vector(crop->Row(2), crop->Row(2) + 3), (std::vector<KUInt8>{1, 2, 3}));
  K_OK(KleCropRotatedColor(image, 0, 0, 0, 8, 8, true, 0x030201, 16, 16, 0, crop.Out()));
  // Now the picture's own colour is carried outwards instead, and its blue is 77 everywhere.
  EXPECT_EQ(crop->Row(2)[2], 77);
  K_FAILS("-11 phResultImage is NULL (phResultImage)",
          KleCropRotatedColor(image, 0, 0, 0, 8, 8, true, 0, 16, 16, 0, nullptr));
}
