/*
 * Checks the conversions between the full, compact and half layouts of iris codes, and their
 * mirroring. Random codes are converted, and then each bit is compared with the place in the
 * source where it must come from, using BitAt. Since the layouts drop different rows and places,
 * the expected indices spell out what each of them keeps.
 */
#include "biometrics/model/KERecordBlock.h"

#include "tests/biometrics/model/IrisRecords.h"

namespace {

// Both filters' bits of a full code, or those of a small one, by place.
bool BitAt(const KERecordBlock& block, KInt32 row, KInt32 bit) {
  const KInt32 count = 8 * block.width;
  // Places wrap around the circle, so bits down to -count are allowed: with 512 bits in a row, -2
  // becomes 510. The highest bit of a byte comes first.
  bit = (bit + count) % count;
  return block.data[row * block.width + bit / 8] >> (7 - bit % 8) & 1;
}

}  // namespace

TEST(KERecordBlockTest, CompactPlanesKeepEverySecondRow) {
  std::mt19937 random(1);
  const KERecordBlock full = RandomBlock(64, 32, random);
  KERecordBlock compact, back, half;
  K_OK(KERecordFullToCompact(&full, &compact));
  K_OK(KERecordCompactToFull(&compact, &back));
  K_OK(KERecordCompactToHalf(&compact, &half));
  ASSERT_TRUE(KERecordBlockIsCompact(compact));
  for (KInt32 row = 0; row < 32; row++) {
    // Only the 15 even rows 0 to 28 are stored. Row 5 comes back as row 4, and rows 30 and 31 come
    // back as row 28.
    const KInt32 source = std::min(row / 2 * 2, 28);
    EXPECT_TRUE(std::equal(back.data + row * 64, back.data + row * 64 + 64, full.data + source * 64)) << row;
  }
  // Planes: the second filter at even and at odd places, and the first one likewise. They begin a quarter on.
  for (KInt32 row = 0; row < 15; row++)
    for (KInt32 place = 0; place < 256; place++)
      for (KInt32 filter = 0; filter < 2; filter++) {
        // Four planes of 15 rows with 16 bytes each follow two head bytes, 962 in all. Place 64 is
        // bit 0 of its plane, and place 0 wraps to 192 / 2 = 96.
        const KInt32 plane = (filter == 1 ? 0 : 2) + place % 2, bit = (place - 64 + 256) % 256 / 2;
        const KUInt8 byte = compact.data[2 + 240 * plane + 16 * row + bit / 8];
        ASSERT_EQ(byte >> (7 - bit % 8) & 1, BitAt(full, 2 * row, 2 * place + filter)) << row << ' ' << place;
      }
  // The half code keeps the second filter at even places only: place 3 is bit 13 of the full row,
  // which is 2 * 6 + 1.
  for (KInt32 row = 0; row < 16; row++)
    for (KInt32 place = 0; place < 128; place++)
      ASSERT_EQ(BitAt(half, row, place), BitAt(full, 2 * std::min(row, 14), 4 * place + 1));
}

TEST(KERecordBlockTest, RefusesOtherShapes) {
  std::mt19937 random(1);
  KERecordBlock compact = RandomBlock(1, 962, random), result;
  // The first head byte is fixed so that only the second one varies. The loop leaves 255 in it,
  // which the mirror at the end must refuse too.
  compact.own[0] = 1;
  for (const KUInt8 place : {0, 5, 7, 255}) {  // where the planes would begin
    compact.own[1] = place;
    K_FAILS("-10 pSrcFeatures is invalid (pSrcFeatures)", KERecordCompactToFull(&compact, &result));
    K_FAILS("-10 pSrcFeatures is invalid (pSrcFeatures)", KERecordCompactToHalf(&compact, &result));
  }
  K_FAILS("-10 pSrcFeatures is invalid (pSrcFeatures)", KERecordFullToCompact(&compact, &result));
  K_FAILS("-11 pDstFeatures is NULL (pDstFeatures)", KERecordFullToCompact(&compact, nullptr));
  K_FAILS("-10 Invalid argument", KEIrisCompactCodeMirror(&compact));
}

TEST(KERecordBlockTest, MirrorsEachFilterInItsOwnWay) {
  std::mt19937 random(1);
  KERecordBlock full = RandomBlock(64, 32, random), half = RandomBlock(16, 16, random), mirrored, compact,
                ofMirrored;
  K_OK(mirrored.CopyFrom(full.data, 64, 32));
  K_OK(KEIrisFullCodeMirror(&mirrored));
  for (KInt32 row = 0; row < 32; row++)
    for (KInt32 place = 0; place < 256; place++) {  // the first filter is odd, the second even
      // Mirroring sends place p to 129 - p around the circle and inverts the odd filter. As 129 is
      // odd, even and odd places swap, and with them the planes of the compact code.
      ASSERT_NE(BitAt(mirrored, row, 2 * place), BitAt(full, row, 2 * (129 - place)));
      ASSERT_EQ(BitAt(mirrored, row, 2 * place + 1), BitAt(full, row, 2 * (129 - place) + 1));
    }
  K_OK(KERecordFullToCompact(&full, &compact));
  K_OK(KERecordFullToCompact(&mirrored, &ofMirrored));
  K_OK(KEIrisCompactCodeMirror(&compact));
  EXPECT_EQ(BytesOf(compact), BytesOf(ofMirrored));

  K_OK(mirrored.CopyFrom(half.data, 16, 16));
  K_OK(KEIrisHalfCodeMirror(&mirrored));
  // The half code has even full places only, where 129 - p cannot land, so its own centre is used:
  // place p goes to 64 - p.
  for (KInt32 row = 0; row < 16; row++)
    for (KInt32 place = 0; place < 128; place++)
      ASSERT_EQ(BitAt(mirrored, row, place), BitAt(half, row, 64 - place));
}
