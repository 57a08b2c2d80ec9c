/*
 * Checks that a single description of a record can read it, write it and measure it. SheetBytes
 * names the fields in order, and the reader or writer passed in decides which way the data moves.
 * Saved runs it twice, first to learn the size and then to fill the bytes, while Read and Measure
 * run it once.
 */
#include "standards/iso/common/BdifBytes.h"

#include "tests/KTest.h"

namespace {

struct Point {
  KUInt16 x = 0, y = 0;
  KUInt8 kind = 0;

  bool operator==(const Point&) const = default;
};
struct Sheet {
  BdifStandard standard = BdifStandard::Iso;
  KUInt32 number = 0;
  KUInt8 quality = 0;
  KListOf<Point> points;
  KRef<KBuffer> data;
};

// The sheet is const when writing and mutable when reading, hence the auto parameters. The leading
// 16-bit length counts itself and must match what the fields use.
KResult SheetBytes(auto& io, auto& sheet) {
  return io.Part(KUInt16(), 0, u"the length is wrong", [&](auto& part) {
    K_TRY(part(sheet.standard, BdifIn<3>(sheet.number), BdifSwap<8, 128>(sheet.quality)));
    // A strict read fails here, while a lenient one stores 200 and goes on.
    K_TRY(part.Mend(sheet.quality <= 200, sheet.quality, 200, u"the quality is wrong"));
    K_TRY(part.Items(KUInt8(), sheet.points,
                     [&](auto& p) { return part(BdifBits<2, 14>(p.kind, p.x), BdifBits<2, 14>(0, p.y)); }));
    // When writing, this is the size to store. When reading, the next line replaces it before the
    // data is taken.
    KUInt8 size = KUInt8(KBufferBytes(sheet.data).size());
    K_TRY(part(size));
    return part.Data(size, sheet.data);
  });
}

std::vector<KUInt8> Saved(const Sheet& sheet) {
  // Without memory the writer only counts.
  BdifWriter measure;
  EXPECT_PRED_FORMAT1(KTestSucceeded, SheetBytes(measure, sheet));
  std::vector<KUInt8> bytes(measure.size);
  BdifWriter io{bytes.data()};
  EXPECT_PRED_FORMAT1(KTestSucceeded, SheetBytes(io, sheet));
  EXPECT_EQ(io.size, bytes.size());
  return bytes;
}

KResult Read(std::span<const KUInt8> bytes, KUInt32 flags, Sheet& sheet) {
  BdifReader io(bytes.data(), bytes.size(), flags);
  return SheetBytes(io, sheet);
}

KResult Measure(const Sheet& sheet) {
  BdifWriter io;
  return SheetBytes(io, sheet);
}

}  // namespace

TEST(BdifBytesTest, OneDescriptionReadsWritesAndMeasures) {
  Sheet sheet{BdifStandard::Ansi, 0x123456, 8};
  K_OK(sheet.points.Add({0x3FFF, 1, 2}));
  K_OK(sheet.points.Add({5, 0x102, 3}));
  K_OK(KBufferCreate(2, sheet.data.Out()));
  std::ranges::copy(std::array<KUInt8, 2>{7, 9}, KBufferBytes(sheet.data).begin());
  const std::vector<KUInt8> bytes = Saved(sheet);
  // 19 is the whole length, and quality 8 is stored as 128. Kind 2 with x 0x3FFF packs into 0xBF
  // 0xFF, the kind in the top two bits.
  EXPECT_EQ(bytes, (std::vector<KUInt8>{0, 19, 1, 0x12, 0x34, 0x56, 128, 2, 0xBF, 0xFF, 0, 1, 0xC0, 5, 1, 2,
                                        2, 7, 9}));
  Sheet read;
  K_OK(Read(bytes, 0, read));
  EXPECT_EQ(read.number, sheet.number);
  EXPECT_EQ(read.quality, 8);
  EXPECT_TRUE(std::ranges::equal(read.points, sheet.points));
  EXPECT_EQ(Saved(read), bytes);
  for (KSizeType size = 0; size < bytes.size(); size++) {
    Sheet cut;
    K_FAILS("-15 Unexpected end of stream", Read({bytes.data(), size}, 0, cut));
  }
}

TEST(BdifBytesTest, MendsOnlyWhenLenient) {
  const KUInt8 bytes[] = {0, 9, 0, 0, 0, 1, 250, 0, 0};
  Sheet sheet;
  K_FAILS("-29 the quality is wrong", Read(bytes, 0, sheet));
  K_OK(Read(bytes, BDIF_LENIENT_READ, sheet));
  EXPECT_EQ(sheet.quality, 200);
  // The fields use 9 bytes, so 10 leaves one over and 8 cuts off the last. Lenient reading mends
  // neither.
  const KUInt8 longer[] = {0, 10, 0, 0, 0, 1, 1, 0, 0, 0};
  K_FAILS("-29 the length is wrong", Read(longer, BDIF_LENIENT_READ, sheet));
  const KUInt8 shorter[] = {0, 8, 0, 0, 0, 1, 1, 0, 0};  // what it leaves out is there
  K_FAILS("-29 the length is wrong", Read(shorter, BDIF_LENIENT_READ, sheet));
}

TEST(BdifBytesTest, RefusesWhatDoesNotFit) {
  Sheet sheet;
  // Each value is one past its field: 24 bits for the number, 14 for x, 2 for the kind and one
  // byte for the count.
  sheet.number = 0x1000000;
  K_FAILS("-8 Overflow occurred", Measure(sheet));
  sheet.number = 0;
  K_OK(sheet.points.Add({0x4000, 0, 0}));
  K_FAILS("-8 Overflow occurred", Measure(sheet));
  sheet.points[0] = {0, 0, 4};
  K_FAILS("-8 Overflow occurred", Measure(sheet));
  K_OK(sheet.points.SetCount(256));
  // Clears the bad kind, so the count of 256 is the only fault left.
  sheet.points[0] = {};
  K_FAILS("-8 Overflow occurred", Measure(sheet));
  K_OK(sheet.points.SetCount(255));
  K_OK(Measure(sheet));
}
