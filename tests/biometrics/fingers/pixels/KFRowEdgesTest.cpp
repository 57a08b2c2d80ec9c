#include "biometrics/fingers/pixels/KFRowEdges.h"

#include "tests/biometrics/fingers/pixels/KFTestImage.h"

TEST(KFRowEdgesTest, ContinuesTheFingerBeyondTheEndsOfItsRows) {
  // White, then 100 from column 6 on; darker rows in between; the last rows have no white at the left.
  const KFWorkImage source = KFTestImage(30, 20, [](KInt32 x, KInt32 y) {
    const KInt32 finger = y % 4 == 3 ? 40 : 100;
    return y < 16 ? (x < 6 || x > 25 ? 250 : finger) : finger;
  });
  KFWorkImage image = KFTestCopy(source);
  K_OK(KFPadRowEdges(image, {}));
  EXPECT_TRUE(KFTestEquals(image, [&](KInt32 x, KInt32 y) {
    return y < 16 && (x < 6 || x > 25) ? 100 : source[y][x];  // three of four rows outvote the dark one
  }));

  const KFWorkImage dark = KFTestImage(30, 20, [](KInt32 x, KInt32 y) { return y && x < 6 ? 250 : 90; });
  KFWorkImage unchanged = KFTestCopy(dark);
  K_OK(KFPadRowEdges(unchanged, {}));
  EXPECT_TRUE(KFTestEquals(unchanged, [&](KInt32 x, KInt32 y) { return dark[y][x]; }));
}
