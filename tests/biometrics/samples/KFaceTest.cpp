#include "biometrics/samples/KFace.h"

#include "tests/biometrics/samples/Samples.h"

namespace {

KRef<KLTemplate> NewTemplate(std::initializer_list<KUInt8> qualities) {
  KRef<KLTemplate> result;
  EXPECT_EQ(KLTemplateCreateEx(0, result.Out()), 0);
  for (const KUInt8 quality : qualities) {
    KRef<KLRecord> record;
    EXPECT_EQ(KLRecordCreateEx(0, record.Out()), 0);
    record->quality = quality;
    EXPECT_EQ(KLTemplateAddRecordEx(result, record), 0);
  }
  return result;
}

KRef<KLAttributes> NewFound() {  // a face with something of everything
  KRef<KLAttributes> face;
  EXPECT_EQ(KLAttributesCreate(face.Out()), 0);
  const KLFeaturePoint point{1024, 5, 6, 70};
  EXPECT_EQ(KLAttributesSetBoundingRect(face, {10, 20, 30, 40}), 0);
  EXPECT_EQ(KLAttributesSetRightEyeCenter(face, {450, 15, 30, 80}), 0);
  EXPECT_EQ(KLAttributesSetNoseTip(face, {403, 20, 35, 80}), 0);
  EXPECT_EQ(KLAttributesAddFeaturePoint(face, &point), 0);
  EXPECT_EQ(KLAttributesAddInternalFeaturePoint(face, &point), 0);
  EXPECT_EQ(KLAttributesSetTemplate(face, NewTemplate({77, 12})), 0);
  EXPECT_EQ(KLAttributesSetThumbnail(face, NewImage()), 0);
  EXPECT_EQ(KLAttributesSetSharpness(face, 60), 0);
  EXPECT_EQ(KLAttributesSetAge(face, 33), 0);
  EXPECT_EQ(KLAttributesSetHatConfidence(face, 255), 0);
  EXPECT_EQ(KLAttributesSetGender(face, KGender::Female), 0);
  EXPECT_EQ(KLAttributesSetLivenessScore(face, 200), 0);
  EXPECT_EQ(KLAttributesSetIcaoWarnings(face, KIcaoWarnings::Blink), 0);
  return face;
}

}  // namespace

TEST(KFaceTest, WhatWasFoundGoesWithTheImage) {
  KRef<KFace> face;
  K_OK(KFaceCreate(face.Out()));
  K_OK(KFaceSetImage(face, NewImage()));
  K_OK(KFaceSetIsTokenImage(face, true));
  const KRef<KLAttributes> found = NewFound();
  K_OK(KFaceAddObject(face, found));
  KRef<KObject> owner;
  K_OK(KObjectGetOwner(found, owner.Out()));
  EXPECT_EQ(owner, face);
  Notices notices(face);
  K_OK(KFaceSetImage(face, face->image.Get()));
  EXPECT_EQ(notices.Take(), "");
  K_OK(KFaceSetImage(face, NewImage()));
  EXPECT_EQ(notices.Take(), "Image reset IsTokenImage ");
  EXPECT_EQ(face->objects.count, 0);
}

TEST(KFaceTest, AChildLosesItsImageWithTheTemplatesEyes) {
  KRef<KSubject> subject;
  KRef<KFace> group, child;
  K_OK(KSubjectCreate(subject.Out()));
  for (KRef<KFace>* face : {&group, &child}) {
    K_OK(KFaceCreate(face->Out()));
    K_OK(KFaceSetImage(*face, NewImage()));
    K_OK(KSubjectAddBiometric(subject, *face));
  }
  const KRef<KLAttributes> found = NewFound();
  K_OK(KFaceAddObject(group, found));
  K_OK(KBiometricAttributesSetChild(found, child, true));
  K_FAILS("-7 Can not set template for this attribute", KLAttributesSetTemplate(found, NewTemplate({1})));
  K_OK(KLAttributesSetLeftEyeCenter(found, {449, 1, 2, 3}));
  EXPECT_EQ(found->child.Get(), nullptr);
  EXPECT_EQ(child->image.Get(), nullptr);
  EXPECT_EQ(subject->biometrics.count, 1);
}

TEST(KLAttributesTest, ANewPoseEmptiesWhatWasDerived) {
  const KRef<KLAttributes> face = NewFound();
  EXPECT_EQ(face->quality, 77);
  Notices notices(face);
  K_OK(KLAttributesSetYaw(face, 0));
  K_OK(KLAttributesSetMouthCenter(face, {615, 20, 45, 90}));
  EXPECT_EQ(notices.Take(), "MouthCenter ");
  face->isUpdating = true;
  K_OK(KLAttributesSetRoll(face, 3));
  K_OK(KLAttributesSetLeftEyeCenter(face, {449, 25, 30, 80}));
  EXPECT_EQ(notices.Take(), "Roll LeftEyeCenter ");
  face->isUpdating = false;
  K_OK(KLAttributesSetYaw(face, 10));
  EXPECT_EQ(notices.Take(),
            "Yaw Sharpness Age HatConfidence LivenessScore Template Quality Thumbnail IcaoWarnings ");
  EXPECT_EQ(face->featurePoints.count, 0);
  EXPECT_EQ(face->internalFeaturePoints.count, 1);
  EXPECT_EQ(face->operationsDone, KBiometricOperations::None);
  EXPECT_EQ(face->gender, KGender::Female);
  EXPECT_EQ(face->rightEyeCenter.x, 15);
  EXPECT_EQ(face->boundingRect.height, 40);

  K_OK(KLAttributesResetDerived(face, true));
  EXPECT_EQ(notices.Take(), "RightEyeCenter LeftEyeCenter NoseTip MouthCenter Yaw Roll BoundingRect ");
  EXPECT_EQ(face->rightEyeCenter, (KLFeaturePoint{450, 0, 0, 254}));
  EXPECT_EQ(face->bothEyesCenter, (KLFeaturePoint{1092, 0, 0, 254}));
}

TEST(KLAttributesTest, OtherEyesMakeOnlyTheTemplateVoid) {
  const KRef<KLAttributes> face = NewFound();
  Notices notices(face);
  K_OK(KLAttributesSetBothEyesCenter(face, {1092, 20, 30, 80}));
  EXPECT_EQ(notices.Take(), "BothEyesCenter Template Quality Thumbnail ");
  EXPECT_EQ(face->operationsDone, KBiometricOperations::None);
  EXPECT_EQ(face->age, 33);
  EXPECT_EQ(face->featurePoints.count, 1);
}

TEST(KLAttributesTest, ACopyKeepsWhatWasFound) {
  const KRef<KLAttributes> face = NewFound();
  KRef<KLAttributes> copy, estimate;
  K_OK(KLAttributesCreate(copy.Out()));
  K_OK(KLAttributesCreate(estimate.Out()));
  Notices copyNotices(copy), estimateNotices(estimate);
  for (int i = 0; i < 2; i++) {  // the second one changes nothing
    K_OK(KLAttributesCopyFrom(copy, face, false));
    K_OK(KLAttributesCopyFrom(estimate, face, true));
    K_OK(KLAttributesCopyFrom(face, face, false));
  }
  EXPECT_EQ(copyNotices.Take(),
            "Quality BoundingRect RightEyeCenter NoseTip LivenessScore Sharpness IcaoWarnings Gender Age "
            "HatConfidence ");
  EXPECT_EQ(estimateNotices.Take(), "Gender Age HatConfidence ");
  EXPECT_EQ(copy->faceTemplate, nullptr);
  EXPECT_EQ(copy->thumbnail, nullptr);
  ASSERT_EQ(copy->featurePoints.count, 1);
  EXPECT_EQ(copy->featurePoints[0].x, 5);
  EXPECT_EQ(face->featurePoints.count, 1);
}

TEST(KLAttributesTest, ExtractionStartsAnewForAnotherPlaceOrImage) {
  const KRef<KLAttributes> face = NewFound();
  const KRef<KImage> image = NewImage();
  const KLFeaturePoint point{1025, 7, 8, 70};
  const auto isKept = [&](auto change) {
    EXPECT_EQ(KLAttributesCheckWorkingData(face, false), 0);
    EXPECT_EQ(KBiometricAttributesSetQuality(face, 50), 0);
    face->workingData.templateCrop = image;
    change();
    EXPECT_EQ(KLAttributesCheckWorkingData(face, false), 0);
    EXPECT_EQ(face->workingData.templateCrop != nullptr, face->quality == 50);
    return face->quality == 50;
  };
  K_OK(KLAttributesCheckWorkingData(face, false));
  EXPECT_EQ(face->quality, 77);  // that came with the template
  K_OK(KLAttributesSetOriginalImage(face, image, nullptr));
  EXPECT_TRUE(isKept([&] { K_OK(KLAttributesSetOriginalImage(face, image, nullptr)); }));
  EXPECT_TRUE(isKept([&] { K_OK(KLAttributesSetNoseTip(face, {403, 1, 1, 1})); }));
  EXPECT_FALSE(isKept([&] { K_OK(KLAttributesSetOriginalImage(face, NewImage(), image)); }));
  EXPECT_FALSE(isKept([&] { K_OK(KLAttributesSetMouthCenter(face, {615, 2, 2, 2})); }));
  EXPECT_FALSE(isKept([&] { K_OK(KLAttributesAddFeaturePoint(face, &point)); }));
  EXPECT_FALSE(isKept([&] { K_OK(KLAttributesRemoveFeaturePointAt(face, 0)); }));
  const KRef<KLAttributes> other = NewFound();
  K_OK(KLAttributesCopyFrom(face, other, false));
  K_OK(KLAttributesCheckWorkingData(face, false));
  EXPECT_EQ(face->quality, 77);  // which was copied
  EXPECT_EQ(face->workingData.templateCrop, nullptr);
  face->isUpdating = true;
  EXPECT_FALSE(isKept([&] { K_OK(KLAttributesSetRightEyeCenter(face, {450, 3, 3, 3})); }));
}

TEST(KLAttributesTest, ValuesAreHeldAgainstTheirRules) {
  const KRef<KLAttributes> face = NewFound();
  K_FAILS("-12 value is out of range (value)", KLAttributesSetSharpness(face, 101));
  K_FAILS("-11 hTemplate is NULL (hTemplate)", KLAttributesSetTemplate(face, nullptr));
  K_OK(KLAttributesSetTemplate(face, NewTemplate({180})));
  EXPECT_EQ(face->quality, kbqUnknown);
  K_OK(KLAttributesSetTemplate(face, NewTemplate({})));
  EXPECT_EQ(face->quality, kbqUnknown);
  Notices notices(face);
  K_OK(KLAttributesSetLivenessTargetYaw(face, 1e-8f));
  EXPECT_EQ(notices.Take(), "");
  EXPECT_EQ(face->livenessTargetYaw, 0);
}
