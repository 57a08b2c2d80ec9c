#include "biometrics/samples/KFrictionRidge.h"

#include "biometrics/model/KFTemplate.h"
#include "biometrics/samples/KPalm.h"
#include "tests/biometrics/samples/Samples.h"

namespace {

std::vector<KInt32> PositionsOf(HKFrictionRidge hSample) {
  std::vector<KInt32> positions;
  for (const KRef<KBiometricAttributes>& object : hSample->objects)
    positions.push_back(KInt32(KFAttributesOf(object)->position));
  return positions;
}

}  // namespace

TEST(KFrictionRidgeTest, ASlapsObjectsFollowItsPosition) {
  const KRef<KFinger> slap = NewSlap();
  const KRef<KFRecord> record = NewRecord();
  K_OK(KFRecordSetPosition(record, KFPosition::RightIndex));
  K_OK(KFAttributesSetTemplate(ObjectOf(slap), record));
  Notices ofSlap(slap), ofObject(ObjectOf(slap)), ofRecord(record);
  K_OK(KFrictionRidgeSetPosition(slap, KFPosition::PlainLeftFourFingers));
  EXPECT_EQ(PositionsOf(slap), (std::vector<KInt32>{10, 9, 8, 7}));
  EXPECT_EQ(record->position, KFPosition::LeftLittle);
  EXPECT_EQ(ofSlap.Take(), "Position ");
  EXPECT_EQ(ofObject.Take(), "Position ");
  EXPECT_EQ(ofRecord.Take(), "Position ");

  K_OK(KFrictionRidgeSetPosition(slap, KFPosition::PlainLeftFourFingers));
  EXPECT_EQ(ofSlap.Take(), "");
  slap->isUpdating = true;
  K_OK(KFrictionRidgeSetPosition(slap, KFPosition::RightThumb));
  EXPECT_EQ(PositionsOf(slap), (std::vector<KInt32>{10, 9, 8, 7}));
  slap->isUpdating = false;
  K_OK(KFrictionRidgeSetPosition(slap, KFPosition::PlainRightFourFingers));
  EXPECT_EQ(ofSlap.Take(), "Position Position reset ");
  EXPECT_EQ(slap->objects.count, 0);
}

TEST(KFrictionRidgeTest, ObjectsFollowTheImpressionTypeWhileThePositionSuitsIt) {
  const KRef<KFinger> slap = NewSlap();
  K_OK(KFrictionRidgeSetImpressionType(slap, KFImpressionType::LiveScanOpticalContactPlain));
  EXPECT_EQ(ObjectOf(slap, 3)->impressionType, KFImpressionType::LiveScanOpticalContactPlain);
  K_OK(KFrictionRidgeSetImpressionType(slap, KFImpressionType::LiveScanRolled));  // nobody rolls four fingers
  EXPECT_EQ(slap->objects.count, 0);
}

TEST(KFrictionRidgeTest, FingersAndPalmsTakeTheirOwnKind) {
  KRef<KPalm> palm;
  K_OK(KPalmCreate(palm.Out()));
  const KRef<KFinger> finger = NewFinger();
  const char* const invalid = "-16 value is an invalid enum value (value)";
  K_FAILS(invalid, KFrictionRidgeSetPosition(palm, KFPosition::RightThumb));
  K_FAILS(invalid, KFrictionRidgeSetPosition(finger, KFPosition::RightThenar));
  K_FAILS(invalid, KFrictionRidgeSetImpressionType(palm, KFImpressionType::LiveScanPlain));
  K_FAILS(invalid, KFrictionRidgeSetImpressionType(finger, KFImpressionType::LiveScanPalm));
  K_FAILS(invalid, KFrictionRidgeAddPossiblePosition(finger, KFPosition::PlainThumbs));
  K_OK(KFrictionRidgeAddObject(palm, NewAttributes(KFPosition::UnknownPalm, KFImpressionType::LiveScanPalm)));
  K_OK(KFrictionRidgeSetPosition(palm, KFPosition::RightThenar));
  EXPECT_EQ(PositionsOf(palm), (std::vector<KInt32>{32}));
}

TEST(KFrictionRidgeTest, ANewImageShowsSomethingElse) {
  const KRef<KFinger> finger = NewSlap();
  finger->internalObject = NewImage();
  K_OK(KBiometricSetStatus(finger, KBiometricStatus::Ok));
  K_OK(KFrictionRidgeSetBinarizedImage(finger, NewImage()));
  K_OK(KFrictionRidgeSetRidgeSkeletonImage(finger, NewImage()));
  K_OK(KFingerSetTipsWarning(finger, true));
  K_OK(KFingerSetUnnaturalHandGeometryConfidence(finger, 70));
  Notices notices(finger);
  const KRef<KImage> image = NewImage();
  K_OK(KBiometricSetHasMoreSamples(finger, true));
  K_OK(KFrictionRidgeSetImage(finger, image));
  EXPECT_EQ(notices.Take(), "HasMoreSamples Image ");
  K_OK(KBiometricSetHasMoreSamples(finger, false));
  K_OK(KFrictionRidgeSetImage(finger, image));
  EXPECT_EQ(notices.Take(), "HasMoreSamples ");
  EXPECT_EQ(finger->objects.count, 4);
  K_OK(KFrictionRidgeSetImage(finger, nullptr));
  EXPECT_EQ(notices.Take(),
            "Image reset Status BinarizedImage RidgeSkeletonImage TipsWarning "
            "UnnaturalHandGeometryConfidence ");
  EXPECT_EQ(finger->internalObject, nullptr);
}

// A listener that fails must not leave what was found in the old image with the new one.
TEST(KFrictionRidgeTest, AFailingListenerStopsNoChange) {
  const KRef<KFinger> slap = NewSlap();
  const KPropertyChangedProc fail = [](HKObject, HKString, void*) {
    return KErrorReportW(keFailed, u"busy");
  };
  K_OK(KObjectAddPropertyChangedCallback(slap, fail, nullptr));
  K_FAILS("-1 busy", KFrictionRidgeSetImage(slap, NewImage()));
  EXPECT_EQ(slap->objects.count, 0);
}

TEST(KFrictionRidgeTest, IsMadeOfARecord) {
  for (const bool isPalm : {false, true}) {
    const KRef<KFRecord> record = NewRecord(isPalm);
    const KFPosition position = isPalm ? KFPosition::RightThenar : KFPosition::LeftRing;
    K_OK(KFRecordSetPosition(record, position));
    K_OK(KFRecordSetQuality(record, 61));
    KRef<KFrictionRidge> sample;
    K_OK(KFrictionRidgeCreateFromRecord(nullptr, record, sample.Out()));
    EXPECT_EQ(dynamic_cast<HKPalm>(static_cast<HKFrictionRidge>(sample)) != nullptr, isPalm);
    EXPECT_EQ(sample->position, position);
    EXPECT_EQ(sample->status, KBiometricStatus::Ok);
    const KRef<KFAttributes> object = ObjectOf(sample);
    EXPECT_EQ(object->record, record);
    EXPECT_EQ(object->quality, 61);
    EXPECT_EQ(object->biometricType, sample->biometricType);
    EXPECT_EQ(object->operationsDone, KBiometricOperations::CreateTemplate);
  }
}

TEST(KFrictionRidgeTest, IsReadyWithATemplate) {
  const KRef<KFinger> finger = NewFinger(KFPosition::RightThumb);
  const HKFrictionRidge samples[] = {finger, finger, nullptr};
  KBoolean areReady;
  K_OK(KFrictionRidgeAreReady(samples, 2, &areReady));
  EXPECT_FALSE(areReady);
  K_OK(KFrictionRidgeAddObject(finger, NewAttributes(KFPosition::RightThumb)));
  K_OK(KFrictionRidgeAreReady(samples, 2, &areReady));
  EXPECT_FALSE(areReady);
  K_OK(KFAttributesSetTemplate(ObjectOf(finger), NewRecord()));
  K_OK(KFrictionRidgeAreReady(samples, 2, &areReady));
  EXPECT_TRUE(areReady);

  const KRef<KFinger> besideMissing = NewFinger(KFPosition::RightThumb);
  const KRef<KFAttributes> missing = NewAttributes(KFPosition::RightThumb);
  K_OK(KBiometricAttributesSetStatus(missing, KBiometricStatus::ObjectMissing));
  K_OK(KFrictionRidgeAddObject(besideMissing, missing));
  const HKFrictionRidge hBesideMissing = besideMissing;
  K_OK(KFrictionRidgeAreReady(&hBesideMissing, 1, &areReady));
  EXPECT_FALSE(areReady);
  K_OK(KFrictionRidgeAddObject(besideMissing, ObjectOf(finger)));
  K_OK(KFrictionRidgeAreReady(&hBesideMissing, 1, &areReady));
  EXPECT_TRUE(areReady);
  K_FAILS("-11 hFrictionRidge is NULL (hFrictionRidge)", KFrictionRidgeAreReady(samples, 3, &areReady));
}
