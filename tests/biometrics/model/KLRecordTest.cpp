/*
 * Builds face records byte by byte from a header and feature blocks, then loads, saves, converts
 * and damages them. Saving what was loaded and comparing the bytes is the main check, because it
 * covers reader and writer together. Other tests cover older versions, the error for each kind of
 * damage, the compact form with its coarse levels, and reading single header values without
 * loading. The last one nests a face record in a person's template.
 */
#include "biometrics/model/KLRecord.h"

#include "biometrics/model/KLLevels.h"
#include "biometrics/model/KTemplate.h"
#include "tests/biometrics/model/FaceRecords.h"
#include "tests/biometrics/model/StoredTemplates.h"

namespace {

KRef<KLRecord> Load(const Bytes& bytes) { return LoadWith(KLRecordCreateFromMemory, bytes); }

Bytes Joined(std::initializer_list<Bytes> parts) {
  Bytes all;
  // The first part must be a header, since the total is written into its bytes 4 and 5, low byte
  // first. The two higher size bytes keep their zeros, which limits the total to 65535.
  for (const Bytes& part : parts) all.insert(all.end(), part.begin(), part.end());
  all[4] = KUInt8(all.size());
  all[5] = KUInt8(all.size() >> 8);
  return all;
}

// With two sub-records of three bytes, and `blockCount` blocks to follow.
Bytes Header(KUInt8 blockCount) {
  return {'K', 'L', 'R', 0x35, 0, 0, 0, 0, 32, 70, 2, 1,          3, 0, 0, 0, 7, 3, 60,
          0,   0,   0,   0,    0, 0, 0, 0, 0,  0,  0, blockCount, 0, 1, 2, 3, 4, 5, 6};
}
const Bytes plain = {'N', 'N', 0, 2, 22, 0, 0, 0, 14, 6, 2, 0, 0, 0, 0, 0, 0, 63, 0, 0, 128, 191};  // 0.5, -1
const Bytes rectangle = {'B', 'B', 0, 1, 25, 0, 0, 0, 9, 5, 0, 0, 0, 6, 0, 0, 0, 7, 0, 0, 0, 8, 0, 0, 0};
const Bytes points = {'F', 'P', 0, 1, 20, 0, 0, 0, 13, 1, 0, 0, 0, 2, 0, 3, 1, 4, 0, 50};
const Bytes unknown = {'X', 'Y', 9, 9, 10, 0, 0, 0, 255, 1};

Bytes CompactBlock(KUInt8 kind, KSizeType count) {
  // Two values share a byte behind 14 bytes of block header, so 512 values take 256 + 14 = 270
  // bytes.
  const KSizeType size = count / 2 + 14;
  Bytes block = {'C', 'N', 0,  kind, KUInt8(size),  KUInt8(size >> 8),
                 0,   0,   14, 6,    KUInt8(count), KUInt8(count >> 8),
                 0,   0};
  // Both halves of a byte stay within 0 to 14: for i = 17 they are 2 and 1, giving 0x21.
  for (KSizeType i = 0; i < count / 2; i++) block.push_back(KUInt8(i % 15 << 4 | i / 15 % 15));
  return block;
}

}  // namespace

TEST(KLRecordTest, HasTheseBytes) {
  const Bytes bytes = Joined({Header(3), plain, rectangle, points});
  // The unknown block sits between known ones. The reader has to step over it by its stored size,
  // and saving drops it, so the expected header counts three blocks instead of four.
  const KRef<KLRecord> record = Load(Joined({Header(4), plain, unknown, rectangle, points}));
  EXPECT_EQ(Save(record), bytes);
  EXPECT_TRUE(std::ranges::equal(record->Values(record->featureBlocks[0]), std::array{0.5f, -1.0f}));
  EXPECT_EQ(record->rectangle, (KRect{5, 6, 7, 8}));
  EXPECT_EQ(record->featurePoints[0], (KLFeaturePoint{2, 0x103, 4, 50}));
  // Leaving out the second sub-record saves its three bytes.
  EXPECT_EQ(Save(record, KLR_FIRST_SUBRECORD_ONLY).size(), bytes.size() - 3);
  KRef<KObject> clone;
  K_OK(KObjectClone(record, clone.Out()));
  EXPECT_EQ(Save(clone), bytes);

  KRef<KLRecord> empty;
  // This flag lets an existing record be read into again; the record loaded without it refuses
  // that at the end of the test.
  K_OK(KLRecordCreateEx(KLR_RELOADABLE, empty.Out()));
  const Bytes emptyBytes = Save(empty);
  EXPECT_EQ(emptyBytes.size(), 32u);
  K_OK(KLRecordReadFromMemory(empty, bytes.data(), bytes.size(), 0, nullptr));
  EXPECT_EQ(Save(empty), bytes);
  K_OK(KLRecordReadFromMemory(empty, emptyBytes.data(), emptyBytes.size(), 0, nullptr));
  EXPECT_EQ(Save(empty), emptyBytes);  // nothing is left of the other face
  K_FAILS("-7 Attempted to execute operation that is not valid for the object",
          KLRecordReadFromMemory(record, bytes.data(), bytes.size(), 0, nullptr));
}

TEST(KLRecordTest, ReadsEarlierVersions) {
  // Version 3.1 has no usable quality, so 100 is assumed; 3.2 scales it from 255, where 128 * 100
  // / 255 gives 50; 3.4 takes 200 as it is. The product type counts from 3.2 on and the eye
  // distance from 3.3 on.
  const struct {
    KUInt8 minor, storedQuality, quality;
    KUInt16 cbeffProductType, eyeDistance;
  } cases[] = {{1, 255, 100, 0, 0}, {2, 128, 50, 0x307, 0}, {3, 0, 0, 0x307, 60}, {4, 200, 200, 0x307, 60}};
  for (const auto& c : cases) {
    Bytes bytes = Joined({Header(0)});
    bytes[3] = 0x30 | c.minor;
    bytes[9] = c.storedQuality;
    const KRef<KLRecord> record = Load(bytes);
    EXPECT_EQ(record->quality, c.quality);
    EXPECT_EQ(record->cbeffProductType, c.cbeffProductType);
    EXPECT_EQ(record->eyeDistance, c.eyeDistance);
    // The first sub-record holds 1, 2, 3, so the second one starts with 4.
    EXPECT_EQ(record->SubRecord(1)[0], 4);
  }
  // Version 3.0 has a shorter header of 15 bytes, followed here by two sub-records of one byte.
  const KRef<KLRecord> first = Load({'K', 'L', 'R', 0x30, 17, 0, 0, 0, 15, 1, 0, 0, 0, 2, 1, 8, 9});
  EXPECT_EQ(first->quality, 100);
  EXPECT_EQ(first->SubRecord(1)[0], 9);
}

TEST(KLRecordTest, TellsWhatIsWrongWithBytes) {
  const Bytes bytes = Joined({Header(2), plain, rectangle});
  // The first block starts at 38, after 32 header bytes and two sub-records of three, and the
  // rectangle at 38 + 22 = 60. The last case overwrites 'K' with itself, so its error comes from
  // combining compact data with sub-records.
  const DamagedTemplate cases[] = {
      {bytes, 0, 'X', "-29 Invalid KLRecord signature"},
      {bytes, 3, 0x45, "-29 Incompatible KLRecord major version"},
      {bytes, 8, 14, "-29 KLRecord stored header size is less than minimal possible value"},
      {bytes, 8, 31, "-29 KLRecord stored header size is less than needed for V3.5"},
      {bytes, 4, 90, "-15 Unexpected end of stream"},                  // longer than there are bytes
      {bytes, 15, 255, "-15 Unexpected end of stream"},                // sub-records of 4 GiB
      {bytes, 30, 3, "-15 Unexpected end of stream"},                  // blocks
      {bytes, 38 + 10, 3, "-29 File or stream format is invalid"},     // values
      {bytes, 38 + 13, 0x80, "-29 File or stream format is invalid"},  // the same, below 0
      {bytes, 38 + 8, 23, "-29 File or stream format is invalid"},     // a header longer than its block
      {bytes, 60 + 8, 8, "-29 File or stream format is invalid"},
      {Joined({Header(1), CompactBlock(2, 512)}), 0, 'K',
       "-29 Inconsistent compact record format biometric data."},  // with sub-records
  };
  for (const DamagedTemplate& c : cases) {
    const Bytes damaged = c.Damaged();
    KRef<KLRecord> loaded;
    K_FAILS(c.error, KLRecordCreateFromMemory(damaged.data(), damaged.size(), 0, nullptr, loaded.Out()))
        << c.offset;
  }
}

TEST(KLRecordTest, StepsOverSubRecordsBeyondTheTwentyFifth) {
  Bytes bytes = Header(1);
  bytes[10] = 30;
  // With the six bytes already in the header this makes 30 sub-records of three bytes. 25 are
  // kept, and the rectangle is found only if the other five are skipped as well.
  bytes.insert(bytes.end(), 28 * 3, 9);
  const KRef<KLRecord> record = Load(Joined({bytes, rectangle}));
  EXPECT_EQ(record->subRecordCount, 25);
  EXPECT_EQ(record->rectangle, (KRect{5, 6, 7, 8}));
}

TEST(KLRecordTest, CompactRecordsHoldLevels) {
  KUInt64 random = 1;
  std::vector<KSingle> values = RandomFeatures(&random);
  // Both values lie far outside the range of the levels and must end up at its two ends. The third
  // is not a number, so the comparison below starts at index 3.
  values[0] = 9;
  values[1] = -9;
  values[2] = std::nanf("");
  const KRef<KLRecord> record = NewFaceRecord(values);
  K_OK(record->AddFeatures(0x100, 6, values));
  const KRef<KLRecord> compact = Compact(record);
  const Bytes bytes = Save(compact);
  EXPECT_EQ(bytes.size(), 32u + 14 + 256);
  const KRef<KLRecord> loaded = Load(bytes);
  EXPECT_EQ(Save(loaded), bytes);
  EXPECT_EQ(Save(Compact(loaded)), bytes);  // a level keeps its value
  ASSERT_EQ(loaded->featureBlocks.count, 1);
  EXPECT_EQ(loaded->featureBlocks[0].modelMajor, 6);
  const std::span<const KSingle> levels = loaded->Values(loaded->featureBlocks[0]);
  EXPECT_FLOAT_EQ(levels[0], 0.15f);
  EXPECT_FLOAT_EQ(levels[1], -0.15f);
  // Fifteen even levels from -0.15 to 0.15 lie 0.3 / 14 = 0.0214 apart. Rounding to the nearest
  // one costs at most 0.0107, just within the bound.
  for (KSizeType i = 3; i < values.size(); i++)
    if (std::abs(values[i]) < 0.15f) EXPECT_NEAR(levels[i], values[i], 0.0108f);

  KRef<KLRecord> converted;
  K_FAILS("-10 Cannot create compact record from specified source record.",
          KLRecordConvertSize(record, KTemplateSize::Small, 0, true, converted.Out()));
  K_FAILS("-5 Compact size face template (OCC) destination format is not implemented.",
          KLRecordConvertSize(record, KTemplateSize::Compact, 0, false, converted.Out()));
  K_FAILS("-16 Invalid destination template size (dstTemplateSize)",
          KLRecordConvertSize(record, KTemplateSize(5), 0, true, converted.Out()));
}

TEST(KLRecordTest, TellsItsFirstBytes) {
  Bytes bytes = Joined({Header(0)});
  KSizeType size;
  KUInt8 quality;
  KUInt16 eyeDistance;
  const auto tell = [&] {
    K_TRY(KLRecordGetSizeFromMemory(bytes.data(), bytes.size(), &size));
    K_TRY(KLRecordGetQualityFromMemory(bytes.data(), bytes.size(), &quality));
    return KLRecordGetEyeDistanceFromMemory(bytes.data(), bytes.size(), &eyeDistance);
  };
  K_OK(tell());
  EXPECT_EQ(std::tuple(size, quality, eyeDistance), std::tuple(38u, 70, 60));
  bytes.resize(19);
  K_FAILS("-15 Unexpected end of stream", tell());
  // The same 19 bytes that are too short for version 3.5 are enough for 3.0. Quality is then
  // reported as 255, although loading such a record sets it to 100.
  bytes[3] = 0x30;
  K_OK(tell());
  EXPECT_EQ(std::tuple(quality, eyeDistance), std::tuple(255, 0));
}

TEST(KLRecordTest, DamagedRecordsAreRefusedOrUsable) {
  Bytes compact = Header(3);
  // Compact blocks are refused next to sub-records, so their count is set to zero and their bytes
  // are cut off.
  compact[10] = 0;
  compact.resize(32);
  KInt32 usable = 0, refused = 0;
  for (const Bytes& bytes : {Joined({Header(3), plain, rectangle, points}),
                             Joined({compact, CompactBlock(0, 256), CompactBlock(2, 512), points})})
    ForEachDamage(bytes, [&](const Bytes& damaged) {
      KRef<KLRecord> loaded;
      if (KLRecordCreateFromMemory(damaged.data(), damaged.size(), 0, nullptr, loaded.Out()) >= 0) {
        // A damaged record that still loads must be stable: saving it, loading that and saving
        // again gives the same bytes.
        EXPECT_EQ(Save(Load(Save(loaded))), Save(loaded));
        usable++;
      } else {
        refused++;
      }
    });
  // Both outcomes must occur often, or the loop would have checked next to nothing.
  EXPECT_GT(usable, 1000);
  EXPECT_GT(refused, 500);
}

TEST(KLRecordTest, IsPartOfAPersonsTemplate) {
  const Bytes bytes = Joined({Header(1), plain});
  KRef<KLTemplate> faces, kept;
  K_OK(KLTemplateCreateEx(0, faces.Out()));
  K_OK(KLTemplateAddRecordEx(faces, Load(bytes)));
  KRef<KTemplate> person;
  K_OK(KTemplateCreateEx(0, person.Out()));
  K_OK(KTemplateSetFaces(person, faces));
  const KRef<KTemplate> loaded = LoadWith(KTemplateCreateFromMemory, Save(person));
  K_OK(KTemplateGetFaces(loaded, kept.Out()));
  EXPECT_EQ(Save(kept), Join("KLT", {bytes}));
  // A bare face record is accepted as a template of one record.
  EXPECT_EQ(LoadWith(KLTemplateCreateFromMemory, bytes)->records.count, 1);
}
