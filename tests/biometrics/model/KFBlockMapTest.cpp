/*
 * Packs grids of block orientations into bytes and unpacks them again: first against bytes written
 * by hand, then with random grids, and last with streams that stop early or run past the grid.
 * Pack and Unpack check the status and sizes of each call, so the tests need only compare
 * contents.
 */
#include "biometrics/model/KFBlockMap.h"

#include <random>
#include <vector>

#include "tests/KTest.h"

namespace {

using Bytes = std::vector<KUInt8>;

Bytes Pack(int width, int height, const Bytes& grid) {
  Bytes packed(grid.size() + 2);
  KUInt16 size = 0;
  EXPECT_EQ(KFRecordPackBlockMap(width, height, grid.data(), packed.data(), &size), 0);
  EXPECT_LE(size, packed.size());
  packed.resize(size);
  return packed;
}

Bytes Unpack(const Bytes& packed) {
  const int width = packed[0] + 1, height = packed[1] + 1;
  Bytes grid(KSizeType(width * height));
  const Bytes commands(packed.begin() + 2, packed.end());  // of its own, so that the sanitizer sees its end
  KSizeType consumed = 0, measured = 0;
  EXPECT_EQ(KFRecordUnpackBlockMap(commands.data(), commands.size(), width, height, grid.data(), &consumed),
            0);
  // Without a grid the call only measures, and must arrive at the same length.
  EXPECT_EQ(KFRecordUnpackBlockMap(commands.data(), commands.size(), width, height, nullptr, &measured), 0);
  EXPECT_EQ(consumed, commands.size());
  EXPECT_EQ(measured, commands.size());
  return grid;
}

}  // namespace

TEST(KFBlockMapTest, PacksEachCase) {
  constexpr KUInt8 _ = 255;
  struct Case {
    int width, height;
    Bytes grid, packed;
  };
  // Cells of 255 have no orientation. In the sparse grid 0xDF and 0xDD cover 32 + 30 of them up to
  // the end of the first row, 0xFF and 0xE6 cover 32 + 7 whole rows, and 0xE0 covers all that
  // remains.
  Bytes empty(64 * 50, _), sparse = empty;
  sparse[0] = sparse[63] = sparse[64 * 40] = 5;
  // Repeats: 9, 0x9F, 0x86 is 1 + 32 + 7 = 40 cells. Differences: the two bytes after 0xA1 hold
  // four of them, each stored plus 8, so 0xA5 and 0xC9 are +2, -3, +4 and +1. Modulo 120 they lead
  // from 119 to 1, 118, 2 and 3.
  const Case cases[] = {
      {64, 50, empty, {63, 49, 0xE0}},
      {40, 1, Bytes(40, 9), {39, 0, 9, 0x9F, 0x86}},
      {5, 1, {119, 1, 118, 2, 3}, {4, 0, 119, 0xA1, 0xA5, 0xC9}},
      {4, 1, {3, 200, _, 3}, {3, 0, 3, 127, 126, 3}},
      {3, 3, {1, _, _, _, _, _, 2, 2, 2}, {2, 2, 1, 0xE1, 2, 0x81}},
      {3, 2, {1, _, _, _, _, 2}, {2, 1, 1, 0xC0, 0xC1, 2}},
      {64, 50, sparse, {63, 49, 5, 0xDF, 0xDD, 5, 0xFF, 0xE6, 5, 0xE0}},
  };
  for (const Case& c : cases) {
    EXPECT_EQ(Pack(c.width, c.height, c.grid), c.packed) << &c - cases;
    Bytes expected = c.grid;
    for (KUInt8& cell : expected)
      if (cell >= 120 && cell < 255) cell = 127;
    EXPECT_EQ(Unpack(c.packed), expected) << &c - cases;
  }
}

TEST(KFBlockMapTest, GridsComeBack) {
  std::mt19937 random(7);
  for (int round = 0; round < 500; round++) {
    const int width = 1 + int(random() % 128), height = 1 + int(random() % 128);
    Bytes grid(KSizeType(width * height));
    int value = 0;  // orientations change slowly, and some areas have none
    for (KUInt8& cell : grid) {
      if (random() % 8 == 0) value = random() % 3 ? int(random() % 120) : 255;
      // Orientations wrap at 120, so 119 and a step of 2 give 1. A value of 255 is left alone and
      // the empty area goes on.
      if (value < 120) value = (value + 120 + int(random() % 5) - 2) % 120;
      cell = KUInt8(value);
    }
    ASSERT_EQ(Unpack(Pack(width, height, grid)), grid);
  }
  Bytes restless(65536), packed(65538);  // each cell takes a byte, and the size two bytes
  // Jumps of 60 are neither repeats nor small differences, and 65538 bytes are more than a KUInt16
  // can count.
  for (KSizeType i = 0; i < restless.size(); i += 2) restless[i] = 60;
  KUInt16 size;
  K_FAILS("-8 Overflow occurred", KFRecordPackBlockMap(256, 256, restless.data(), packed.data(), &size));
}

TEST(KFBlockMapTest, RunsStopAtTheEnd) {
  const KUInt8 repeats[] = {7, 0x9F}, deltas[] = {7, 0xA1, 0x99, 0x99}, undefined[] = {0x81, 5, 5};
  KUInt8 grid[4];
  KSizeType consumed;
  K_OK(KFRecordUnpackBlockMap(repeats, 2, 2, 2, grid, &consumed));
  EXPECT_EQ((Bytes{grid, grid + 4}), (Bytes{7, 7, 255, 255}));  // a row begins without a previous value
  K_OK(KFRecordUnpackBlockMap(deltas, 4, 3, 1, grid, &consumed));
  // The last byte lies beyond the third cell but belongs to the run, so it is consumed, and
  // leaving it out is an error below.
  EXPECT_EQ(consumed, 4u);
  K_OK(KFRecordUnpackBlockMap(undefined, 3, 4, 1, grid, &consumed));
  EXPECT_EQ((Bytes{grid, grid + 4}), (Bytes{255, 255, 5, 5}));
  K_FAILS("-15 Unexpected end of stream", KFRecordUnpackBlockMap(deltas, 3, 3, 1, grid, &consumed));
  K_FAILS("-15 Unexpected end of stream", KFRecordUnpackBlockMap(nullptr, 0, 3, 1, grid, &consumed));
}
