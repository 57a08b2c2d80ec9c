#include "media/image/KImageLighting.h"

#include <cmath>

#include "media/image/KImageCopy.h"
#include "tests/media/image/Images.h"

namespace {

// The pixels of a window, by its definition.
Bytes WindowOf(HKImage hImage, KInt32 x, KInt32 y, KInt32 window) {
  Bytes pixels;
  for (KInt32 v = std::max(y - window, 0); v <= std::min(y + window, KInt32(hImage->height) - 1); v++)
    for (KInt32 u = std::max(x - window, 0); u <= std::min(x + window, KInt32(hImage->width) - 1); u++)
      pixels.push_back(hImage->Row(KUInt32(v))[u]);
  return pixels;
}

double MeanOf(const Bytes& pixels) {
  double sum = 0;
  for (const KUInt8 pixel : pixels) sum += pixel;
  return sum / double(pixels.size());
}

}  // namespace

TEST(KImageLightingTest, StretchesContrast) {
  Bytes ramp;
  for (int i = 0; i < 100; i++) ramp.push_back(KUInt8(50 + i));
  const KRef<KImage> image = ImageOf(kpfGrayscale8U, 100, 1, ramp);
  KRef<KImage> result = NoiseImage(kpfGrayscale8U, 100, 1);
  K_OK(KImageStretchContrast(image, result, 0));
  EXPECT_EQ(result->Row(0)[0], 0);
  EXPECT_EQ(result->Row(0)[50], 129);  // 128.8
  EXPECT_EQ(result->Row(0)[99], 255);
  K_OK(KImageStretchContrast(image, result, 10));
  EXPECT_EQ(result->Row(0)[10], 0);
  EXPECT_EQ(result->Row(0)[11], 3);
  EXPECT_EQ(result->Row(0)[89], 255);
  for (const KInt32 percent : {50, 100}) {
    K_OK(KImageStretchContrast(image, result, percent));
    EXPECT_EQ(PixelsOf(result), Bytes(100, 128)) << percent;
  }
  KRef<KImage> left, right;  // of one image
  K_OK(KImageCreateFromImageRect(image, 0, 0, 90, 1, 0, left.Out()));
  K_OK(KImageCreateFromImageRect(image, 10, 0, 90, 1, 0, right.Out()));
  K_OK(KImageStretchContrast(left, right, 0));
  EXPECT_EQ(right->Row(0)[89], 255);
  K_FAILS("-12 percent is less than zero (percent)", KImageStretchContrast(image, result, -1));
  K_FAILS("-12 percent is greater than 100 (percent)", KImageStretchContrast(image, result, 101));
}

TEST(KImageLightingTest, StretchesTheHistogramBetweenRareLevels) {
  const auto stretch = [](KInt32 highPercent, auto levelAt) {
    Bytes levels;
    for (int i = 0; i < 1000; i++) levels.push_back(KUInt8(levelAt(i)));
    const KRef<KImage> image = ImageOf(kpfGrayscale8U, 1000, 1, levels);
    EXPECT_EQ(KImageStretchHistogram(image, highPercent), 0);
    return Bytes(image->Row(0), image->Row(0) + 1000);
  };
  const Bytes two = stretch(5, [](int i) { return i < 500 ? 100 : 200; });
  EXPECT_EQ(two[0], 3);  // between 99 and 201
  EXPECT_EQ(two[999], 253);
  // Ten pixels are one in a hundred, and fifty are five.
  const Bytes cut = stretch(5, [](int i) { return i < 10 ? 20 : i < 950 ? 100 + i % 11 : 220; });
  EXPECT_EQ(cut[0], 0);
  EXPECT_EQ(cut[11], 255 / 12);  // 99 is still rare, and so is 111
  EXPECT_EQ(cut[999], 255);
  EXPECT_EQ(stretch(5, [](int i) { return i % 3 * 100 + i % 3 / 2 * 55; })[1], 100);  // 0 to 255 already
}

TEST(KImageLightingTest, AgreesWithTheDefinitions) {
  const KRef<KImage> image = NoiseImage(kpfGrayscale8U, 23, 11);
  for (const KInt32 window : {1, 4, 23}) {
    const KRef<KImage> ranks = NoiseImage(kpfGrayscale8U, 23, 11);  // the same pixels, changed in place
    KRef<KImage> normal;
    K_OK(KImageLocalEqualize(ranks, ranks, window));
    K_OK(KImageLocalNormalize(image, window, 128, 32, normal.Out()));
    for (KInt32 y = 0; y < 11; y++)
      for (KInt32 x = 0; x < 23; x++) {
        const Bytes pixels = WindowOf(image, x, y, window);
        const KUInt8 pixel = image->Row(KUInt32(y))[x];
        const auto count = double(pixels.size()), mean = MeanOf(pixels);
        double rank = -0.5, variance = 0;
        for (const KUInt8 other : pixels) {
          rank += other < pixel ? 1 : other == pixel ? 0.5 : 0;
          variance += (other - mean) * (other - mean) / count;
        }
        ASSERT_NEAR(ranks->Row(KUInt32(y))[x], rank / (count - 1) * 255, 0.51) << window;
        const double expected = 128 + (pixel - mean) * 32 / std::sqrt(variance);
        ASSERT_NEAR(normal->Row(KUInt32(y))[x], expected, 0.51) << window;
      }
  }
}

// Shadows that change slowly go, whatever they multiply the pixels with.
TEST(KImageLightingTest, QuotientsForgetTheLight) {
  constexpr KUInt32 size = 40;
  Bytes dark, light;
  for (KUInt32 i = 0; i < size * size; i++) {
    const bool isSpot = i % size % 8 < 2 && i / size % 8 < 2;
    light.push_back(isSpot ? 100 : 200);
    dark.push_back(isSpot ? 25 : 50);
  }
  const KRef<KImage> a = ImageOf(kpfGrayscale8U, size, size, light),
                     b = ImageOf(kpfGrayscale8U, size, size, dark);
  K_OK(KImageSelfQuotient(a, a, 5));
  K_OK(KImageSelfQuotient(b, b, 5));
  EXPECT_EQ(PixelsOf(a), PixelsOf(b));
  EXPECT_LT(a->Row(16)[16], 16);
  EXPECT_GT(a->Row(20)[20], 100);
  K_FAILS("-12 window is out of range (window)", KImageSelfQuotient(a, b, 0));
}

TEST(KImageLightingTest, LeavesFlatImagesInTheMiddle) {
  const KRef<KImage> flat = ImageOf(kpfGrayscale8U, 9, 9, Bytes(81, 3)),
                     result = NoiseImage(kpfGrayscale8U, 9, 9);
  KRef<KImage> normal;
  K_OK(KImageLocalEqualize(flat, result, 2));
  EXPECT_EQ(PixelsOf(result), Bytes(81, 128));
  K_OK(KImageSelfQuotient(flat, result, 2));
  EXPECT_EQ(PixelsOf(result), Bytes(81, 128));
  K_OK(KImageLocalNormalize(flat, 2, 128, 32, normal.Out()));
  EXPECT_EQ(PixelsOf(normal), Bytes(81, 128));
}
