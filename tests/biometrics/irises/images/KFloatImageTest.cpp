/*
 * Checks the float image: its memory layout, conversion to words, sampling between pixels and
 * halving in both directions. Halving is compared with a plain sum over the filter weights,
 * applied to repeatable random pixels. Columns are treated as a closed circle, whereas rows are
 * not, so halving the rows uses up a margin at the top and bottom.
 */
#include "biometrics/irises/images/KFloatImage.h"

#include <random>

#include "tests/KTest.h"

namespace {

// The middle weight counts once and the others on both sides: 256 + 2 * (150 - 25 + 3) = 512, so
// dividing by 512 keeps even light unchanged.
constexpr KInt32 weights[] = {256, 150, 0, -25, 0, 3};  // by distance; together 512

KFloatImage RandomImage(KInt32 width, KInt32 height) {
  std::mt19937 random(1);
  KFloatImage image;
  EXPECT_EQ(KFloatImageCreate(width, height, &image), 0);
  for (KInt32 y = 0; y < height; y++)
    for (KInt32 x = 0; x < width; x++) image.Row(y)[x] = KSingle(random() % 1000) / 1000;
  return image;
}

template <class At>
KSingle Halved(At at) {
  KSingle sum = 256 * at(0);
  for (KInt32 i = 1; i <= 5; i++) sum += KSingle(weights[i]) * (at(i) + at(-i));
  return sum / 512;
}

}  // namespace

TEST(KFloatImageTest, RowsAreAligned) {
  KFloatImage image;
  K_OK(KFloatImageCreate(5, 3, &image));
  // Five floats are rounded up to eight, which puts each row on a 16-byte boundary.
  EXPECT_EQ(image.stride, 8);
  EXPECT_EQ(reinterpret_cast<KSizeType>(image.Row(1)) % 16, 0u);
  K_OK(KFloatImageCreate(0, 3, &image));
  K_FAILS("-10 Invalid argument", KFloatImageCreate(-1, 3, &image));
  K_FAILS("-8 Overflow occurred", KFloatImageCreate(K_INT_MAX, 2, &image));
}

TEST(KFloatImageTest, WordsAreClamped) {
  KFloatImage image;
  K_OK(KFloatImageCreate(2, 2, &image));
  const KSingle values[] = {1.01f, 0.5f, -0.3f, 1};
  for (KInt32 i = 0; i < 4; i++) image.Row(i / 2)[i % 2] = values[i];
  KUInt16 words[4];
  KFloatImageToWords(image, words);
  // Full light is 255 * 256 = 65280, not 65535, and values outside 0 to 1 are clamped before
  // conversion. The words are packed without the padding of the rows.
  EXPECT_EQ(std::tuple(words[0], words[1], words[2], words[3]), std::tuple(65280, 32640, 0, 65280));
}

TEST(KFloatImageTest, BlendsOnlyWhereFourPixelsAre) {
  const KFloatImage image = RandomImage(4, 3);
  EXPECT_NEAR(KFloatImageSampleBilinear(image, 1.25f, 1), 0.75f * image.Row(1)[1] + 0.25f * image.Row(1)[2],
              1e-6);
  const KSingle nan = std::numeric_limits<KSingle>::quiet_NaN();
  // In a picture of 4 by 3, x = 3 and y = 2 hit pixels exactly but have no neighbour beyond, so
  // they give 0 too. NaN and 1e20 must be turned away before they become an index.
  for (const auto& [x, y] : {std::pair(3.0f, 1.0f), {1, 2}, {-1, 1}, {1, -1}, {nan, 1}, {1, nan}, {1e20f, 1}})
    EXPECT_EQ(KFloatImageSampleBilinear(image, x, y), 0) << x << ' ' << y;
  // Cutting -0.5 to an integer gives 0, so a single column or row needs its own check.
  EXPECT_EQ(KFloatImageSampleBilinear(RandomImage(1, 3), -0.5f, 1), 0);
  EXPECT_EQ(KFloatImageSampleBilinear(RandomImage(3, 1), 1, -0.5f), 0);
}

TEST(KFloatImageTest, ColumnsWrapAndRowsHaveMoreRoundThem) {
  // With a width of 2 the filter, which reaches five pixels to each side, goes round the circle
  // more than once. Adding 6 * width below keeps the remainder from being negative.
  for (const KInt32 width : {2, 8, 30}) {
    const KFloatImage image = RandomImage(width, 13);
    KFloatImage narrow, low;
    K_OK(KFloatImageHalveColumnsCircular(image, &narrow));
    K_OK(KFloatImageHalveRows(image, &low));
    // The filter needs five rows above and below, so 13 rows leave two results, centred on rows 5
    // and 7.
    ASSERT_EQ(std::tuple(narrow.width, narrow.height, low.width, low.height),
              std::tuple(width / 2, 13, width, 2));
    for (KInt32 x = 0; x < narrow.width; x++)
      EXPECT_NEAR(narrow.Row(3)[x],
                  Halved([&](KInt32 d) { return image.Row(3)[(2 * x + d + 6 * width) % width]; }), 1e-6);
    for (KInt32 y = 0; y < 2; y++)
      for (KInt32 x = 0; x < width; x++)
        EXPECT_NEAR(low.Row(y)[x], Halved([&](KInt32 d) { return image.Row(2 * y + 5 + d)[x]; }), 1e-6);
  }
  KFloatImage result;
  // Seven rows are fewer than the eleven that one result needs, which is an error, whereas halving
  // a single column gives an empty image.
  K_FAILS("-10 Invalid argument", KFloatImageHalveRows(RandomImage(4, 7), &result));
  K_OK(KFloatImageHalveColumnsCircular(RandomImage(1, 2), &result));
  EXPECT_EQ(result.width, 0);
}
