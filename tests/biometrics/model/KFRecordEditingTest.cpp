/*
 * Edits whole records: reduces them to fewer sub-records, sorts, truncates and crops them,
 * measures their bounds and refines the quality of minutiae. Most tests start from a record whose
 * sub-records differ in their number of minutiae, so a count tells where the contents came from.
 * The refinement tests fill chosen sub-records by hand and work out each new quality from the
 * agreement between them.
 */
#include "biometrics/model/KFRecordEditing.h"

#include "tests/biometrics/model/Records.h"

using Types = KFSubRecordTypes;

static KRef<KFRecord> NewLargeRecord() {  // sub-record i has 10 + i minutiae
  const KRef<KFRecord> record = NewRecord();
  EXPECT_EQ(KFRecordSetCbeffProductType(record, 0x0107), 0);
  EXPECT_EQ(KFRecordSetInternalKind(record, Types::NotFilteredAndLightWithInverted), 0);
  for (KInt32 i = 0; i < KFRecord::subRecordCount; i++)
    AddRandomMinutiae(*record->subRecords[i], 10 + i, 400, 400, KUInt32(i));
  return record;
}

TEST(KFRecordEditingTest, ChangesTheTemplateSize) {
  const KRef<KFRecord> large = NewLargeRecord();
  KRef<KFRecord> small, result;
  K_OK(KFRecordChangeTemplateSize(large, KTemplateSize::Small, 0, small.Out()));
  // A small template keeps the first sub-record alone, and its type drops to None because nothing
  // else is left.
  EXPECT_EQ(small->subRecordTypes, Types::None);
  EXPECT_EQ(small->subRecords[0]->minutiae.count, 10);
  EXPECT_EQ(small->subRecords[1]->minutiae.count, 0);
  K_OK(KFRecordChangeTemplateSize(large, KTemplateSize::Large, 0, result.Out()));
  EXPECT_EQ(result->subRecords[5]->minutiae.count, 15);
  K_FAILS("-16 dstTemplateSize is an invalid enum value (dstTemplateSize)",
          KFRecordChangeTemplateSize(large, KTemplateSize::Medium, 0, result.Out()));
  // The size can stay or shrink but not grow, since the sub-records given up cannot be restored.
  K_FAILS("-10 hSrcRecord already has smaller template size (hSrcRecord)",
          KFRecordChangeTemplateSize(small, KTemplateSize::Large, 0, result.Out()));
  // The size change depends on the kind of the source: with this one even the reduction to Small
  // is refused.
  K_OK(KFRecordSetInternalKind(large, Types::NotFilteredWithInverted));
  K_FAILS("-10 hSrcRecord is invalid (hSrcRecord)",
          KFRecordChangeTemplateSize(large, KTemplateSize::Small, 0, result.Out()));
}

TEST(KFRecordEditingTest, TakesOneSubRecordOut) {
  const KRef<KFRecord> large = NewLargeRecord();
  KRef<KFRecord> light;
  // Light minutiae are in sub-record 4. They move to place 0 of the new record, and the other
  // places stay empty.
  K_OK(KFRecordCreateFromSubRecord(large, Types::Light, light.Out()));
  EXPECT_EQ(light->subRecordTypes, Types::None);
  EXPECT_TRUE(std::ranges::equal(light->subRecords[0]->minutiae, large->subRecords[4]->minutiae));
  for (KInt32 i = 1; i < KFRecord::subRecordCount; i++) EXPECT_EQ(light->subRecords[i]->minutiae.count, 0);
  // This value is a valid kind but does not name one sub-record, so the error differs from that
  // for the undefined 3 below.
  K_FAILS("-10 subrecord is invalid (subRecord)",
          KFRecordCreateFromSubRecord(large, Types::NotFilteredWithInverted, light.Out()));
  K_FAILS("-16 subRecord is an invalid enum value (subRecord)",
          KFRecordCreateFromSubRecord(large, Types(3), light.Out()));
}

TEST(KFRecordEditingTest, EditsAllSubRecordsThatCount) {
  const KRef<KFRecord> record = NewLargeRecord();
  // An order without a direction is refused for a record.
  K_FAILS("-10 Invalid argument", KFRecordSortMinutiae(record, KFMinutiaOrder::CartesianXY));
  K_OK(KFRecordSortMinutiae(record, KFMinutiaOrder(5)));
  K_OK(KFRecordTruncateMinutiae(record, KFMinutiaTruncationAlgorithm::CenterOfMass, 12));
  for (KInt32 i = 0; i < KFRecord::subRecordCount; i++) {
    // Sub-records with 10 and 11 minutiae are already short enough and stay whole. The others are
    // cut to 12, and the order by x survives the cut.
    EXPECT_EQ(record->subRecords[i]->minutiae.count, std::min(12, 10 + i));
    EXPECT_TRUE(std::ranges::is_sorted(record->subRecords[i]->minutiae, {}, &KFMinutia::x));
  }
  K_FAILS("-12 Argument is out of range",
          KFRecordTruncateMinutiae(record, KFMinutiaTruncationAlgorithm::ConvexHull, 300));
  K_FAILS("-12 minutiaeTruncation is out of range (minutiaeTruncation)",
          KFRecordTruncateMinutiae(record, KFMinutiaTruncationAlgorithm(3), 10));
  // The limit depends on the record: 300 was out of range above but is accepted here.
  K_OK(KFRecordTruncateMinutiae(NewRecord(true), KFMinutiaTruncationAlgorithm::ConvexHull, 300));
  K_OK(KFRecordTruncateMinutiaeByQuality(record, 100, 0));  // it has no qualities
  EXPECT_EQ(record->subRecords[0]->minutiae.count, 10);
}

TEST(KFRecordEditingTest, CropsAndMeasures) {
  const KRef<KFRecord> record = NewRecord();
  K_OK(record->subRecords[0]->Add({.x = 100, .y = 200}));
  K_OK(record->subRecords[0]->Add({.x = 300, .y = 150}));
  for (const KUInt16 x : {99, 100, 299, 300}) {
    const KFCore core{x, 210, 5};
    K_OK(KFRecordAddCore(record, &core));
  }
  KInt32 minX, minY, maxX, maxY;
  // Minutia bounds ignore the cores. Feature bounds include them, which moves the least x to 99
  // and the greatest y to 210.
  K_OK(KFRecordGetMinutiaBounds(record, &minX, &minY, &maxX, &maxY));
  EXPECT_EQ((std::array{minX, minY, maxX, maxY}), (std::array{100, 150, 300, 200}));
  K_OK(KFRecordGetFeatureBounds(record, &minX, &minY, &maxX, &maxY));
  EXPECT_EQ((std::array{minX, minY, maxX, maxY}), (std::array{99, 150, 300, 210}));
  // The area covers x from 100 to 299 and y from 150 to 249, and its corner becomes the origin.
  // The minutia and the core at 300 lie just outside, while the core at (299, 210) becomes (199,
  // 60).
  K_OK(KFRecordCrop(record, 100, 150, 200, 100));
  ASSERT_EQ(record->subRecords[0]->minutiae.count, 1);
  EXPECT_EQ(record->subRecords[0]->minutiae[0], (KFMinutia{.x = 0, .y = 50}));
  ASSERT_EQ(record->cores.count, 2);
  EXPECT_EQ(record->cores[1], (KFCore{199, 60, 5}));
  // x plus width would not fit into an int.
  K_FAILS("-12 x and width are out of range", KFRecordCrop(record, K_INT_MAX, 0, 1, 1));
  K_FAILS("-12 height is less than zero (height)", KFRecordCrop(record, 0, 0, 1, -1));
}

TEST(KFRecordEditingTest, RefinesQualityByAgreement) {
  const KRef<KFRecord> record = NewRecord();
  K_OK(KFRecordSetRidgeCountsType(record, KFRidgeCountsType::EightNeighbors));
  KFSubRecord &main = *record->subRecords[0], &other = *record->subRecords[3];
  K_OK(main.Add({.x = 100, .y = 100, .type = KFMinutiaType::End, .quality = 50}));
  K_OK(main.Add({.x = 108, .y = 100, .type = KFMinutiaType::End, .quality = 0x80 | 50}));
  K_OK(main.Add({.x = 300, .y = 300, .type = KFMinutiaType::End, .quality = 80}));
  K_OK(other.Add({.x = 101, .y = 100, .type = KFMinutiaType::Bifurcation, .angle = 16}));
  K_OK(other.Add({.x = 300, .y = 317, .type = KFMinutiaType::End}));
  K_OK(KFRecordRefineMinutiaQuality(record, 1));
  // The new quality is two thirds agreement and one third old quality, with 1 added to round: an
  // agreement of 6 and a quality of 50 give (12 + 1 + 50) / 3 = 21. Without a partner the
  // agreement is 1. The flag 0x80 is carried over.
  EXPECT_EQ(main.minutiae[0].quality, (12 + 1 + 50) / 3);        // one partner of another type
  EXPECT_EQ(main.minutiae[1].quality, 0x80 | (2 + 1 + 50) / 3);  // the partner has a nearer one
  EXPECT_EQ(main.minutiae[2].quality, (2 + 1 + 80) / 3);         // too far
}

TEST(KFRecordEditingTest, RefinementCountsCommonNeighbors) {
  const KRef<KFRecord> record = NewRecord();
  K_OK(KFRecordSetRidgeCountsType(record, KFRidgeCountsType::EightNeighborsWithIndexes));
  for (const KInt32 i : {0, 2}) AddRandomMinutiae(*record->subRecords[i], 30, 400, 400);
  // The neighbours are marked as out of date, so the refinement has to find them itself before it
  // can compare them.
  for (const KInt32 i : {0, 2}) record->subRecords[i]->areNeighborsCurrent = false;
  for (const KInt32 i : {0, 2}) record->subRecords[i]->neighborsType = KFRidgeCountsType::None;
  // With an old quality of 0 the result depends on the agreement alone.
  for (KFMinutia& minutia : record->subRecords[0]->minutiae) minutia.quality = 0;
  K_OK(KFRecordRefineMinutiaQuality(record, 1));
  for (KInt32 i = 0; i < 30; i++) {  // the same minutiae: all neighbours agree
    const KFNeighbors& entry = record->subRecords[0]->neighbors[i];
    // An index of -1 is an empty sector. A full set of 8 gives (2 * 20 + 1) / 3 = 13, and no
    // neighbours give 8.
    const KInt32 common =
        8 - KInt32(std::ranges::count(std::span(entry.slots, 8), -1, &KFMinutiaNeighbor::index));
    EXPECT_EQ(record->subRecords[0]->minutiae[i].quality, (2 * (12 + common) + 1) / 3);
  }
}
