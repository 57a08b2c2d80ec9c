/*
 * Runs the filters on small images and compares each pixel with a slow calculation by the formula.
 * The area has a slanted band inside a box: most filters must fill the whole box with windows that
 * end at its sides, while the majority filter keeps to the band. Pixels outside must stay as they
 * were. The filters overwrite an image they are given, so each works on a copy and the expected
 * values come from the source.
 */
#include "biometrics/fingers/pixels/KRowImageFilters.h"

#include "tests/biometrics/fingers/pixels/KFTestArea.h"

namespace {

// Leaves pixels free on all four sides of a 47 by 35 image, so a filter that writes or reads past
// the box shows up.
constexpr KRect box{5, 3, 33, 26};

// Rounds per column and then over the columns, so it can differ from the plain mean of the window.
KInt32 MeanAt(const KFWorkImage& image, KInt32 x, KInt32 y, KInt32 radius) {
  return KFTestMeanOfColumns(box, x, y, radius, [&](KInt32 i, KInt32 j) { return image[j][i]; });
}

// What `valueAt` gives in the box, and the old pixels around it.
template <class F>
testing::AssertionResult ChangesTheBox(const KFWorkImage& image, const KFWorkImage& source, F valueAt) {
  return KFTestEquals(image, [&](KInt32 x, KInt32 y) -> KInt32 {
    return KFTestHolds(box, x, y) ? KInt32(valueAt(x, y)) : source[y][x];
  });
}

}  // namespace

TEST(KRowImageFiltersTest, WindowsEndAtTheBox) {
  const KFWorkImage source = KFTestNoise(47, 35),
                    guide = KFTestImage(47, 35, [](KInt32 x, KInt32) { return 100 + x; });
  const KRowImageArea area = KFTestSlantedArea(source, box);
  // A radius of 16 makes a window as wide as the box, and 40 covers the whole box from any of its
  // pixels.
  for (const KInt32 radius : {1, 3, 7, 16, 40}) {
    KFWorkImage mean = KFTestCopy(source), binary = KFTestCopy(source);
    K_OK(KRowImageBoxMean(mean, radius, area));
    EXPECT_TRUE(ChangesTheBox(mean, source, [&](KInt32 x, KInt32 y) { return MeanAt(source, x, y, radius); }))
        << radius;
    K_OK(KRowImageBinarize(binary, radius, area));
    EXPECT_TRUE(ChangesTheBox(binary, source, [&](KInt32 x, KInt32 y) {
      // A pixel equal to its mean becomes white.
      return source[y][x] >= MeanAt(source, x, y, radius) ? 255 : 0;
    })) << radius;
  }
  KFWorkImage adaptive = KFTestCopy(source), exact = KFTestCopy(source);
  // The guide is 105 to 137 in the box, so all three radii occur: 7 up to column 14, 5 from column
  // 15 and 3 from column 30.
  K_OK(KRowImageBinarizeAdaptive(adaptive, guide, {130, 115, 3, 5, 7}, area));
  EXPECT_TRUE(ChangesTheBox(adaptive, source, [&](KInt32 x, KInt32 y) {
    const KInt32 radius = guide[y][x] >= 130 ? 3 : guide[y][x] >= 115 ? 5 : 7;
    return source[y][x] >= MeanAt(source, x, y, radius) ? 255 : 0;
  }));
  // Unlike the box mean, this one divides the sum of the whole window once and cuts the result.
  K_OK(KRowImageMean3x3(exact, area));
  EXPECT_TRUE(ChangesTheBox(exact, source, [&](KInt32 x, KInt32 y) {
    KInt32 sum = 0;
    const KInt32 count = KFTestWindow(box, x, y, 1, [&](KInt32 i, KInt32 j) { sum += source[j][i]; });
    return sum / count;
  }));
}

TEST(KRowImageFiltersTest, ContrastStretchesAroundTheReference) {
  // Black and white pixels beside their means: the sums of a wide window need more than 15 bits.
  for (const KFWorkImage& source :
       {KFTestNoise(47, 35), KFTestImage(47, 35, [](KInt32 x, KInt32 y) { return (x + y) % 2 ? 255 : 0; })})
    for (const KInt32 radius : {3, 128}) {
      const KRowImageArea area = KFTestSlantedArea(source, box);
      KFWorkImage reference = KFTestCopy(source);
      K_OK(KRowImageBoxMean(reference, 4, area));
      // The next call replaces the reference with its result, so the means it started from have to
      // be kept for the comparison.
      const KFWorkImage means = KFTestCopy(reference);
      K_OK(KRowImageNormalizeContrast(source, reference, radius, area));
      EXPECT_TRUE(ChangesTheBox(reference, means, [&](KInt32 x, KInt32 y) {
        const KInt32 deviation = KFTestMeanOfColumns(
            box, x, y, radius, [&](KInt32 i, KInt32 j) { return std::abs(source[j][i] - means[j][i]); });
        const KInt32 low = std::max(0, means[y][x] - deviation),
                     high = std::min(255, means[y][x] + deviation);
        const KInt32 value = source[y][x];
        // With mean 100 and deviation 20 the range is 80 to 120, and 110 becomes 30 * 255 / 40 =
        // 191. Without deviation the range is empty; the pixel then keeps its source value, which
        // also avoids a division by zero.
        return low == high ? value : std::clamp(value - low, 0, high - low) * 255 / (high - low);
      }));
    }
}

TEST(KRowImageFiltersTest, EdgeDensityCountsTheRimOfTheBox) {
  const KFWorkImage source = KFTestCrop(KFTestPrint().ridges, 150, 150, 47, 35);
  // Bit 128 marks the columns after 25 as background; the low bits hold the directions 0, 32 and
  // 64 in turn.
  const KFWorkImage direction =
      KFTestImage(47, 35, [](KInt32 x, KInt32 y) { return (x > 25 ? 128 : 0) | (y % 3 * 32); });
  const KRowImageArea area = KFTestSlantedArea(source, box);
  // An edge needs a full window whose mean is neither below 1 nor above 254, as 2286 is 9 * 254.
  // Pixels on the rim of the box have fewer than nine neighbours and so are never edges.
  const auto isEdge = [&](KInt32 x, KInt32 y) {
    KInt32 sum = 0;
    return KFTestWindow(box, x, y, 1, [&](KInt32 i, KInt32 j) { sum += source[j][i]; }) == 9 && sum >= 9 &&
           sum <= 2286;
  };
  KFWorkImage density = KFTestCopy(source);
  K_OK(KRowImageEdgeDensity(density, direction, 4, area));
  EXPECT_TRUE(ChangesTheBox(density, source, [&](KInt32 x, KInt32 y) {
    KInt32 pixels = 0, edges = 0;
    KFTestWindow(box, x, y, 4, [&](KInt32 i, KInt32 j) {
      pixels += i <= 25;
      edges += i <= 25 && isEdge(i, j);
    });
    // Rows with direction 32 count for 78 percent. Each division cuts, so their order matters: 20
    // edges among 81 pixels give 62, and then 48.
    return pixels ? edges * 255 / pixels * (y % 3 == 1 ? 78 : 100) / 100 : 0;
  }));
  // The window spans columns 31 to 39, all of them background.
  EXPECT_EQ(density[20][35], 0);  // without foreground around

  // The share is taken inside the band, one pixel from its ends, and has no reduction for the
  // direction.
  KInt32 pixels = 0, edges = 0;
  for (KInt32 y = 0; y < 35; y++)
    for (KInt32 x = 0; x <= 25; x++)
      if (KFTestHolds(area.band, x, y, 1)) {
        pixels++;
        edges += isEdge(x, y);
      }
  EXPECT_EQ(KRowImageEdgeShare(source, direction, area), edges * 255 / pixels);
}

TEST(KRowImageFiltersTest, MajorityWorksAlongTheRows) {
  const KFWorkImage source =
      KFTestImage(47, 35, [](KInt32 x, KInt32 y) { return (x * 7 + y * 5) % 3 ? 255 : 0; });
  const KRowImageArea area = KFTestSlantedArea(source, box);
  KFWorkImage image = KFTestCopy(source);
  K_OK(KRowImageMajority3x3(image, area));
  EXPECT_TRUE(KFTestEquals(image, [&](KInt32 x, KInt32 y) -> KInt32 {
    if (!KFTestHolds(area.band, x, y, 0)) return source[y][x];
    // The ends of the band turn white whatever they held; further in, five white pixels of nine
    // decide.
    if (!KFTestHolds(area.band, x, y, 1)) return 255;
    KInt32 white = 0;
    KFTestWindow(source, x, y, 1, [&](KInt32 i, KInt32 j) { white += source[j][i] == 255; });
    return white >= 5 ? 255 : 0;
  }));
}

TEST(KRowImageFiltersTest, MarksWhereTwoBinaryImagesDisagree) {
  const KFWorkImage image = KFTestImage(47, 35, [](KInt32 x, KInt32) { return x % 4 < 2 ? 255 : 0; });
  // The images agree in the first 8 columns and differ more often towards the right, so both
  // outcomes occur.
  const KFWorkImage source = KFTestImage(
      47, 35, [&](KInt32 x, KInt32 y) { return x * y % 7 < x / 8 ? 255 - image[y][x] : image[y][x]; });
  // The first 8 rows are marked beforehand and mustn't count as compared pixels; the 9 in the low
  // bits has to survive.
  const KFWorkImage marks = KFTestImage(47, 35, [](KInt32, KInt32 y) { return y < 8 ? 9 | 128 : 9; });
  const KRowImageArea area = KFTestSlantedArea(image, box);
  KFWorkImage mask = KFTestCopy(marks), other = KFTestCopy(source);
  K_OK(KRowImageMarkDisagreement(image, other, mask, 5, 180, area));
  KInt32 changed = 0;
  EXPECT_TRUE(ChangesTheBox(mask, marks, [&](KInt32 x, KInt32 y) {
    const auto meanOf = [&](auto isWhite) {
      return KFTestMeanOfColumns(box, x, y, 5,
                                 [&](KInt32 i, KInt32 j) { return j >= 8 && isWhite(i, j) ? 255 : 0; });
    };
    const KInt32 all = meanOf([](KInt32, KInt32) { return true; });
    const KInt32 differing = meanOf([&](KInt32 i, KInt32 j) { return image[j][i] != source[j][i]; });
    // Where all rows of the window count, `all` is 255: a differing mean of 76 gives 179 and a
    // mark, 75 gives 180 and none.
    const bool isMarked = 255 - differing * 256 / std::max(1, all) < 180;
    changed += isMarked && y >= 8;
    return marks[y][x] | (isMarked ? 128 : 0);
  }));
  // Makes sure that the comparison above saw new marks, not just the old ones.
  EXPECT_GT(changed, 50);
  KRowImageInvert(source, other);
  EXPECT_TRUE(KFTestEquals(other, [&](KInt32 x, KInt32 y) { return 255 - source[y][x]; }));
}
