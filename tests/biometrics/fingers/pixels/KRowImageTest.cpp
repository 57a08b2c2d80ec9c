/*
 * Checks the way between work images and image objects, the drawing of lines and discs, and the
 * area around a finger. Copies may go into a larger target, whose remaining pixels keep their
 * values, but not into a smaller one or another pixel type.
 */
#include "biometrics/fingers/pixels/KRowImage.h"

#include "tests/biometrics/fingers/pixels/KFTestArea.h"

TEST(KRowImageTest, CopiesFromAndIntoImages) {
  const KFWorkImage source = KFTestNoise(5, 4);
  KRef<KImage> image, small, colour;
  K_OK(KImageCreate(kpfGrayscale8U, 7, 4, 0, 0, image.Out()));
  K_OK(KImageCreate(kpfGrayscale8U, 7, 3, 0, 0, small.Out()));
  K_OK(KImageCreate(kpfRgb8U, 7, 4, 0, 0, colour.Out()));
  K_FAILS("-10 srcHeight is greater than hDstImage height", KRowImageToImage(small, source));
  K_FAILS("-10 hDstImage type is not the one that is expected (hDstImage)", KRowImageToImage(colour, source));
  K_OK(KRowImageToImage(image, source));
  EXPECT_EQ(image->Row(3)[4], source[3][4]);
  EXPECT_EQ(image->Row(3)[5], 0);

  KFWorkImage target = KFTestImageOf(9, 5, 1), narrow = KFTestCopy(source);
  K_FAILS("-10 hSrcImage width is greater than dstWidth", KRowImageFromImage(narrow, image));
  K_OK(KRowImageFromImage(target, image));
  // Columns 5 and 6 are the zeros of the 7 by 4 image, and what lies beyond it keeps the 1 of the
  // target.
  EXPECT_TRUE(KFTestEquals(target, [&](KInt32 x, KInt32 y) {
    return x >= 7 || y >= 4 ? 1 : x >= 5 ? 0 : source[y][x];
  }));

  KRef<KImage> same;
  K_OK(KRowImageAsImage(target, same.Out()));
  // Both share the same pixels, so a change through one shows in the other.
  same->Row(4)[8] = 77;
  EXPECT_EQ(target[4][8], 77);
}

TEST(KRowImageTest, DrawsLinesAndDiscs) {
  KFWorkImage image = KFTestImageOf(5, 3, 0);
  KRowImageDrawLine({2, 2}, {2, 2}, image, 9);  // no pixel
  KRowImageDrawLine({0, 0}, {4, 2}, image, 9);
  const std::string_view line[] = {"##...", "..##.", "....#"};
  EXPECT_TRUE(KFTestEquals(image, [&](KInt32 x, KInt32 y) { return line[y][KSizeType(x)] == '#' ? 9 : 0; }));

  KFWorkImage disc = KFTestImage(20, 12, [](KInt32 x, KInt32) { return x < 10 ? 3 : 200; });
  KFDrawDisc(disc, 50, {10, 2}, 4);
  EXPECT_TRUE(KFTestEquals(disc, [](KInt32 x, KInt32 y) {
    const KInt32 squared = (x - 10) * (x - 10) + (y - 2) * (y - 2);
    // Pixels darker than the disc keep their value. The limit of 18 is more than 4 * 4, so the
    // pixel three steps across and three down still belongs to it.
    return x < 10 ? 3 : squared <= 18 ? 50 : 200;
  }));
}

TEST(KRowImageTest, AreasLeaveAMarginAroundTheFinger) {
  // A finger 40 to 69 pixels from the left and 10 to 99 from the top, with a tip of its own.
  KFWorkImage mask = KFTestImage(200, 180, [](KInt32 x, KInt32 y) {
    return (x >= 40 && x < 70 && y >= 10 && y < 100) || (x == 90 && y == 50) ? 5 : 128;
  });
  KRowImageArea area;
  K_OK(KFRegionBoundsFromMask(mask, &area));
  EXPECT_EQ(area.band.first, 0);
  // The margin is 16 pixels: the finger's last row is 99, so the band ends at 116, and at the top
  // it is cut at 0.
  EXPECT_EQ(area.band.end, 116);
  // The box is widened to multiples of 16: columns 24 to 106 become 16 to 111, and 116 rows become
  // 128.
  EXPECT_EQ(area.box, (KRect{16, 0, 96, 128}));
  EXPECT_EQ(area.band.columns[33].end, 86);
  EXPECT_EQ(area.band.columns[34].first, 24);
  // The tip in row 50 reaches up to row 34, where it moves the end from 86 to 90 + 17 = 107.
  EXPECT_EQ(area.band.columns[34].end, 107);
  EXPECT_EQ(area.band.columns[116].end, 0);

  const KFWorkImage none = KFTestImageOf(20, 20, 128);
  K_OK(KFRegionBoundsFromMask(none, &area));
  EXPECT_EQ(area.box, KRect());
  EXPECT_EQ(area.band.first, area.band.end);
}
