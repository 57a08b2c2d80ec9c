#include "media/image/KImageFilter.h"

#include <cmath>

#include "core/object/KType.h"
#include "media/image/KHalf.h"
#include "media/image/KRgb.h"
#include "tests/media/image/Images.h"

TEST(KImageFilterTest, ComparesAndMeasures) {
  const KRef<KImage> a = ImageOf(kpfGrayscale8U, 3, 1, {0, 200, 7}),
                     b = ImageOf(kpfGrayscale8U, 3, 1, {255, 190, 7});
  KRef<KImage> result;
  K_OK(KImageAbsDiff(a, b, result.Out()));
  EXPECT_EQ(PixelsOf(result), (Bytes{255, 10, 0}));
  KUInt8 mean;
  K_OK(KImageGetMeanGray(b, &mean));
  EXPECT_EQ(mean, 151);  // 150.67
  K_FAILS("-10 Images specified by hImage1 and hImage2 are not similar",
          KImageAbsDiff(a, NoiseImage(kpfGrayscale8U, 1, 3), result.Out()));
  K_FAILS("-10 hImage2 type is not the one that is expected (hImage2)",
          KImageAbsDiff(a, NoiseImage(kpfRgb8U, 3, 1), result.Out()));
  K_FAILS("-11 pHResultImage is NULL (pHResultImage)", KImageAbsDiff(a, b, nullptr));
}

TEST(KImageFilterTest, FindsTheExtremesOfEachWindow) {
  const KInt32 width = 37, height = 9;
  const KRef<KImage> image = NoiseImage(kpfGrayscale8U, width, height);
  for (const KInt32 window : {0, 1, 3, 50, K_INT_MAX}) {
    KRef<KImage> darkest, lightest;
    K_OK(KImageErode(image, window, darkest.Out()));
    K_OK(KImageDilate(image, window, lightest.Out()));
    for (KInt32 y = 0; y < height; y++)
      for (KInt32 x = 0; x < width; x++) {
        KUInt8 least = 255, greatest = 0;
        for (KInt32 v = 0; v < height; v++)
          for (KInt32 u = 0; u < width; u++)
            if (std::abs(u - x) <= window && std::abs(v - y) <= window) {
              least = std::min(least, image->Row(KUInt32(v))[u]);
              greatest = std::max(greatest, image->Row(KUInt32(v))[u]);
            }
        ASSERT_EQ(darkest->Row(KUInt32(y))[x], least) << window;
        ASSERT_EQ(lightest->Row(KUInt32(y))[x], greatest) << window;
      }
  }
}

TEST(KHalfTest, WidensEveryNumber) {
  std::vector<KUInt16> halves(65536);
  for (std::size_t i = 0; i < halves.size(); i++) halves[i] = KUInt16(i);
  std::vector<KSingle> singles(halves.size());
  K_OK(KHalfToSingleArray(halves.data(), singles.data(), KInt32(halves.size())));
  for (const KInt32 half : halves) {
    const KInt32 exponent = half >> 10 & 31, fraction = half & 1023;
    const double magnitude = exponent == 31  ? fraction ? NAN : INFINITY
                             : exponent == 0 ? std::ldexp(fraction, -24)
                                             : std::ldexp(1024 + fraction, exponent - 25);
    const KSingle single = singles[std::size_t(half)];
    if (std::isnan(magnitude))
      ASSERT_TRUE(std::isnan(single)) << half;
    else
      ASSERT_EQ(std::abs(single), magnitude) << half;
    ASSERT_EQ(std::signbit(single), half >= 32768) << half;
  }
}

TEST(KRgbTest, Prints) {
  HKType hType;
  K_OK(KRgbTypeOf(&hType));
  const KRgb color{1, 20, 255};
  KRef<KString> text;
  K_OK(KTypeValueToString(hType, &color, sizeof color, nullptr, text.Out()));
  EXPECT_EQ(KTestText(text), "{Red=1, Green=20, Blue=255}");
}
