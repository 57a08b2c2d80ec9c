#include "media/image/KImages.h"

#include "tests/media/image/Images.h"

TEST(KImagesTest, GivesTheSameImageWhenNothingChanges) {
  const KRef<KImage> image = NoiseImage(kpfGrayscale8U, 5, 3);
  KRef<KImage> result;
  K_OK(KImagesConvert(image, kpfGrayscale8U, nullptr, ByteArray(255), result.Out()));
  EXPECT_EQ(result, image);
  K_OK(KImagesConvert(image, kpfGrayscale8U, ByteArray(255), ByteArray(0), result.Out()));
  EXPECT_EQ(result->Row(0)[0], 255 - image->Row(0)[0]);
}

TEST(KImagesTest, TurnsGreysIntoIndices) {
  const KRef<KImage> image = ImageOf(kpfGrayscale8U, 3, 1, {0, 100, 255});
  for (const bool isReverse : {false, true}) {
    if (isReverse) {
      K_OK(KImageSetMinValue(image, ByteArray(255)));
      K_OK(KImageSetMaxValue(image, ByteArray(0)));
    }
    KRef<KImage> result;
    K_OK(KImagesConvert(image, kpfRgb8UIndexed8, nullptr, nullptr, result.Out()));
    EXPECT_EQ(Bytes(result->Row(0), result->Row(0) + 3), (Bytes{0, 100, 255}));
    EXPECT_EQ(result->paletteLength, 256);
    EXPECT_EQ(KBufferBytes(result->palette)[3 * 100 + 1], isReverse ? 155 : 100);
  }
}

TEST(KImagesTest, CarriesWhatBelongsToTheImage) {
  const KRef<KImage> image = NoiseImage(kpfRgb8U, 5, 3);
  K_OK(KImageSetHorzResolution(image, 500));
  K_OK(KImageSetVertResolution(image, 250));
  K_OK(KImageSetResolutionIsAspectRatio(image, true));
  K_OK(KImageInfoSetTransform(image->info, KImageRotateFlipType::Rotate90));
  KRef<KImage> result;
  K_OK(KImagesConvert(image, kpfGrayscale1U, nullptr, nullptr, result.Out()));
  EXPECT_EQ(result->horzResolution, 500);
  EXPECT_EQ(result->vertResolution, 250);
  EXPECT_TRUE(result->resolutionIsAspectRatio);
  EXPECT_EQ(result->info->transform, KImageRotateFlipType::Rotate90);
  K_FAILS("-10 pixelFormat is invalid (pixelFormat)",
          KImagesConvert(image, KPixelFormat(5), nullptr, nullptr, result.Out()));
  K_FAILS("-11 phDstImage is NULL (phDstImage)",
          KImagesConvert(image, kpfGrayscale8U, nullptr, nullptr, nullptr));
}
