#include "biometrics/fingers/identification/KfmGalleryRecord.h"

#include "biometrics/model/KFRecordQuality.h"
#include "tests/biometrics/fingers/identification/KfmTestRecords.h"

namespace {

using Level = KfmNeighborLevel;

std::vector<KUInt32> NeighborsOf(const KfmGallerySubRecord& subRecord, bool withRidgeCounts) {
  std::vector<KUInt32> result;
  for (KInt32 i = 0; i < subRecord.count; i++)
    for (const KfmNeighbor& n : subRecord.neighbors[i])
      result.push_back(KUInt32(n.distance | n.direction << 8 | n.opposite << 16) |
                       KUInt32(withRidgeCounts ? n.ridgeCount : 0) << 24);
  return result;
}

KfmTurboRecord Convert(HKFRecord hRecord, KfmConversion conversion = {},
                       const KFMatchingParams& params = {}) {
  KfmTurboRecord record;
  EXPECT_TRUE(KTestSucceeded("converting", KfmTurboRecordFromRecord(params, hRecord, conversion, &record)));
  return record;
}

}  // namespace

TEST(KfmGalleryRecordTest, ExpandsToWhatEachLevelPromises) {
  for (const KInt32 count : {0, 1, 2, 60, 255}) {
    const KfmTurboRecord record = Convert(KfmTestRecord(KUInt32(count), count));
    const auto expected = std::make_unique<KfmGallerySubRecord>(),
               found = std::make_unique<KfmGallerySubRecord>();
    KInt32 sizes[8];
    for (KInt32 compression = 0; compression <= 7; compression++) {
      KfmGalleryRecord packed, copy;
      K_OK(KfmGalleryRecordCreate({.useNeighborSymmetryCompression = compression}, record, &packed));
      K_OK(packed.Copy(&copy));
      sizes[compression] = packed.dataSize;
      for (KInt32 i = 0; i < KFRecord::subRecordCount; i++) {
        SCOPED_TRACE(testing::Message() << count << " minutiae, " << compression << ", sub-record " << i);
        expected->Load(record.Minutiae(i), record.subRecords[i].quality);
        copy.Expand(i, found.get());
        const bool hasRidgeCounts = compression == 0 || copy.parts[i].level <= Level::RidgeCounts;
        EXPECT_EQ(found->count, count);
        EXPECT_EQ(NeighborsOf(*found, hasRidgeCounts), NeighborsOf(*expected, hasRidgeCounts));
        for (KInt32 m = 0; m < count; m++) {
          EXPECT_EQ(found->points[m].x, expected->points[m].x);
          EXPECT_EQ(found->points[m].angle, expected->points[m].angle);
          EXPECT_EQ(found->gs[m], expected->gs[m]);
          for (KInt32 k = 0; k < kfmSectorCount && !hasRidgeCounts; k++)
            EXPECT_EQ(found->neighbors[m][k].ridgeCount, 0);
        }
      }
    }
    if (count < 60) continue;
    EXPECT_EQ(sizes[6], record.minutiae.count * 8);
    EXPECT_LT(sizes[5], sizes[7]);
    EXPECT_LT(sizes[7], sizes[1]);
    EXPECT_LT(sizes[1], sizes[0] * 3 / 4);
  }
}

TEST(KfmGalleryRecordTest, NeighboursFarAwayAreNone) {  // which records may name
  const KRef<KFRecord> source = KfmTestRecord(1, 30);
  KfmTurboRecord record = Convert(source, {.keepsNeighbors = true});
  KfmTurboMinutia& first = record.minutiae[0];
  first.x = first.y = 2047;
  const auto expected = std::make_unique<KfmGallerySubRecord>(),
             found = std::make_unique<KfmGallerySubRecord>();
  expected->Load(record.Minutiae(0), 255);
  KfmGalleryRecord packed;
  K_OK(KfmGalleryRecordCreate({}, record, &packed));
  packed.Expand(0, found.get());
  for (const auto* subRecord : {expected.get(), found.get()})
    for (const KfmNeighbor& neighbor : subRecord->neighbors[0]) EXPECT_EQ(neighbor.distance, 0);
}

TEST(KfmTurboRecordTest, NeighboursAreTheNearestOfTheirSector) {
  KRef<KFRecord> record = NewRecord();
  const auto add = [&](KInt32 x, KInt32 y, KInt32 angle) {
    ASSERT_EQ(record->subRecords[0]->Add({.x = KUInt16(x), .y = KUInt16(y), .angle = KUInt8(angle)}), 0);
  };
  add(100, 100, 0);
  add(100, 100, 0);    // in the same place
  add(140, 110, 10);   // the nearest one
  add(150, 112, 250);  // points the same way
  add(160, 114, 128);  // another way
  add(170, 116, 128);
  add(100, 340, 0);  // too far
  add(100, 339, 0);
  add(92, 59, 0);
  add(88, 60, 0);  // as far as the one above it
  add(92, 59, 0);
  const KfmTurboRecord turbo = Convert(record);
  const KfmTurboMinutia& first = turbo.minutiae[0];
  EXPECT_EQ(first.primary[0], 2);
  EXPECT_EQ(first.secondary[0], 4);
  EXPECT_EQ(first.primary[2], 7);
  EXPECT_EQ(first.secondary[2], kfmNoNeighbor);
  EXPECT_EQ(first.primary[5], 8);
  for (const KInt32 k : {1, 3, 4, 6, 7}) EXPECT_EQ(first.primary[k], kfmNoNeighbor);
  EXPECT_TRUE(turbo.isIso);  // nothing says that it has curvatures
}

TEST(KfmTurboRecordTest, ConvertsWhatIsAskedFor) {
  const KRef<KFRecord> record = KfmTestRecord(1, 30);
  const KfmTurboRecord whole = Convert(record);
  const KFMatchingParams params;
  KfmTurboConverter converter(params);
  K_OK(converter.Start(record, {}));
  EXPECT_EQ(converter.turbo.MinutiaCount(), 6 * 30);
  for (KInt32 time = 0; time < 2; time++)
    EXPECT_EQ(
        std::memcmp(converter.Convert(2).data(), whole.Minutiae(2).data(), 30 * sizeof(KfmTurboMinutia)), 0);
  EXPECT_EQ(converter.turbo.qualityCounts[2], whole.qualityCounts[2]);
  EXPECT_EQ(converter.turbo.Minutiae(1)[0].x, 0u);
}

TEST(KfmTurboRecordTest, KnowsWhichFingerItMayBe) {
  using Positions = std::initializer_list<KFPosition>;
  const auto check = [](KFPosition position, Positions possible, KInt32 expected, KInt32 expectedMask) {
    const KRef<KFRecord> record = KfmTestRecord(1, 5);
    record->position = position;
    for (const KFPosition p : possible) ASSERT_EQ(record->possiblePositions.Add(p), 0);
    const KfmTurboRecord turbo = Convert(record);
    EXPECT_EQ(turbo.position, expected);
    EXPECT_EQ(turbo.positionMask, expectedMask);
  };
  check(KFPosition::LeftThumb, {}, 6, 0x40);
  check(KFPosition::Unknown, {KFPosition::RightIndex, KFPosition::RightMiddle}, 11, 0xC);
  check(KFPosition::Unknown, {KFPosition::LeftLittle}, 12, 0x400);
  check(KFPosition::Unknown, {KFPosition::LeftThumb, KFPosition::RightThumb}, 13, 0x42);
  check(KFPosition::Unknown, {KFPosition::RightThumb, KFPosition::RightIndex}, 0, 0xFFFF);
  check(KFPosition::Unknown, {}, 0, 0xFFFF);
}

TEST(KfmTurboRecordTest, TellsSizeAndQualities) {
  const KRef<KFRecord> record = KfmTestRecord(1, 5, KFSubRecordTypes::Inverted);
  record->horzResolution = 197;
  const KUInt8 qualities[] = {0, 70, 70, 100, 228};  // the last one is marked
  for (KInt32 i = 0; i < 5; i++) record->subRecords[1]->minutiae[i].quality = qualities[i];
  const KfmTurboRecord turbo = Convert(record);
  EXPECT_EQ(turbo.width, record->width);
  EXPECT_EQ(turbo.height, record->height);
  EXPECT_EQ(turbo.horzResolution, 197);
  EXPECT_EQ(turbo.vertResolution, record->vertResolution);
  EXPECT_EQ(turbo.qualityCounts[1][0], 1);
  EXPECT_EQ(turbo.qualityCounts[1][70], 2);
  EXPECT_EQ(turbo.qualityCounts[1][100], 2);
  EXPECT_EQ(turbo.qualityCounts[2][0], 0);
}

TEST(KfmTurboRecordTest, RefusesWhatCannotBeCompared) {
  KfmTurboRecord turbo;
  KRef<KFRecord> record = KfmTestRecord(1, 5);
  KFMatchingParams params;
  K_FAILS("-11 pRecord is NULL (pRecord)", KfmTurboRecordFromRecord(params, nullptr, {}, &turbo));
  params.useSingleSubRecordIndex = 6;
  K_FAILS("-10 pParams->useSingleSubRecordIndex is invalid (pParams->useSingleSubRecordIndex)",
          KfmTurboRecordFromRecord(params, record, {}, &turbo));
  params.useSingleSubRecordIndex = 3;
  K_OK(KfmTurboRecordFromRecord(params, record, {}, &turbo));
  EXPECT_EQ(turbo.MinutiaCount(), 5);
  EXPECT_FALSE(turbo.hasAll);
  AddRandomMinutiae(*record->subRecords[0], 251, 400, 400);
  K_FAILS("-12 minutiaCount is out of range (minutiaCount)",
          KfmTurboRecordFromRecord({}, record, {}, &turbo));
  record = KfmTestRecord(1, 5);
  const KUInt8 features[128] = {0x52};
  K_OK(KFRecordAddFeatureBlock(record, 257, 0, features));
  K_OK(KfmTurboRecordFromRecord({}, record, {}, &turbo));
  EXPECT_TRUE(turbo.hasFeatures);
  K_OK(KFRecordAddFeatureBlock(record, 257, 0, std::span(features).first(127)));
  EXPECT_EQ(KfmTurboRecordFromRecord({}, record, {}, &turbo).code, keFailed);
}

TEST(KfmTurboRecordTest, MakesTheSubRecordsThatAreMissing) {
  const KRef<KFRecord> record = KfmTestRecord(1, 40, KFSubRecordTypes::None);
  record->quality = 180;                        // of the classic extractor
  record->subRecords[0]->minutiae[0].x = 2040;  // would leave the range
  const KfmTurboRecord turbo = Convert(record, {.isExpanded = true});
  EXPECT_TRUE(turbo.isSynthetic);
  EXPECT_EQ(turbo.quality, 100);
  EXPECT_EQ(turbo.MinutiaCount(), 6 * 40);
  EXPECT_EQ(turbo.Minutiae(1)[0].x, 2047u);
  EXPECT_EQ(turbo.Minutiae(2)[3].angle, KUInt8(turbo.minutiae[3].angle - 20));
  EXPECT_EQ(turbo.Minutiae(2)[3].x, turbo.minutiae[3].x);
}

TEST(KfmPreparedFeaturesTest, ComparesAllValues) {
  std::mt19937 random(1);
  KUInt8 a[128], b[128];
  KInt32 product = 0;
  for (KInt32 i = 0; i < 128; i++) {
    a[i] = KUInt8(random());
    b[i] = KUInt8(random());
    product +=
        (2 * (a[i] & 15) - 15) * (2 * (b[i] & 15) - 15) + (2 * (a[i] >> 4) - 15) * (2 * (b[i] >> 4) - 15);
  }
  KfmPreparedFeatures prepared;
  prepared.Prepare(a);
  EXPECT_EQ(prepared.Compare(b), product / 2);
}
