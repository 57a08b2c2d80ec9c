#include "biometrics/fingers/pixels/KBitDilation.h"

#include "tests/biometrics/fingers/pixels/KFTestImage.h"

TEST(KBitDilationTest, MarksWhatIsNear) {
  constexpr KInt32 width = 37, height = 23;
  const KFWorkImage noise = KFTestNoise(width, height);
  const KFWorkImage source =
      KFTestImage(width, height, [&](KInt32 x, KInt32 y) { return noise[y][x] > 250 ? noise[y][x] : 0x40; });
  for (const KInt32 radius : {0, 1, 2, 30, K_INT_MAX})
    for (const KUInt8 mask : {0x00, 0x01, 0x0C, 0xFF}) {
      KFWorkImage result = KFTestImageOf(width, height, 77), inPlace = KFTestCopy(source);
      K_OK(KImageDilateBits(width, height, inPlace[0], result[0], radius, mask));
      EXPECT_TRUE(KFTestEquals(inPlace, [&](KInt32 x, KInt32 y) { return source[y][x]; }));
      K_OK(KImageDilateBits(width, height, inPlace[0], nullptr, radius, mask));
      const auto expectedAt = [&](KInt32 x, KInt32 y) {
        KUInt8 near = 0;
        KFTestWindow(source, x, y, std::min(radius, 100), [&](KInt32 i, KInt32 j) { near |= source[j][i]; });
        return source[y][x] | (near & mask ? mask : 0);
      };
      EXPECT_TRUE(KFTestEquals(result, expectedAt)) << radius;
      EXPECT_TRUE(KFTestEquals(inPlace, expectedAt)) << radius;
    }
  KUInt8 none;
  K_OK(KImageDilateBits(0, 0, &none, nullptr, 1, 1));
  K_FAILS("-12 radius is less than zero (radius)", KImageDilateBits(1, 1, &none, nullptr, -1, 1));
}
