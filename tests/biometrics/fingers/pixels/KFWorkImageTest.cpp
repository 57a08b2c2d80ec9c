/*
 * Creating a work image must refuse a height that is too large and keep the old image, but accept
 * an empty one.
 */
#include "biometrics/fingers/pixels/KFWorkImage.h"

#include "tests/KTest.h"

TEST(KFWorkImageTest, SizesAreLimited) {
  KFWorkImage image;
  K_OK(KFWorkImageCreate(3, 2, &image));
  K_FAILS("-12 height is out of range (height)", KFWorkImageCreate(300, 655350, &image));
  EXPECT_EQ(image.Size(), 6u);  // a failure leaves the old one
  K_OK(KFWorkImageCreate(0, 5, &image));
  EXPECT_EQ(image.begin(), image.end());
}
