/*
 * Checks the encoder against a slow, direct calculation of its two filters on a drawn, normalized
 * eye. Respond gives the expected filter sum at one place, BitAt reads the bit that the encoder
 * stored for it, and the tests compare the two wherever the mask is zero. Further tests cover the
 * compact size, the filling of covered places, a black strip and refused sizes.
 */
#include "biometrics/irises/extraction/KEIrisEncoding.h"

#include "tests/biometrics/irises/Eyes.h"
#include "tests/biometrics/model/IrisRecords.h"

namespace {

constexpr KInt32 width = NormalizedEye::width, height = NormalizedEye::height;

// A filter as a matrix, at one place.
KInt32 Respond(const std::vector<KInt32>& round, const NormalizedEye& eye, KInt32 x, KInt32 y) {
  constexpr KInt32 outwards[] = {1, 1, 2, 2, 1, 1};
  const KInt32 length = KInt32(round.size());
  KInt32 sum = 0;
  for (KInt32 l = 0; l < 6; l++)
    for (KInt32 m = 0; m < length; m++) {
      // Columns wrap, because the strip goes once round the iris: at x = 0 a filter of 12 starts
      // in column 250. Rows have ends, so those outside add nothing; at y = 0 the first three of
      // the six rows are skipped.
      const KInt32 row = y + l - 3, column = (x - length / 2 + m + width) % width;
      if (row >= 0 && row < height)
        sum += outwards[l] * round[KSizeType(m)] * eye.samples[KSizeType(row * width + column)];
    }
  return sum;
}

// The eye is not const, so the encoder gets writable pointers; a test that needs the input as it
// was has to keep a copy.
KRef<KERecord> Encode(NormalizedEye& eye, KTemplateSize size = KTemplateSize::Medium) {
  KRef<KERecord> record;
  EXPECT_EQ(KERecordCreate(kEyeWidth, kEyeHeight, 0, record.Out()), 0);
  EXPECT_EQ(KEIrisEncode(eye.samples.data(), eye.mask.data(), {.templateSize = size}, record), 0);
  return record;
}

bool BitAt(const KERecordBlock& block, KInt32 row, KInt32 bit) {
  // The highest bit of a byte comes first: bit 10 is in byte 1, shifted down by 5.
  return block.data[row * block.width + bit / 8] >> (7 - bit % 8) & 1;
}

}  // namespace

TEST(KEIrisEncodingTest, BitsAreTheSignsOfBothFilters) {
  // Both filters add up to zero, so an even grey gives 0 and, as only sums above 0 set a bit, no
  // ones.
  const std::vector<KInt32> edges = {1, 1, -3, -3, 3, 3, -1, -1},
                            lines = {1, 1, 1, 1, -2, -2, -2, -2, 1, 1, 1, 1};
  NormalizedEye eye = Normalize(KDrawEye(3, 1));
  const KRef<KERecord> record = Encode(eye);
  ASSERT_EQ(record->blockCount, 2);
  KInt32 seen = 0;
  for (KInt32 y = 0; y < height; y++)
    for (KInt32 x = 0; x < width; x++) {
      if (eye.mask[KSizeType(y * width + x)]) continue;
      seen++;
      ASSERT_EQ(BitAt(record->blocks[0], y, 2 * x), Respond(edges, eye, x, y) > 0) << x << ' ' << y;
      ASSERT_EQ(BitAt(record->blocks[0], y, 2 * x + 1), Respond(lines, eye, x, y) > 0) << x << ' ' << y;
      // The test for even x and y has to come first: it keeps x + 1 and y + 1 within the strip.
      // The second block has one bit for 2 x 2 places, compared only if all four are unmasked.
      if (x % 2 || y % 2 || eye.mask[KSizeType(y * width + x + 1)] ||
          eye.mask[KSizeType((y + 1) * width + x)] || eye.mask[KSizeType((y + 1) * width + x + 1)])
        continue;
      const KInt32 sum = Respond(lines, eye, x, y) + Respond(lines, eye, x + 1, y) +
                         Respond(lines, eye, x, y + 1) + Respond(lines, eye, x + 1, y + 1);
      ASSERT_EQ(BitAt(record->blocks[1], y / 2, x / 2), sum > 0);
    }
  // Without this, a mask that covers everything would let the test pass with nothing compared.
  EXPECT_GT(seen, width * height / 2);
}

TEST(KEIrisEncodingTest, TheCompactCodeIsThatOfTheFullOne) {
  NormalizedEye eye = Normalize(KDrawEye(3, 1)), again = eye;
  const KRef<KERecord> full = Encode(eye), compact = Encode(again, KTemplateSize::Compact);
  KERecordBlock expected;
  K_OK(KERecordFullToCompact(&full->blocks[0], &expected));
  ASSERT_EQ(compact->blockCount, 1);
  EXPECT_EQ(BytesOf(compact->blocks[0]), BytesOf(expected));
}

TEST(KEIrisEncodingTest, CoveredPlacesAreRandomAndRepeatable) {
  NormalizedEye eye = Normalize(KDrawEye(3, 1));
  const auto share = [&](KUInt8 mark) {  // of ones
    std::ranges::fill(eye.mask, mark);
    const KRef<KERecord> record = Encode(eye);
    KInt32 ones = 0;
    for (const KUInt8 byte : record->blocks[0].own) ones += std::popcount(byte);
    // 2048 bytes hold two bits for each of the 256 x 32 places.
    return ones / (8.0 * 2048);
  };
  EXPECT_NEAR(share(kEIrisCovered), 1 / 2.0, 0.02);
  EXPECT_NEAR(share(kEIrisOutside), 2 / 3.0, 0.02);
  std::ranges::fill(eye.mask, kEIrisCovered);
  const Bytes first = Save(Encode(eye));
  EXPECT_EQ(Save(Encode(eye)), first);
  // The filling depends on the samples, even where all of them are covered: one changed sample
  // gives another record.
  eye.samples[100]++;
  EXPECT_NE(Save(Encode(eye)), first);
}

TEST(KEIrisEncodingTest, BlackGivesNoOnes) {
  NormalizedEye eye;
  const KRef<KERecord> record = Encode(eye);
  for (const KUInt8 byte : BytesOf(record->blocks[0])) EXPECT_EQ(byte, 0);
  for (const KUInt8 mark : eye.mask) EXPECT_EQ(mark, 0);
}

TEST(KEIrisEncodingTest, RefusesSizesThatNobodyCouldRead) {
  NormalizedEye eye;
  KRef<KERecord> record;
  K_OK(KERecordCreate(640, 480, 0, record.Out()));
  for (const KTemplateSize size : {KTemplateSize::Compact, KTemplateSize::Medium}) {
    K_FAILS("-10 width is invalid (width)",
            KEIrisEncode(eye.samples.data(), eye.mask.data(), {.width = 128, .templateSize = size}, record));
    K_FAILS("-10 height is invalid (height)",
            KEIrisEncode(eye.samples.data(), eye.mask.data(), {.height = 16, .templateSize = size}, record));
  }
  EXPECT_EQ(record->blockCount, 0);
}
