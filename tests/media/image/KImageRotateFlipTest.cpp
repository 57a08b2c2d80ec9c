// Flipping and turning, at all small widths, beside a copy pixel by pixel.

#include "media/image/KImageRotateFlip.h"

#include "media/image/KImageCopy.h"
#include "tests/media/image/Images.h"

namespace {

constexpr KPixelFormat separatedRgb8U{0x10303003}, threeChannels64F{0x00623000};
constexpr KPixelFormat pixelFormats[] = {kpfGrayscale1U,  kpfGrayscale2U, kpfRgb8UIndexed4, kpfGrayscale8U,
                                         kpfGrayscale16U, kpfRgb8U,       kpfRgbA8U,        kpfRgb16U,
                                         kpfRgbA16U,      separatedRgb8U, threeChannels64F};

// Where the transform puts pixel (x, y) of an image: quarter turns clockwise one by one, then the flips.
std::pair<KUInt32, KUInt32> Moved(KUInt32 x, KUInt32 y, KUInt32 width, KUInt32 height, KInt32 transform) {
  for (KInt32 turn = 0; turn < (transform & 3); turn++) {
    std::tie(x, y) = std::pair(height - 1 - y, x);
    std::swap(width, height);
  }
  return {transform & 4 ? width - 1 - x : x, transform & 8 ? height - 1 - y : y};
}

::testing::AssertionResult IsMoved(const KImage& image, const KImage& result, KInt32 transform) {
  for (KUInt32 y = 0; y < image.height; y++)
    for (KUInt32 x = 0; x < image.width; x++) {
      const auto [u, v] = Moved(x, y, image.width, image.height, transform);
      if (PixelAt(image, x, y) != PixelAt(result, u, v))
        return ::testing::AssertionFailure()
               << "pixel " << x << ", " << y << " of " << image.width << " x " << image.height
               << ", transform " << transform << ", format " << std::hex << image.pixelFormat;
    }
  return ::testing::AssertionSuccess();
}

}  // namespace

TEST(KImageRotateFlipTest, MovesEveryPixel) {
  for (const KPixelFormat pixelFormat : pixelFormats)
    for (KUInt32 width = 1; width <= 17; width++)
      for (const KUInt32 height : {1, 2, 18}) {
        const KRef<KImage> image = NoiseImage(pixelFormat, width, height);
        for (KInt32 transform = 0; transform < 16; transform++) {
          KRef<KImage> result;
          K_OK(KImageRotateFlip(image, KImageRotateFlipType(transform), result.Out()));
          ASSERT_EQ(result->width, transform & 1 ? height : width);
          ASSERT_TRUE(IsMoved(*image, *result, transform));
        }
      }
}

TEST(KImageRotateFlipTest, KeepsWhatBelongsToTheImage) {
  KRef<KImage> image = NoiseImage(kpfRgb8UIndexed4, 3, 2), result;
  const KUInt8 palette[] = {1, 2, 3, 4, 5, 6};
  K_OK(KImageSetPaletteFromMemory(image, palette, sizeof palette, 2));
  K_OK(KImageSetHorzResolution(image, 500));
  K_OK(KImageSetVertResolution(image, 250));
  K_OK(KImageInfoSetTransform(image->info, KImageRotateFlipType::Rotate90));
  K_OK(KImageRotateFlip(image, KImageRotateFlipType::Rotate90, result.Out()));
  EXPECT_EQ(result->horzResolution, 250);
  EXPECT_EQ(result->vertResolution, 500);
  EXPECT_EQ(result->paletteLength, 2);
  EXPECT_EQ(KBufferBytes(result->palette)[5], 6);
  EXPECT_EQ(result->info->transform, KImageRotateFlipType::None);
  K_FAILS("-16 rotateFlipType is an invalid enum value (rotateFlipType)",
          KImageRotateFlip(image, KImageRotateFlipType(16), result.Out()));
}

TEST(KImageRotateFlipTest, FlipsInPlaceInsideALargerImage) {
  const std::pair<KResult (*)(HKImage), KInt32> flips[] = {
      {KImageFlipHorizontally, 4}, {KImageFlipVertically, 8}, {KImageFlipBoth, 12}};
  for (const auto& [flip, transform] : flips)
    for (const KPixelFormat pixelFormat : pixelFormats) {
      const KRef<KImage> whole = NoiseImage(pixelFormat, 19, 7);
      KRef<KImage> before, part, original;
      K_OK(KImageCrop(whole, 0, 0, 19, 7, before.Out()));
      K_OK(KImageCreateFromImageRect(whole, 8, 1, 5, 5, 0, part.Out()));
      K_OK(KImageCrop(part, 0, 0, 5, 5, original.Out()));
      K_OK(flip(part));
      EXPECT_TRUE(IsMoved(*original, *part, transform));
      EXPECT_EQ(part->info->transform, KImageRotateFlipType::None);
      for (KUInt32 y = 0; y < 7; y++)
        for (KUInt32 x = 0; x < 19; x++)
          if (x < 8 || x >= 13 || y < 1 || y >= 6)
            ASSERT_EQ(PixelAt(*whole, x, y), PixelAt(*before, x, y)) << x << ", " << y;
    }
}

TEST(KImageRotateFlipTest, JoinsAndReducesTransforms) {
  KImageRotateFlipType value;
  K_OK(KImageRotateFlipTypeCreate(KImageRotateFlipType::Rotate270, KImageRotateFlipType::FlipX, &value));
  EXPECT_EQ(value, KImageRotateFlipType(7));
  K_FAILS("-16 rotate is an invalid enum value (rotate)",
          KImageRotateFlipTypeCreate(KImageRotateFlipType(4), KImageRotateFlipType::FlipX, &value));
  K_FAILS("-16 flip is an invalid enum value (flip)",
          KImageRotateFlipTypeCreate(KImageRotateFlipType::Rotate90, KImageRotateFlipType(1), &value));

  for (KInt32 transform = 0; transform < 16; transform++) {  // the same change of an image in other words
    const auto same = KImageRotateFlipType(transform);
    const KInt32 reduced = KInt32(KImageRotateFlipTypeReduce(same));
    const KInt32 normal = KInt32(KImageRotateFlipTypeNormalize(same));
    EXPECT_EQ(reduced & 2, 0);
    EXPECT_EQ(normal & 8, 0);
    EXPECT_EQ(Moved(1, 2, 5, 7, reduced), Moved(1, 2, 5, 7, transform));
    EXPECT_EQ(Moved(1, 2, 5, 7, normal), Moved(1, 2, 5, 7, transform));
  }
  EXPECT_EQ(KImageRotateFlipTypeReduce(KImageRotateFlipType::Unspecified), KImageRotateFlipType::None);
  EXPECT_EQ(KImageRotateFlipTypeGetFlip(KImageRotateFlipType::Unspecified), KImageRotateFlipType::None);
}
