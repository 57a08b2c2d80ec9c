/*
 * Checks the byte format of iris records: saving, loading, sharing the caller's buffer, mirroring,
 * reading the header alone and refusing damaged input. The tests mostly save a record, load the
 * bytes and save again, since equal bytes show that nothing was lost. A record loaded with
 * KER_SHARES_BUFFER points into the caller's bytes, so these must outlive its use. Damage is made
 * by changing single bytes at known offsets, or by ForEachDamage.
 */
#include "biometrics/model/KERecord.h"

#include "tests/biometrics/model/IrisRecords.h"

namespace {

KRef<KERecord> Load(const Bytes& bytes, KUInt32 flags = 0) {
  return LoadWith(KERecordCreateFromMemory, bytes, flags);
}

// Returns the result unchecked, for input that may be refused; a record that does load is released
// again on return.
KResult TryToLoad(const Bytes& bytes) {
  KRef<KERecord> loaded;
  return KERecordCreateFromMemory(bytes.data(), bytes.size(), 0, nullptr, loaded.Out());
}

// A header of 16 bytes comes first, with numbers stored low byte first: 0x80, 2 is the width 640
// and 0xE0, 1 the height 480. The extension takes the other 12 bytes, 10 of its own header and 2
// of data, so the total is 28.
const Bytes withoutCode = {  // with an extension of two bytes
    'K', 'E', 'R', 0x11, 28, 0, 16, 0x80, 2,  0xE0, 1, 1, 70, 5,
    2,   1,   'C', 'N',  7,  0, 12, 0,    10, 3,    2, 0, 11, 12};

}  // namespace

TEST(KERecordTest, HasTheseBytes) {
  KRef<KERecord> record;
  K_OK(KERecordCreate(640, 480, 0, record.Out()));
  K_OK(KERecordSetPosition(record, KEPosition::Right));
  K_OK(KERecordSetQuality(record, 70));
  K_OK(KERecordSetCbeffProductType(record, 0x205));
  K_OK(record->AddExtension(7, 3, std::array<KUInt8, 2>{11, 12}));
  EXPECT_EQ(Save(record), withoutCode);
  EXPECT_EQ(Save(Load(withoutCode)), withoutCode);
  K_FAILS("-16 value is an invalid enum value (value)", KERecordSetPosition(record, KEPosition::Both));
  K_FAILS("-12 value is out of range (value)", KERecordSetQuality(record, 101));
}

TEST(KERecordTest, ComesBackInBothLayouts) {
  for (const bool isCompact : {false, true}) {
    const KRef<KERecord> record = NewIrisRecord(isCompact);
    const Bytes supplement(kerMatchingSupplementSize, 5);
    K_OK(record->AddExtension(kerMatchingSupplement, 1, supplement));
    Bytes bytes = Save(record);
    const Bytes expected = bytes;
    const KRef<KERecord> loaded = Load(bytes), sharing = Load(bytes, KER_SHARES_BUFFER);
    // The code begins after the 16 bytes of the record's header and 4 for the width and height of
    // the block.
    EXPECT_EQ(sharing->blocks[0].data, &bytes[20]);
    KRef<KERecord> clone;
    // The clone of a sharing record must own its bytes. It is made before the buffer is cleared,
    // and like the loaded copy it must still save the old content afterwards.
    K_OK(KERecordClone(sharing, clone.Out()));
    std::ranges::fill(bytes, KUInt8(0));  // which only the sharing record needs
    for (const KRef<KERecord>& copy : {loaded, clone}) {
      EXPECT_EQ(Save(copy), expected);
      EXPECT_TRUE(copy->hasMatchingSupplement);
      EXPECT_TRUE(std::ranges::equal(copy->matchingSupplement, supplement));
    }
  }
}

TEST(KERecordTest, OneObjectReadsManyRecords) {
  KRef<KERecord> record;
  K_OK(KERecordCreate(1, 1, KER_RELOADABLE | KER_SHARES_BUFFER, record.Out()));
  const Bytes full = Save(NewIrisRecord(false)), compact = Save(NewIrisRecord(true));
  // The record without code comes between full ones, so blocks or extensions left over from an
  // earlier read would show up in the saved bytes.
  for (const Bytes& bytes : {full, compact, withoutCode, full})
    for (const KUInt32 flags : {0u, KER_SHARES_BUFFER}) {  // whatever it was created with
      K_OK(KERecordReadFromMemory(record, bytes.data(), bytes.size(), flags, nullptr));
      EXPECT_EQ(Save(record), bytes);
    }
  // A record that was not created with KER_RELOADABLE cannot be read into again.
  K_FAILS("-7 Attempted to execute operation that is not valid for the object",
          KERecordReadFromMemory(Load(full), &full[0], full.size(), 0, nullptr));
}

TEST(KERecordTest, MirroringLeavesTheCallersBytes) {
  for (const bool isCompact : {false, true}) {
    const Bytes bytes = Save(NewIrisRecord(isCompact)), kept = bytes;
    // Mirroring changes the codes, so it must work on a copy even when sharing is asked for.
    const KRef<KERecord> mirrored = Load(bytes, KER_SHARES_BUFFER | KER_MIRRORED);
    EXPECT_EQ(bytes, kept);
    EXPECT_NE(Save(mirrored), bytes);
    // Mirroring twice restores each bit, as 129 - (129 - p) = p and a second inversion undoes the
    // first.
    EXPECT_EQ(Save(Load(Save(mirrored), KER_MIRRORED)), bytes);
  }
}

TEST(KERecordTest, FirstBytesTellWhatItIs) {
  Bytes bytes = Save(NewIrisRecord(true));
  KUInt16 width, height;
  KUInt8 quality;
  KSizeType size;
  KEPosition position;
  K_OK(KERecordGetWidthFromMemory(bytes.data(), 16, &width));
  K_OK(KERecordGetHeightFromMemory(bytes.data(), 16, &height));
  K_OK(KERecordGetPositionFromMemory(bytes.data(), 16, &position));
  K_OK(KERecordGetSizeFromMemory(bytes.data(), 16, &size));
  EXPECT_EQ(std::tuple(width, height, position, size), std::tuple(640, 480, KEPosition::Left, bytes.size()));
  // The same quality byte is read by version: 255 counts as 100 in version 0x10 and stays 255 in
  // 0x11. The header reader and the full load must agree on it.
  bytes[12] = 255;
  for (const auto& [version, expected] : {std::pair(0x10, 100), {0x11, 255}}) {
    bytes[3] = KUInt8(version);
    K_OK(KERecordGetQualityFromMemory(bytes.data(), 16, &quality));
    EXPECT_EQ(quality, expected);
    EXPECT_EQ(Load(bytes)->quality, expected);
  }
  // The readers need the whole header of 16 bytes, even for a field that ends before it does.
  K_FAILS("-15 Unexpected end of stream", KERecordGetQualityFromMemory(bytes.data(), 15, &quality));
  bytes[3] = 0x21;
  K_FAILS("-29 File or stream format is invalid", KERecordGetQualityFromMemory(bytes.data(), 16, &quality));
}

TEST(KERecordTest, WhatFollowsTheBlocksIsSkipped) {
  Bytes longer = withoutCode;
  longer.insert(longer.end(), {1, 2, 3});
  // The stored size has to grow with the three bytes, which places them inside the record. They
  // count in the size reported, 31, but are not saved again.
  longer[4] = KUInt8(longer.size());
  KRef<KERecord> loaded;
  KSizeType size;
  K_OK(KERecordCreateFromMemory(longer.data(), longer.size(), 0, &size, loaded.Out()));
  EXPECT_EQ(size, longer.size());
  EXPECT_EQ(Save(loaded), withoutCode);
}

TEST(KERecordTest, LoadingTellsWhatIsWrong) {
  const Bytes full = Save(NewIrisRecord(false));
  // Each case overwrites one byte of a sound record. The full one has 16 + 4 + 2048 + 4 + 256 =
  // 2328 bytes, 0x0918, so adding or taking 1 at offset 4 changes the stored size without a carry.
  // Offset 15 holds the number of blocks, and a third one would begin past the end.
  const struct {
    Bytes bytes;
    KSizeType at;
    int value;
    const char* error;
  } cases[] = {
      {{'K', 'E'}, 0, 'K', "-15 Unexpected end of stream"},
      {full, 2, 'T', "-29 Invalid KERecord signature"},
      {full, 3, 0x21, "-29 Incompatible KERecord major version"},
      {full, 4, full[4] + 1, "-15 Unexpected end of stream"},
      {full, 4, full[4] - 1, "-15 Unexpected end of stream"},
      {full, 6, 15, "-29 KERecord stored header size is less than minimal possible value"},
      {full, 11, 3, "-29 Invalid eye position stored in KERecord"},
      {full, 15, 1, "-29 File or stream format is invalid"},
      {full, 15, 3, "-15 Unexpected end of stream"},
      {full, 2070, 8, "-29 File or stream format is invalid"},  // rows of the second block
      {Save(NewIrisRecord(true)), 21, 7, "-29 File or stream format is invalid"},
      {withoutCode, 20, 9, "-29 File or stream format is invalid"},
      {withoutCode, 22, 11, "-29 File or stream format is invalid"},
      {withoutCode, 24, 3, "-29 File or stream format is invalid"},
  };
  for (const auto& [bytes, at, value, error] : cases) {
    Bytes damaged = bytes;
    damaged[at] = KUInt8(value);
    K_FAILS(error, TryToLoad(damaged)) << at;
  }
}

TEST(KERecordTest, SupplementsOfAnotherSizeAreOnlyKept) {
  // A supplement is taken up only at its proper size. With these sizes it remains an ordinary
  // extension, so no data is lost.
  for (const KSizeType size : {127, 129, 3000}) {
    const KRef<KERecord> record = NewIrisRecord(true);
    K_OK(record->AddExtension(kerMatchingSupplement, 1, Bytes(size)));
    const KRef<KERecord> loaded = Load(Save(record));
    EXPECT_FALSE(loaded->hasMatchingSupplement);
    EXPECT_EQ(loaded->extensions[0].data->size, size);
  }
  const KRef<KERecord> record = NewIrisRecord(true);
  // The extension's own length still fits into 16 bits, but the whole record does not: 16 + 4 +
  // 962 + 10 + 65000 = 65992 is more than the 65535 its size field can hold.
  K_OK(record->AddExtension(1, 1, Bytes(65000)));
  KSizeType size;
  K_FAILS("-8 Overflow occurred", KObjectGetSize(record, 0, &size));
}

TEST(KERecordTest, DamagedRecordsAreRefusedOrUsable) {
  const KRef<KERecord> record = NewIrisRecord(true);
  K_OK(record->AddExtension(kerMatchingSupplement, 1, Bytes(kerMatchingSupplementSize)));
  KInt32 usable = 0, refused = 0;
  for (const Bytes& bytes : {Save(record), withoutCode})
    ForEachDamage(bytes, [&](const Bytes& damaged) {
      if (TryToLoad(damaged) < 0) {
        refused++;
        return;
      }
      KRef<KERecord> loaded;
      K_OK(KERecordCreateFromMemory(damaged.data(), damaged.size(), 0, nullptr, loaded.Out()));
      // An accepted record need not save to the damaged bytes, but what it saves must load and
      // save the same again.
      EXPECT_EQ(Save(Load(Save(loaded))), Save(loaded));
      usable++;
    });
  // Without these counts the test would also pass if all damage were refused, or none.
  EXPECT_GT(usable, 1000);
  EXPECT_GT(refused, 1000);
}
