#include "biometrics/model/KFRecord.h"

#include "tests/biometrics/model/Records.h"

using Impression = KFImpressionType;
static const char* const invalidEnum = "-16 value is an invalid enum value (value)";

TEST(KFRecordTest, IsCreatedEmpty) {
  KRef<KFRecord> record;
  K_FAILS("-10 Invalid argument", KFRecordCreateEx(false, 500, 0, 500, 500, 0, record.Out()));
  K_FAILS("-11 phRecord is NULL (phRecord)", KFRecordCreateEx(false, 1, 1, 1, 1, 0, nullptr));
  record = NewRecord(true, ~0u);
  EXPECT_EQ(record->position, KFPosition::UnknownPalm);
  EXPECT_EQ(record->impressionType, Impression::LiveScanPalm);
  EXPECT_EQ(record->quality, 254);
  EXPECT_EQ(record->flags, 0x04080000u);
  EXPECT_EQ(record->subRecords[5]->flags, 0x04080000u);
}

TEST(KFRecordTest, KeepsPositionAndImpressionTypeTogether) {
  const KRef<KFRecord> record = NewRecord();
  K_FAILS(invalidEnum, KFRecordSetPosition(record, KFPosition::UnknownPalm));
  K_FAILS(invalidEnum, KFRecordSetPosition(record, KFPosition::PlainRightThumb));
  K_OK(KFRecordSetPosition(record, KFPosition::RightIndex));
  K_OK(KFRecordAddPossiblePositionEx(record, KFPosition::RightMiddle, nullptr));
  K_FAILS(invalidEnum, KFRecordSetImpressionType(record, Impression::LiveScanPalm));
  K_FAILS(invalidEnum, KFRecordSetImpressionType(record, Impression(16)));
  K_OK(KFRecordSetImpressionType(record, Impression::LiveScanRolled));
  K_OK(KFRecordClearPossiblePositions(record));
  K_OK(KFRecordSetImpressionType(record, Impression::LiveScanPalm));
  EXPECT_EQ(record->position, KFPosition::UnknownPalm);
  K_FAILS(invalidEnum, KFRecordSetPatternClass(record, KFPatternClass::Whorl));
  const KFDoubleCore doubleCore;
  K_OK(KFRecordAddDoubleCore(record, &doubleCore));
  K_FAILS(invalidEnum, KFRecordSetImpressionType(record, Impression::LiveScanPlain));
}

TEST(KFRecordTest, ChecksQuality) {
  const KRef<KFRecord> record = NewRecord();
  K_FAILS("-12 value is out of range (value)", KFRecordSetQuality(record, 101));
  for (const KUInt8 value : {100, 254, 255}) K_OK(KFRecordSetQuality(record, value));
}

TEST(KFRecordTest, ChecksSingularPoints) {
  const KRef<KFRecord> finger = NewRecord(), palm = NewRecord(true),
                       unbounded = NewRecord(false, KFR_UNBOUNDED_COORDINATES);
  const char* invalid = "-10 Value pValue points to is invalid (pValue)";
  const KFCore inside{499, 0, -1}, outside{500, 0, -1}, far{2048, 0, -1}, badAngle{1, 1, 256};
  const KFDelta delta{1, 1, 0, 255, 256};
  K_FAILS(invalid, KFRecordAddCore(finger, &outside));
  K_OK(KFRecordAddCore(unbounded, &outside));
  K_FAILS(invalid, KFRecordAddCore(unbounded, &far));
  K_OK(KFRecordAddCore(palm, &far));
  K_FAILS(invalid, KFRecordAddCore(finger, &badAngle));
  K_FAILS(invalid, KFRecordAddDelta(finger, &delta));
  KInt32 index = -1;
  for (int i = 0; i < 15; i++) K_OK(KFRecordAddCoreEx(finger, &inside, &index));
  EXPECT_EQ(index, 14);
  K_FAILS("-7 Attempted to execute operation that is not valid for the object",
          KFRecordAddCore(finger, &inside));
  K_OK(KFRecordSetCore(finger, 3, &inside));
  for (int i = 0; i < 254; i++) K_OK(KFRecordAddCore(palm, &inside));
  K_FAILS("-7 Attempted to execute operation that is not valid for the object",
          KFRecordAddCore(palm, &inside));
}

TEST(KFRecordTest, QualityBlocksAreUnique) {
  const KRef<KFRecord> record = NewRecord();
  KBiometricQualityBlock a{10, 49, 1}, b{10, 49, 2}, invalid{254, 49, 3};
  K_OK(KFRecordAddQualityBlock(record, &a));
  K_OK(KFRecordAddQualityBlock(record, &b));
  b.score = 20;
  K_OK(KFRecordSetQualityBlock(record, 1, &b));
  EXPECT_EQ(KFRecordSetQualityBlock(record, 0, &b), keArgument);
  EXPECT_EQ(KFRecordAddQualityBlock(record, &b), keArgument);
  K_FAILS("-10 Value pValue points to is invalid (pValue)", KFRecordAddQualityBlock(record, &invalid));
}

TEST(KFRecordTest, MinutiaFormatClearsWhatItLacks) {
  const KRef<KFRecord> record = NewRecord();
  K_OK(KFRecordSetMinutiaFormat(record, KFMinutiaFormat(7)));
  EXPECT_TRUE(record->requiresUpdate);
  AddRandomMinutiae(*record->subRecords[4], 1, 100, 100);
  KFMinutia& minutia = record->subRecords[4]->minutiae[0];
  minutia.g = 7;
  record->requiresUpdate = false;
  K_OK(KFRecordSetMinutiaFormat(record, KFMinutiaFormat::HasG));
  EXPECT_FALSE(record->requiresUpdate);
  EXPECT_EQ(minutia.quality, 0);
  EXPECT_EQ(minutia.curvature, 255);
  EXPECT_EQ(minutia.g, 7);
  K_FAILS(invalidEnum, KFRecordSetMinutiaFormat(record, KFMinutiaFormat(8)));
}

TEST(KFRecordTest, ProductTypeAllowsSubRecords) {
  const KRef<KFRecord> record = NewRecord();
  const auto all = KFSubRecordTypes::NotFilteredAndLightWithInverted;
  K_OK(KFRecordSetCbeffProductType(record, 0x0201));
  K_OK(KFRecordSetInternalKind(record, KFSubRecordTypes::Inverted));
  K_FAILS(invalidEnum, KFRecordSetInternalKind(record, all));
  EXPECT_EQ(record->subRecordTypes, KFSubRecordTypes::Inverted);
  K_OK(KFRecordSetCbeffProductType(record, 0x0107));
  K_OK(KFRecordSetInternalKind(record, all));
  for (const auto& subRecord : record->subRecords) AddRandomMinutiae(*subRecord, 3, 100, 100);
  K_OK(KFRecordSetCbeffProductType(record, 0x0300));
  EXPECT_EQ(record->subRecordTypes, KFSubRecordTypes::None);
  for (int i = 0; i < 6; i++) EXPECT_EQ(record->subRecords[i]->minutiae.count, i == 0 ? 3 : 0);
}

TEST(KFRecordTest, ClonesItsContents) {
  const KRef<KFRecord> record = NewRecord(true);
  AddRandomMinutiae(*record->subRecords[0], 30, 400, 400);
  AddRandomMinutiae(*record->subRecords[2], 20, 400, 400);
  K_OK(KFRecordSetRidgeCountsType(record, KFRidgeCountsType::EightNeighbors));
  const KFCore core{1, 2, 3};
  K_OK(KFRecordAddCore(record, &core));
  K_OK(KFRecordAddPossiblePositionEx(record, KFPosition::RightThenar, nullptr));
  EXPECT_TRUE(record->requiresUpdate);
  KRef<KObject> object;
  K_OK(KObjectClone(record, object.Out()));
  const auto& clone = static_cast<KFRecord&>(*object);
  EXPECT_FALSE(clone.requiresUpdate);
  EXPECT_EQ(clone.position, record->position);
  EXPECT_EQ(clone.width, record->width);
  EXPECT_EQ(clone.cores[0], core);
  EXPECT_EQ(clone.possiblePositions[0], KFPosition::RightThenar);
  for (int i = 0; i < 6; i++) {
    const KFSubRecord &a = *record->subRecords[i], &b = *clone.subRecords[i];
    EXPECT_TRUE(std::ranges::equal(a.minutiae, b.minutiae) && std::ranges::equal(a.neighbors, b.neighbors));
    EXPECT_EQ(b.record, &clone);
  }
}
