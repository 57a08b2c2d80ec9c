/*
 * Checks the stored form of templates in both directions: parsing and packing raw bytes, and
 * loading and saving template objects. Expected bytes are built by joining stored records behind a
 * ten-byte header, so parser, packer and objects are held against the same data. A table of
 * single-byte damages ties each kind of broken header or record to its error. The remaining tests
 * cover the record limit, the point at which finger and palm records are told apart, and access to
 * the records as a named collection.
 */
#include "biometrics/model/KFTemplate.h"

#include "core/object/KObjectPart.h"
#include "tests/biometrics/model/StoredTemplates.h"

namespace {

const Bytes fingers = Join("KFT", {storedFinger, storedEmptyFinger});
const Bytes palms = Join("KPT", {storedPalm});

// Receives the results of one parse. The record pointers can point into the parsed bytes, so those
// must outlive it; Record copies a record out for comparison.
struct Parsed {
  KBoolean isPalm;
  KUInt16 version;
  KSizeType size, headerSize;
  KInt32 count;
  const void* records[kftMaxRecordCount];
  KSizeType sizes[kftMaxRecordCount];

  KResult From(const Bytes& bytes) {
    return KFTemplateParseBuffer(bytes.data(), bytes.size(), &isPalm, &version, &size, &headerSize, &count,
                                 records, sizes);
  }
  Bytes Record(int i) const {
    const KUInt8* const record = static_cast<const KUInt8*>(records[i]);
    return {record, record + sizes[i]};
  }
};

KRef<KFTemplate> NewTemplate(bool isPalm) {
  KRef<KFTemplate> created;
  // An ASSERT cannot be used in a function that returns a value, so a failure is reported here and
  // the caller goes on.
  EXPECT_TRUE(KTestSucceeded("KFTemplateCreateEx", KFTemplateCreateEx(isPalm, 0, created.Out())));
  return created;
}

KRef<KFTemplate> Load(const Bytes& bytes, KUInt32 flags = 0) {
  return LoadWith(KFTemplateCreateFromMemory, bytes, flags);
}

}  // namespace

TEST(KFTemplateTest, StoredTemplatesTellTheirRecords) {
  Parsed parsed;
  // With 12 the records start two bytes later, so the parser has to go by the stored header size
  // and not by a fixed ten.
  for (const KUInt8 headerSize : {10, 12}) {
    const Bytes bytes = Join("KFT", {storedFinger, storedEmptyFinger}, headerSize);
    K_OK(parsed.From(bytes));
    EXPECT_FALSE(parsed.isPalm);
    // The version byte 0x10 holds major and minor in its two halves and is reported as 0x100.
    EXPECT_EQ(parsed.version, 0x100);
    EXPECT_EQ(parsed.size, bytes.size());
    EXPECT_EQ(parsed.headerSize, headerSize);
    // Stops the test before records are read that the parser did not fill in.
    ASSERT_EQ(parsed.count, 2);
    EXPECT_EQ(parsed.Record(0), storedFinger);
    EXPECT_EQ(parsed.Record(1), storedEmptyFinger);
  }
  K_OK(parsed.From(palms));
  EXPECT_TRUE(parsed.isPalm);
  ASSERT_EQ(parsed.count, 1);
  EXPECT_EQ(parsed.Record(0), storedPalm);
}

TEST(KFTemplateTest, ARecordStandsForATemplate) {
  for (const bool isPalm : {false, true}) {
    Bytes bytes = isPalm ? storedPalm : storedFinger;
    const KSizeType size = bytes.size();
    bytes.push_back(0);  // what follows is the record's too
    Parsed parsed;
    K_OK(parsed.From(bytes));
    EXPECT_EQ(parsed.isPalm, isPalm);
    EXPECT_EQ(parsed.version, 0);
    // The size is the one the record states, without the added byte, while sizes[0] below covers
    // the whole buffer. Version and header size are 0 because a bare record has no template
    // header.
    EXPECT_EQ(parsed.size, size);
    EXPECT_EQ(parsed.headerSize, 0u);
    ASSERT_EQ(parsed.count, 1);
    EXPECT_EQ(parsed.records[0], bytes.data());
    EXPECT_EQ(parsed.sizes[0], bytes.size());
    KBoolean value;
    K_OK(KFTemplateIsPalmFromMemory(bytes.data(), bytes.size(), &value));
    EXPECT_EQ(value, isPalm);
  }
}

TEST(KFTemplateTest, ParsingTellsWhatIsWrong) {
  // A case writes one value at one offset. Where that value is the 'K' already at offset 0,
  // nothing changes and the bytes are simply too short. Offset 4 starts the total size, 8 is the
  // header size, 9 the record count, and 10 the first record, whose own size starts at 14. So
  // count 3 asks for a record that has no bytes, and count 1 leaves the second record over.
  const DamagedTemplate cases[] = {
      {{'K', 'F'}, 0, 'K', "-15 Unexpected end of stream"},
      {{'K', 'F', 'T', 16}, 0, 'K', "-15 Unexpected end of stream"},
      {fingers, 1, 'L', "-29 Invalid KFTemplate format identifier"},
      {fingers, 3, 0x20, "-29 Invalid KFTemplate version"},
      {fingers, 8, 9, "-29 KFTemplate stored header size is less than minimal possible value"},
      {fingers, 4, 9, "-29 KFTemplate stored size is less than expected"},
      {fingers, 4, 99, "-15 Unexpected end of stream"},
      {fingers, 9, 3, "-29 Invalid stored KFTemplate size: no space for KFRecord header"},
      {fingers, 12, 'T', "-29 KFTemplate record is not a KFRecord"},
      {fingers, 1, 'P', "-29 Palm KFTemplate contains finger KFRecord or vice versa"},
      {palms, 1, 'F', "-29 Palm KFTemplate contains finger KFRecord or vice versa"},
      {fingers, 14, 89, "-29 Invalid stored KFTemplate size: no space for KFRecord"},
      {fingers, 9, 1, "-29 KFTemplate size is greater than expected"},
  };
  for (const DamagedTemplate& c : cases) {
    Parsed parsed;
    K_FAILS(c.error, parsed.From(c.Damaged()));
  }
  // The header promises one record but ends there. Asking for the size still succeeds, so it does
  // not depend on the records being present.
  const Bytes withoutRecord = {'K', 'F', 'T', 16, 10, 0, 0, 0, 10, 1};
  KSizeType size;
  K_OK(KFTemplateGetSizeFromMemory(withoutRecord.data(), withoutRecord.size(), &size));
  EXPECT_EQ(size, 10u);
}

TEST(KFTemplateTest, PacksStoredRecords) {
  const void* records[] = {storedFinger.data(), storedEmptyFinger.data()};
  KSizeType sizes[] = {storedFinger.size(), storedEmptyFinger.size()}, size;
  Bytes bytes(fingers.size());
  K_OK(KFTemplatePack(false, 2, records, sizes, bytes.data(), bytes.size(), &size));
  EXPECT_EQ(size, bytes.size());
  EXPECT_EQ(bytes, fingers);

  // With the header wiped and the records already in their places behind it, packing into the same
  // buffer must restore the header and leave the records intact.
  std::fill_n(bytes.begin(), 10, KUInt8(0));
  const void* inPlace[] = {&bytes[10], &bytes[10 + storedFinger.size()]};
  K_OK(KFTemplatePack(false, 2, inPlace, sizes, bytes.data(), bytes.size(), &size));
  EXPECT_EQ(bytes, fingers);

  const auto pack = [&](bool isPalm = false) {
    return KFTemplatePack(isPalm, 2, records, sizes, bytes.data(), bytes.size(), &size);
  };
  K_FAILS(
      "-10 One of arPRecords elements specifies finger KFRecord in palm KFTemplate or vice versa "
      "(arpRecords)",
      pack(true));
  // Each failure is set up from the state that the previous one left, so the order of these steps
  // matters.
  sizes[1]--;
  K_FAILS(
      "-10 One of arRecordSizes elements value is not equal to corresponding KFRecord stored size "
      "(arRecordSizes)",
      pack());
  // One byte too many also disagrees with the stored size, but the buffer is checked first and
  // gives the error.
  sizes[1] = 43;
  K_FAILS("-10 bufferSize is insufficient (bufferSize)", pack());
  sizes[1] = 18;
  K_FAILS("-10 One of arRecordSizes elements is less than minimal possible value (arRecordSizes)", pack());
  // The largest size value makes the total overflow, which must be noticed instead of wrapping
  // round to a small sum.
  sizes[1] = KSizeType(-1);
  K_FAILS("-8 KFTemplate size is greater than K_UINT_MAX", pack());
  sizes[1] = 42;
  records[1] = palms.data();
  K_FAILS("-10 One of arpRecords elements does not specify a KFRecord (arpRecords)", pack());
  records[1] = nullptr;
  K_FAILS("-10 One of arpRecords elements is NULL (arpRecords)", pack());
  // The array has two entries, so a count of 256 must be refused before the sizes are read.
  K_FAILS("-12 recordCount is greater than KFT_MAX_RECORD_COUNT (recordCount)",
          KFTemplateCalculateSize(false, 256, sizes, &size));
}

TEST(KFTemplateTest, LoadsAndSavesRecords) {
  EXPECT_EQ(Save(NewTemplate(false)), (Bytes{'K', 'F', 'T', 16, 10, 0, 0, 0, 10, 0}));
  for (const Bytes& bytes : {fingers, palms}) {
    const KRef<KFTemplate> loaded = Load(bytes);
    EXPECT_EQ(Save(loaded), bytes);
    KRef<KObject> clone;
    K_OK(KObjectClone(loaded, clone.Out()));
    // Clearing the original before saving the clone shows that the clone has a record list of its
    // own.
    K_OK(KFTemplateClearRecords(loaded));
    EXPECT_EQ(Save(clone), bytes);
  }
  KRef<KFRecord> record;
  K_OK(KFTemplateGetRecordEx(Load(fingers), 1, record.Out()));
  EXPECT_EQ(record->position, KFPosition::LeftIndex);
  // A bare palm record loads as a palm template and gains a header when saved.
  EXPECT_EQ(Save(Load(storedPalm)), palms);
}

TEST(KFTemplateTest, TheFirstRecordMayDo) {
  const Bytes expected = Join("KFT", {storedFinger});
  EXPECT_EQ(Save(Load(fingers), KT_FIRST_RECORD_ONLY), expected);
  EXPECT_EQ(Save(Load(fingers, KT_FIRST_RECORD_ONLY)), expected);
  EXPECT_EQ(Save(NewTemplate(true), KT_FIRST_RECORD_ONLY), Join("KPT", {}));
}

TEST(KFTemplateTest, RecordsAreHeldAgainstTheTemplateWhenItIsSaved) {
  const KRef<KFTemplate> palmsOnly = NewTemplate(true);
  // Adding a finger record to a palm template succeeds; the mismatch comes out when saving, and
  // replacing the record cures it.
  K_OK(KFTemplateAddRecordEx(palmsOnly, NewRecord()));
  KRef<KBuffer> saved;
  K_FAILS(
      "-10 One of arPRecords elements specifies finger KFRecord in palm KFTemplate or vice versa "
      "(arpRecords)",
      KObjectSaveToMemoryN(palmsOnly, 0, saved.Out()));
  K_OK(KFTemplateSetRecord(palmsOnly, 0, NewRecord(true)));
  K_FAILS("-10 flags specify V1 for KFRecord (flags)",
          KObjectSaveToMemoryN(palmsOnly, KFR_SAVE_V1, saved.Out()));
  Bytes bytes = Save(palmsOnly);
  KSizeType size;
  K_FAILS("-10 bufferSize is insufficient (bufferSize)",
          KObjectSaveToMemoryDst(palmsOnly, bytes.data(), bytes.size() - 1, 0, &size));
}

TEST(KFTemplateTest, HoldsSoManyRecords) {
  const KRef<KFTemplate> full = NewTemplate(false);
  const KRef<KFRecord> record = NewRecord();
  KInt32 index;
  // The same record may be added repeatedly, so one object is enough to reach the limit of 255.
  for (KInt32 i = 0; i < kftMaxRecordCount; i++) K_OK(KFTemplateAddRecordEx(full, record, &index));
  EXPECT_EQ(index, 254);
  K_FAILS("-7 KFTemplate already contains KFT_MAX_RECORD_COUNT records",
          KFTemplateInsertRecord(full, 0, record));
  K_FAILS("-11 hValue is NULL (hValue)", KFTemplateSetRecord(full, 0, nullptr));
  // Replacing works in a full template because the count stays the same; inserting needs a removal
  // first.
  K_OK(KFTemplateSetRecord(full, 0, record));
  EXPECT_EQ(Load(Save(full))->records.count, kftMaxRecordCount);
  K_OK(KFTemplateRemoveRecordAt(full, 0));
  K_OK(KFTemplateInsertRecord(full, 0, record));
}

TEST(KFTemplateTest, ItsRecordsAreReachedByName) {
  const KRef<KFTemplate> fingers = NewTemplate(false);
  const KRef<KFRecord> first = NewRecord(), second = NewRecord();
  KRef<KObjectPart> part;
  KRef<KValue> firstValue, secondValue;
  K_OK(KObjectGetPart(fingers, u"Records", part.Out()));
  const auto records = dynamic_cast<HKCollection>(static_cast<HKObjectPart>(part));
  K_OK(KValueFromObject(KFRecordTypeOf, first, KAttributes::None, firstValue.Out()));
  K_OK(KValueFromObject(KFRecordTypeOf, second, KAttributes::None, secondValue.Out()));
  K_OK(KCollectionInsertItem(records, 0, firstValue));
  K_OK(KCollectionInsertItem(records, 0, firstValue));
  // Two insertions of the first record make index 1 exist, so that it can be replaced by the
  // second.
  K_OK(KCollectionSetItem(records, 1, secondValue));
  KRef<KFRecord> found;
  K_OK(KFTemplateGetRecordEx(fingers, 1, found.Out()));
  // Comparing addresses demands the very object that was put in, not an equal copy.
  EXPECT_TRUE(found.operator->() == second.operator->());
}
