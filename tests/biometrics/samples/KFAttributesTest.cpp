#include "biometrics/samples/KFAttributes.h"

#include "biometrics/model/KFTemplate.h"
#include "tests/biometrics/samples/Samples.h"

TEST(KFAttributesTest, TheirRecordIsSavedInATemplate) {
  const KRef<KFinger> finger = NewFinger(KFPosition::RightThumb);
  K_OK(KFrictionRidgeAddObject(finger, NewAttributes(KFPosition::RightThumb)));
  const KRef<KFAttributes> attributes = ObjectOf(finger);
  const KRef<KFRecord> record = NewRecord();
  K_FAILS("-7 Can not set template for this attribute: positions does not match",
          KFAttributesSetTemplateChecked(attributes, record));
  K_OK(KFRecordSetPosition(record, KFPosition::RightThumb));
  K_OK(KFRecordSetImpressionType(record, KFImpressionType::LiveScanRolled));
  K_FAILS("-7 Can not set template for this attribute: impression type does not match",
          KFAttributesSetTemplateChecked(attributes, record));
  K_OK(KFRecordSetImpressionType(record, KFImpressionType::LiveScanPlain));
  K_OK(KFRecordSetQuality(record, 83));
  K_OK(KFRecordSetNfiq(record, nfiqVersion1, 80));
  Notices notices(attributes);
  K_OK(KFAttributesSetTemplateChecked(attributes, record));
  EXPECT_EQ(notices.Take(), "Template Quality ");
  EXPECT_EQ(attributes->quality, 83);
  EXPECT_EQ(attributes->nfiq1, 80);
  EXPECT_EQ(attributes->nfiq2, kbqUnknown);
  EXPECT_EQ(attributes->operationsDone, KBiometricOperations::CreateTemplate);

  KRef<KFTemplate> saved;
  KRef<KFRecord> found, loaded;
  K_OK(KFAttributesGetTemplate(attributes, found.Out()));
  K_OK(KFTemplateCreateEx(false, 0, saved.Out()));
  K_OK(KFTemplateAddRecordEx(saved, found));
  K_OK(KFTemplateGetRecordEx(LoadWith(KFTemplateCreateFromMemory, Save(saved)), 0, loaded.Out()));
  EXPECT_EQ(loaded->position, KFPosition::RightThumb);
  EXPECT_EQ(loaded->quality, 83);

  K_OK(KBiometricAttributesAddOperations(attributes, KBiometricOperations::Segment));
  K_FAILS("-7 Can not set template for this attribute", KFAttributesSetTemplateChecked(attributes, record));
  K_FAILS("-7 Can not set template for this attribute",
          KFAttributesSetTemplateChecked(ObjectOf(NewSlap()), nullptr));
}

TEST(KFAttributesTest, AnotherPlaceShowsSomethingElse) {
  const KRef<KFAttributes> attributes = NewAttributes(KFPosition::LeftThumb);
  const KRef<KFRecord> record = NewRecord();
  K_OK(KFAttributesSetTemplate(attributes, record));
  K_OK(KFAttributesSetPatternClass(attributes, KFPatternClass::Whorl));
  K_OK(KFAttributesSetPatternClassConfidence(attributes, 90));
  K_OK(KFAttributesSetLivenessConfidence(attributes, 91));
  K_OK(KFAttributesSetNfiq(attributes, nfiqVersion2, 50));
  K_OK(KFAttributesSetNfiq2Metrics(attributes, {1, 2, 3}));
  K_OK(KBiometricAttributesSetStatus(attributes, KBiometricStatus::Ok));
  Notices notices(attributes);
  attributes->isUpdating = true;
  K_OK(KFAttributesSetBoundingRect(attributes, {10, 20, 30, 40}));
  EXPECT_EQ(notices.Take(), "BoundingRect ");
  attributes->isUpdating = false;
  K_OK(KFAttributesSetRotation(attributes, 90));
  EXPECT_EQ(notices.Take(),
            "Rotation Template PatternClass PatternClassConfidence Nfiq2Metrics LivenessConfidence Status ");
  EXPECT_EQ(attributes->record, nullptr);
  EXPECT_EQ(attributes->nfiq2, kbqUnknown);
  EXPECT_EQ(attributes->boundingRect, (KRect{10, 20, 30, 40}));

  KUInt8 score;  // the record may be somebody else's as well
  EXPECT_EQ(record->patternClass, KFPatternClass::Whorl);
  K_OK(KFRecordGetNfiq(record, nfiqVersion2, &score));
  EXPECT_EQ(score, 50);
}

TEST(KFAttributesTest, OnlyFreeOnesChangeWhatTheyAre) {
  const KRef<KFAttributes> attributes = NewAttributes(KFPosition::LeftThumb);
  const KRef<KFRecord> record = NewRecord();
  K_OK(KFAttributesSetTemplate(attributes, record));
  K_OK(KFAttributesSetPosition(attributes, KFPosition::RightRing));
  K_OK(KFAttributesSetImpressionType(attributes, KFImpressionType::LiveScanRolled));
  EXPECT_EQ(record->position, KFPosition::RightRing);
  EXPECT_EQ(record->impressionType, KFImpressionType::LiveScanRolled);
  K_FAILS("-10 value is invalid (value)", KFAttributesSetPosition(attributes, KFPosition(17)));
  const KRef<KFinger> finger = NewFinger();
  K_OK(KFrictionRidgeAddObject(finger, attributes));
  K_FAILS("-7 Can not change owned attributes position",
          KFAttributesSetPosition(attributes, KFPosition::RightThumb));
  K_FAILS("-7 Can not change owned attributes impression",
          KFAttributesSetImpressionType(attributes, KFImpressionType::LiveScanPlain));
  K_OK(KFrictionRidgeClearObjects(finger));
  K_OK(KFAttributesSetPosition(attributes, KFPosition::RightThumb));
}

TEST(KFAttributesTest, ValuesAreHeldAgainstTheirRules) {
  KRef<KFAttributes> attributes;
  const char* const incompatible =
      "-10 The specified position is not compatible with the specified impressionType";
  K_FAILS(incompatible, KFAttributesCreateInternal(KFImpressionType::LiveScanRolled,
                                                   KFPosition::PlainRightFourFingers, attributes.Out()));
  K_FAILS(incompatible, KFAttributesCreateInternal(KFImpressionType::LiveScanPalm, KFPosition::RightThumb,
                                                   attributes.Out()));
  K_FAILS(
      "-10 The specified position is not supported (it is not finger or palm) (position)",
      KFAttributesCreateInternal(KFImpressionType::LiveScanPlain, KFPosition::PlainThumbs, attributes.Out()));
  attributes = NewAttributes(KFPosition::RightThenar, KFImpressionType::LiveScanPalm);
  K_FAILS("-16 value is an invalid enum value (value)",
          KFAttributesSetPatternClass(attributes, KFPatternClass::Whorl));
  K_FAILS("-12 value is out of range (value)", KFAttributesSetLivenessConfidence(attributes, 101));
  K_FAILS("-10 Invalid NFIQ1 score", KFAttributesSetNfiq(attributes, nfiqVersion1, 50));
  K_FAILS("-10 Invalid NFIQ2 minor version", KFAttributesSetNfiq(attributes, nfiqVersion2 + 1, 50));
  K_OK(KBiometricAttributesSetStatus(attributes, KBiometricStatus::ObjectMissing));
  K_OK(KBiometricAttributesSetStatus(attributes, KBiometricStatus::Ok));
  EXPECT_EQ(attributes->status, KBiometricStatus::ObjectMissing);
}
