#include "biometrics/fingers/palms/KFPalmExtractionTask.h"

#include "biometrics/model/KFRecordStorage.h"
#include "biometrics/samples/KFinger.h"
#include "biometrics/samples/KPalm.h"
#include "tests/biometrics/fingers/enrolment/KFTestExtraction.h"
#include "tests/biometrics/model/Records.h"

namespace {

KRef<KPalm> NewPalm(HKImage hImage, KFPosition position = KFPosition::RightFullPalm) {
  KRef<KPalm> palm;
  EXPECT_EQ(KPalmCreate(palm.Out()), 0);
  EXPECT_EQ(KFrictionRidgeSetPosition(palm, position), 0);
  EXPECT_EQ(KFrictionRidgeSetImage(palm, hImage), 0);
  return palm;
}

std::string Extract(HKFrictionRidge hSample, const KFPalmExtractionParams& params = {}) {
  KRef<KTask> task;
  return KFCreatePalmExtractionTask(&params, hSample, task.Out()) < 0 ? KTestLastError() : KFTestRun(task);
}

HKFAttributes AttributesOf(HKFrictionRidge hSample) { return KFAttributesOf(hSample->objects[0]); }

}  // namespace

TEST(KFPalmExtractionTaskTest, MakesATemplateOfAPalm) {
  const KRef<KImage> image = KFTestOnPaper(*KFTestDrawnPrint(), 1700, 700, 900, 150);
  KFTestModels models;
  EXPECT_EQ(Extract(NewPalm(image)), "-10 Fingers model file is missing");
  KFTestAddModels(models);
  struct Case {
    KFPosition position;
    KFPalmExtractionParams params;
    bool isCropped;
  };
  for (const Case& c : {Case{KFPosition::RightFullPalm, {}, false},
                        {KFPosition::RightFullPalm, {.returnImages = true}, false},
                        {KFPosition::LeftThenar, {.templateSize = KTemplateSize::Large, .crop = true}, true},
                        {KFPosition::LeftWritersPalm, {.returnImages = true}, true}}) {
    const KRef<KPalm> palm = NewPalm(image, c.position);
    ASSERT_EQ(Extract(palm, c.params), "");
    ASSERT_EQ(palm->status, KBiometricStatus::Ok);
    const KFAttributes& attributes = *AttributesOf(palm);
    ASSERT_TRUE(attributes.record);
    EXPECT_TRUE(attributes.fromExtractor);
    const KRef<KFRecord> record = LoadWith(KFRecordCreateFromMemory, Save(attributes.record));
    EXPECT_EQ(record->position, c.position);
    EXPECT_EQ(record->impressionType, KFImpressionType::LiveScanPalm);
    EXPECT_EQ(record->width, 1700);
    EXPECT_EQ(record->quality, attributes.quality);
    EXPECT_GT(record->subRecords[0]->minutiae.count, 500);
    KInt32 left = 1700;
    for (const KFMinutia& m : record->subRecords[0]->minutiae) left = std::min<KInt32>(left, m.x);
    EXPECT_EQ(left > 800, c.isCropped) << left;
    const KRef<KImage> binarized = palm->binarizedImage.Get();
    ASSERT_EQ(binarized != nullptr, c.params.returnImages);
    if (binarized) EXPECT_EQ(binarized->width, 1700);
    EXPECT_FALSE(palm->ridgeSkeletonImage.Get());
  }
}

TEST(KFPalmExtractionTaskTest, SaysWhyThereIsNoTemplate) {
  KFTestModels models;
  KFTestAddModels(models);
  const KRef<KImage> image = KFTestDrawnPrint();
  const auto statusOf = [&](const KFPalmExtractionParams& params) {
    const KRef<KPalm> palm = NewPalm(image);
    EXPECT_EQ(Extract(palm, params), "");
    EXPECT_EQ(AttributesOf(palm)->status, palm->status);
    EXPECT_EQ(AttributesOf(palm)->record != nullptr, palm->status == KBiometricStatus::Ok);
    return palm->status;
  };
  EXPECT_EQ(statusOf({.qualityThreshold = 100}), KBiometricStatus::BadObject);
  EXPECT_EQ(statusOf({.extractorDistanceThreshold = 100000}), KBiometricStatus::TooFewFeatures);
  EXPECT_EQ(statusOf({.minimalMinutiaCount = 1, .extractorDistanceThreshold = 100000}), KBiometricStatus::Ok);

  for (const KUInt32 side : {1, 31, 400}) {  // nothing that could be cut out
    const KRef<KPalm> blank = NewPalm(KFTestNewImage(side, 400, 500, 255), KFPosition::LeftWritersPalm);
    EXPECT_EQ(Extract(blank, {.returnImages = true}), "");
    EXPECT_EQ(blank->status, side < 32 ? KBiometricStatus::TooFewFeatures : KBiometricStatus::Ok);
  }

  EXPECT_EQ(Extract(NewPalm(nullptr)), "-11 hImage is NULL");
  KRef<KFinger> finger;
  K_OK(KFingerCreate(finger.Out()));
  K_OK(KFrictionRidgeSetImpressionType(finger, KFImpressionType::Other));
  K_OK(KFrictionRidgeSetPosition(finger, KFPosition::RightIndex));
  EXPECT_EQ(Extract(finger),
            "-10 The specified impressionType is non-palm and the specified hExtractor is palm");
  EXPECT_EQ(finger->objects.count, 0);
}

TEST(KFPalmExtractionTaskTest, LeavesMissingFingersAlone) {
  KFTestModels models;
  KFTestAddModels(models);
  const KRef<KPalm> palm = NewPalm(KFTestDrawnPrint());
  KRef<KFAttributes> missing;
  K_OK(KFAttributesCreateInternal(KFImpressionType::LiveScanPlain, KFPosition::RightIndex, missing.Out()));
  missing->status = KBiometricStatus::ObjectMissing;
  K_OK(KFrictionRidgeAddObject(palm, missing));
  for (int i = 0; i < 2; i++) {
    EXPECT_EQ(Extract(palm), "");
    ASSERT_EQ(palm->objects.count, 2);
    EXPECT_FALSE(missing->record);
    EXPECT_TRUE(KFAttributesOf(palm->objects[1])->record);
  }
}

TEST(KFPalmExtractionTaskTest, BringsTemplatesUpToDate) {
  KFTestModels models;
  KFTestAddModels(models);
  const KRef<KPalm> palm = NewPalm(KFTestDrawnPrint());
  ASSERT_EQ(Extract(palm), "");
  const KRef<KFRecord> record = AttributesOf(palm)->record;
  const Bytes before = Save(record);
  record->subRecords[0]->minutiae[0].quality = 1;
  record->g = 7;
  record->requiresUpdate = true;
  ASSERT_EQ(Extract(palm), "");
  EXPECT_EQ(AttributesOf(palm)->record, record);
  EXPECT_FALSE(record->requiresUpdate);
  EXPECT_EQ(record->g, 7);
  record->g = 255;
  EXPECT_EQ(Save(record), before);
  record->requiresUpdate = true;
  ASSERT_EQ(Extract(palm, {.extractMinutiaG = false}), "");
  EXPECT_EQ(record->subRecords[0]->minutiae[0].g, 255);
  record->requiresUpdate = true;
  record->width++;
  EXPECT_EQ(Extract(palm), "-10 Image size and template do not match");
}
