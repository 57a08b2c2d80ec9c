/*
 * Checks how masks are made and cleaned, where bit 128 marks a pixel or block as background and
 * the lower bits belong to others. Masks from density are compared with a calculation that counts
 * bright pixels in windows cut by the box, first with one limit and then with two. Masks of blocks
 * are small enough to be written as text, parsed into images and printed back as marks. The last
 * test carries marks from blocks over to pixels, in two ways that divide the image differently.
 */
#include "biometrics/fingers/pixels/KRowImageMasks.h"

#include "tests/biometrics/fingers/pixels/KFTestArea.h"

namespace {

// Images from their rows as text: '.' is 0, '#' is marked, digits are themselves.
KFWorkImage Parse(std::initializer_list<std::string_view> rows) {
  // The first row sets the width, so the others must be at least as long.
  return KFTestImage(KInt32(rows.begin()->size()), KInt32(rows.size()), [&](KInt32 x, KInt32 y) {
    const char c = rows.begin()[y][KSizeType(x)];
    return c == '.' ? 0 : c == '#' ? 128 : c - '0';
  });
}

// Shows bit 128 alone; a difference in the lower bits doesn't appear in the text.
std::string MarksOf(const KFWorkImage& mask) {
  std::string text;
  for (KInt32 y = 0; y < mask.Height(); y++) {
    for (KInt32 x = 0; x < mask.Width(); x++) text += mask[y][x] & 128 ? '#' : '.';
    text += '\n';
  }
  return text;
}

}  // namespace

TEST(KRowImageMasksTest, HalfAWindowMakesForeground) {
  const KRect box{4, 6, 70, 50};
  // Bright pixels get more frequent towards the right. The others are exactly 35, the limit, and
  // so don't count as bright.
  const KFWorkImage image =
      KFTestImage(80, 60, [](KInt32 x, KInt32 y) { return (x * y) % 100 < x ? 40 : 35; });
  // The 5 and the marks of column 60 are there before the call and must both survive it.
  const KFWorkImage source = KFTestImage(80, 60, [](KInt32 x, KInt32) { return x == 60 ? 5 | 128 : 5; });
  const KRowImageArea area = KFTestSlantedArea(image, box);
  const auto countAt = [&](KInt32 x, KInt32 y) {
    KInt32 bright = 0;
    KFTestWindow(box, x, y, 8, [&](KInt32 i, KInt32 j) { bright += image[j][i] > 35; });
    return bright;
  };
  KFWorkImage mask = KFTestCopy(source);
  KInt32 percent = -1, foreground = 0;
  K_OK(KRowImageMaskByDensity(mask, image, 8, 35, area, &percent));
  EXPECT_TRUE(KFTestEquals(mask, [&](KInt32 x, KInt32 y) {
    // A full window has 17 * 17 = 289 pixels, so more than 144 is over half. The limit doesn't
    // shrink with a cut window: at a corner of the box just 81 pixels remain, which can never be
    // foreground.
    const bool isForeground = KFTestHolds(box, x, y) && countAt(x, y) > 144;
    foreground += isForeground;
    return source[y][x] | (KFTestHolds(box, x, y) && !isForeground ? 128 : 0);
  }));
  EXPECT_GT(foreground, 500);
  // The share is of the whole image, 80 * 60 pixels, not of the box.
  EXPECT_EQ(percent, foreground * 100 / 4800);

  // By the rules for rows and columns, one pixel after the other.
  KFWorkImage expected = KFTestCopy(source);
  constexpr KInt32 high = 144, low = 24;
  // A row starts outside, gets inside above `high` and stays there until the count falls to `low`.
  // Counts of 30, 150, 100, 20, 100 leave the second and third pixel unmarked.
  const auto markRow = [&](KInt32 y, KInt32 start, KInt32 step) {
    bool isInside = false;
    for (KInt32 x = start; x >= box.x && x < box.x + box.width; x += step) {
      const KInt32 count = countAt(x, y);
      if (count > high)
        isInside = true;
      else if (!isInside || count <= low) {
        isInside = false;
        expected[y][x] |= 128;
      }
    }
  };
  for (KInt32 y = box.y; y < box.y + box.height; y++) {
    markRow(y, box.x, 1);
    // Marks of both passes add up, so a pixel stays clear when it is inside from the left and from
    // the right.
    markRow(y, box.x + box.width - 1, -1);
  }
  for (KInt32 x = box.x; x < box.x + box.width; x++) {
    // The range is fixed before the sweeps, which clear marks inside it and never beyond the
    // outermost clear pixels.
    KInt32 first = -1, last = -1;
    for (KInt32 y = box.y; y < box.y + box.height; y++)
      if (!(expected[y][x] & 128)) {
        if (first < 0) first = y;
        last = y;
      }
    // Column 60 was marked from the start and has no clear pixel, so it stays as it is.
    if (first < 0) continue;
    for (const KInt32 step : {1, -1}) {
      // Starts inside, unlike the rows, because the first pixel is known to be clear. Marks
      // between clear pixels go as long as the count stays above `low`; after a gap it takes more
      // than `high` to go on.
      bool isInside = true;
      for (KInt32 y = step > 0 ? first : last; y >= first && y <= last; y += step) {
        const KInt32 count = countAt(x, y);
        if (isInside && count <= low)
          isInside = false;
        else if (isInside || count > high) {
          isInside = true;
          expected[y][x] &= 127;
        }
      }
    }
  }
  mask = KFTestCopy(source);
  K_OK(KRowImageMaskByDensityHysteresis(mask, image, 8, 35, area));
  EXPECT_TRUE(KFTestEquals(mask, [&](KInt32 x, KInt32 y) { return expected[y][x]; }));
}

TEST(KRowImageMasksTest, KeepsTheHeaviestRegionAndFillsItsHull) {
  // The left region sums to 27 and the right one to 81, so the right one stays. Its gap is filled
  // and it grows by one block on each side, which clears columns 7 to 11.
  const KFWorkImage values = Parse({"............",  //
                                    ".99.....999.",  //
                                    ".9......9.9.",  //
                                    "........9.9.",  //
                                    "........9.9.",  //
                                    "............"});
  KFWorkImage mask = KFTestImageOf(12, 6, 0);
  K_OK(KBlockMaskClean(mask, values, 0, true));
  EXPECT_EQ(MarksOf(mask),
            "#######.....\n"
            "#######.....\n"
            "#######.....\n"
            "#######.....\n"
            "#######.....\n"
            "#######.....\n");

  // One region whose hull, grown by one block, covers the whole mask, so nothing is marked.
  const KFWorkImage horseshoe = Parse({"...........",  //
                                       ".99.....99.",  //
                                       ".99.....99.",  //
                                       ".99.....99.",  //
                                       ".999999999.",  //
                                       "..........."});
  mask = KFTestImageOf(11, 6, 0);
  K_OK(KBlockMaskClean(mask, horseshoe, 0, true));
  EXPECT_EQ(MarksOf(mask).find('#'), std::string::npos);

  // More regions than labels: only what is empty gets marked.
  const KFWorkImage specks = KFTestImage(50, 50, [](KInt32 x, KInt32 y) { return x % 2 && y % 2 ? 7 : 0; });
  mask = KFTestImageOf(50, 50, 0);
  K_OK(KBlockMaskClean(mask, specks, 0, true));
  EXPECT_TRUE(KFTestEquals(mask, [&](KInt32 x, KInt32 y) {
    return x > 0 && y > 0 && x < 49 && y < 49 && specks[y][x] == 0 ? 128 : 0;
  }));
}

TEST(KRowImageMasksTest, TakesAwaySparseBlocks) {
  // In the expected marks a 9 stays clear if the 3 by 3 blocks around it hold at least five of
  // them, itself included: the second of the top row has five, the first has four and goes.
  const KFWorkImage values = Parse({"99......",  //
                                    "9999....",  //
                                    "9999....",  //
                                    "9999...9",  //
                                    "........"});
  KFWorkImage mask = KFTestImageOf(8, 5, 0);
  K_OK(KBlockMaskClean(mask, values, 8, false));
  EXPECT_EQ(MarksOf(mask),
            "#.######\n"
            "...#####\n"
            "....####\n"
            "#..#####\n"
            "########\n");
}

TEST(KRowImageMasksTest, BlocksStandForTheirPixels) {
  KFWorkImage blocks = KFTestImageOf(5, 4, 0), pixels = KFTestImageOf(85, 70, 3);
  // Each point marks its own block and the neighbours, cut off at the sides of the mask.
  const KFPixel points[] = {{4, 0}, {1, 2}};
  K_OK(KBlockMarkAroundPoints(blocks, pixels, points));
  EXPECT_EQ(MarksOf(blocks),
            "...##\n"
            "#####\n"
            "###..\n"
            "###..\n");
  // Blocks are stretched over the image in proportion, and their values replace the old pixels
  // entirely.
  EXPECT_TRUE(KFTestEquals(pixels, [&](KInt32 x, KInt32 y) { return blocks[y * 4 / 70][x * 5 / 85]; }));

  KFWorkImage image = KFTestImageOf(85, 70, 3);
  KRowImageClearBackgroundBlocks(blocks, image);
  // Here blocks are 16 pixels wide and the last one also covers what remains. Column 16 belongs to
  // block 1, while the proportional rule above puts it in block 0.
  EXPECT_TRUE(KFTestEquals(
      image, [&](KInt32 x, KInt32 y) { return blocks[std::min(y / 16, 3)][std::min(x / 16, 4)] ? 0 : 3; }));
  KRowImageClearBackgroundBlocks(KFTestImageOf(0, 0, 0), image);  // smaller than a block
}
