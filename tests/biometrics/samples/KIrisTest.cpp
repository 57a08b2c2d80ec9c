#include "biometrics/samples/KIris.h"

#include "tests/biometrics/model/IrisRecords.h"
#include "tests/biometrics/samples/Samples.h"

namespace {

using Measure = KEAttributes::Measure;

KRef<KEAttributes> NewEye(KEPosition position) {
  KRef<KEAttributes> eye;
  EXPECT_EQ(KEAttributesCreate(position, eye.Out()), 0);
  return eye;
}

KRef<KIris> NewIris(KEPosition position) {
  KRef<KIris> iris;
  EXPECT_EQ(KIrisCreate(iris.Out()), 0);
  EXPECT_EQ(KIrisSetPosition(iris, position), 0);
  EXPECT_EQ(KIrisAddObject(iris, NewEye(KEPosition::Unknown)), 0);
  if (KEPositionIsBoth(position)) EXPECT_EQ(KIrisAddObject(iris, NewEye(KEPosition::Unknown)), 0);
  return iris;
}

std::vector<KEPosition> EyesOf(HKIris hIris) {
  std::vector<KEPosition> positions;
  for (HKBiometricAttributes object : hIris->objects) positions.push_back(KEAttributesOf(object)->position);
  return positions;
}

std::string heard;
KResult Hear(HKObject, const KCollectionChange* pChange, void*) {
  heard += std::to_string(KInt32(pChange->action)) + ':' +
           std::to_string(std::max(pChange->newIndex, pChange->oldIndex)) + ' ';
  return 0;
}

}  // namespace

TEST(KIrisTest, FindingsGoWithTheImage) {
  const KRef<KIris> iris = NewIris(KEPosition::Left);
  K_OK(KBiometricSetHasMoreSamples(iris, true));
  K_OK(KIrisSetImage(iris, NewImage()));
  EXPECT_EQ(iris->objects.count, 1);
  K_OK(KBiometricSetHasMoreSamples(iris, false));
  K_OK(KBiometricSetStatus(iris, KBiometricStatus::Ok));
  Notices notices(iris);
  K_OK(KIrisSetImage(iris, NewImage()));
  EXPECT_EQ(notices.Take(), "Image reset Status ");
  EXPECT_EQ(iris->objects.count, 0);
}

TEST(KIrisTest, ItsEyesFollowWhileTheyAreAsMany) {
  const KRef<KIris> one = NewIris(KEPosition::Unknown), both = NewIris(KEPosition::Both);
  K_OK(KIrisSetPosition(one, KEPosition::Left));
  EXPECT_EQ(EyesOf(one), std::vector{KEPosition::Left});
  K_OK(KIrisSetPosition(one, KEPosition::Both));
  EXPECT_EQ(one->objects.count, 0);
  K_OK(KIrisSetPosition(both, KEPosition::Right));
  EXPECT_EQ(both->objects.count, 0);
  K_FAILS("-16 value is an invalid enum value (value)", KIrisSetPosition(both, KEPosition(4)));
  K_FAILS("-16 value is an invalid enum value (value)", KIrisSetImageType(both, KEImageType(4)));
}

TEST(KIrisTest, AChildLosesItsImageAndItsSubject) {
  const KRef<KIris> iris = NewIris(KEPosition::Both), child = NewIris(KEPosition::Right);
  KRef<KSubject> subject;
  K_OK(KSubjectCreate(subject.Out()));
  for (HKIris sample : {HKIris(iris), HKIris(child)}) K_OK(KSubjectAddBiometric(subject, sample));
  K_OK(KIrisSetImage(child, NewImage()));
  K_OK(KBiometricAttributesSetChild(iris->objects[0], child, true));
  K_OK(KEAttributesSetCropRect(KEAttributesOf(iris->objects[0]), {1, 2, 3, 4}));
  EXPECT_EQ(child->image.Get(), nullptr);
  EXPECT_EQ(subject->biometrics.count, 1);
}

TEST(KEAttributesTest, AnotherPlaceShowsSomethingElse) {
  const KRef<KEAttributes> eye = NewEye(KEPosition::Left);
  const KRef<KERecord> record = NewIrisRecord(false);
  const KPoint point{3, 4};
  K_OK(KEAttributesSetTemplate(eye, record));
  K_OK(KEAttributesAddInnerBoundaryPoint(eye, &point));
  K_OK(KEAttributesAddOuterBoundaryPoint(eye, &point));
  K_OK(KEAttributesSetSharpness(eye, 70));
  K_OK(KEAttributesSetInterlace(eye, 255));
  K_OK(KBiometricAttributesSetStatus(eye, KBiometricStatus::Ok));
  heard.clear();
  K_OK(KEAttributesAddInnerBoundaryPointsCollectionChangedCallback(eye, Hear, nullptr));
  Notices notices(eye);
  K_OK(KEAttributesSetCropRect(eye, {10, 20, 300, 200}));
  EXPECT_EQ(notices.Take(), "CropRect Template Quality Sharpness Interlace Status ");
  EXPECT_EQ(heard, "");
  EXPECT_EQ(eye->record, nullptr);
  EXPECT_EQ(eye->operationsDone, KBiometricOperations::None);
  EXPECT_EQ(eye->inner.points.count + eye->outer.points.count, 0);
  EXPECT_TRUE(std::ranges::all_of(eye->measures, [](KUInt8 value) { return value == kbqUnknown; }));
  EXPECT_EQ(record->quality, 81);  // it may be somebody else's as well

  K_OK(KEAttributesSetSharpness(eye, 70));
  K_OK(KEAttributesSetCropRect(eye, {10, 20, 300, 200}));
  EXPECT_EQ(eye->measures[Measure::Sharpness], 70);
  eye->isUpdating = true;
  K_OK(KEAttributesSetBoundingRect(eye, {1, 2, 3, 4}));
  EXPECT_EQ(eye->measures[Measure::Sharpness], 70);
}

TEST(KEAttributesTest, TheirTemplateIsOfTheEye) {
  const KRef<KERecord> record = NewIrisRecord(false);
  const KRef<KEAttributes> eye = NewEye(KEPosition::Right);
  K_FAILS("-11 hValue is NULL (hValue)", KEAttributesSetTemplate(eye, nullptr));
  K_FAILS("-7 Can not set template for this attribute: positions does not match",
          KEAttributesSetTemplate(eye, record));
  K_OK(KEAttributesSetPosition(eye, KEPosition::Left));
  Notices notices(eye);
  for (int i = 0; i < 2; i++) {
    eye->operationsDone = KBiometricOperations::None;
    K_OK(KEAttributesSetTemplate(eye, record));
    EXPECT_EQ(eye->operationsDone, KBiometricOperations::CreateTemplate);
  }
  EXPECT_EQ(notices.Take(), "Template Quality ");
  K_OK(KEAttributesSetPosition(eye, KEPosition::Right));
  EXPECT_EQ(record->position, KEPosition::Right);

  const KRef<KIris> iris = NewIris(KEPosition::Right);
  K_OK(KIrisAddObject(iris, eye));
  K_FAILS("-7 Can not set template for this attribute", KEAttributesSetTemplate(eye, record));
  K_FAILS("-7 Can not change attribute position because attributes are already owned by another object",
          KEAttributesSetPosition(eye, KEPosition::Left));
  K_OK(KIrisClearObjects(iris));
  K_OK(KBiometricAttributesAddOperations(eye, KBiometricOperations::Segment));
  K_FAILS("-7 Can not set template for this attribute", KEAttributesSetTemplate(eye, record));
  K_OK(KEAttributesAttachTemplate(eye, NewIrisRecord(true)));
  K_OK(KEAttributesAttachTemplate(eye, nullptr));
  EXPECT_EQ(eye->quality, kbqUnknown);
}

TEST(KEAttributesTest, AreOfOneEyeAndTakeSoundMeasures) {
  KRef<KEAttributes> eye;
  K_FAILS("-10 The specified position is not the eye (position)",
          KEAttributesCreate(KEPosition::Both, eye.Out()));
  K_FAILS("-16 position is an invalid enum value (position)", KEAttributesCreate(KEPosition(4), eye.Out()));
  K_OK(KEAttributesCreateEx(eye.Out()));
  K_FAILS("-10 The specified position is not the eye (value)",
          KEAttributesSetPosition(eye, KEPosition::Both));
  K_OK(KEAttributesSetGrayScaleUtilisation(eye, 20));
  K_FAILS("-12 value is out of range (value)", KEAttributesSetGrayScaleUtilisation(eye, 21));
  K_OK(KEAttributesSetMarginAdequacy(eye, 100));
  K_FAILS("-12 value is out of range (value)", KEAttributesSetMarginAdequacy(eye, 101));
  K_OK(KEAttributesSetIrisRadius(eye, 201));
  EXPECT_EQ(eye->measures[Measure::IrisRadius], 201);
}

TEST(KEAttributesTest, ListenersHearOfEachPoint) {
  const KRef<KEAttributes> eye = NewEye(KEPosition::Left);
  const KPoint a{1, 2}, b{3, 4};
  KInt32 index, capacity;
  KBoolean isAvailable;
  K_OK(KEAttributesGetOuterBoundaryPointCapacity(eye, &capacity));
  EXPECT_EQ(capacity, 32);
  heard.clear();
  K_OK(KEAttributesAddOuterBoundaryPointsCollectionChangedCallback(eye, Hear, nullptr));
  K_OK(KEAttributesGetIsOuterBoundaryAvailable(eye, &isAvailable));
  EXPECT_FALSE(isAvailable);
  K_OK(KEAttributesAddOuterBoundaryPoint(eye, &a, &index));
  EXPECT_EQ(index, 0);
  K_OK(KEAttributesInsertOuterBoundaryPoint(eye, 1, &eye->outer.points[0]));
  K_OK(KEAttributesSetOuterBoundaryPoint(eye, 1, &b));
  K_OK(KEAttributesGetIsOuterBoundaryAvailable(eye, &isAvailable));
  EXPECT_TRUE(isAvailable);
  K_FAILS("-12 index is out of range (index)", KEAttributesRemoveOuterBoundaryPointAt(eye, 2));
  K_OK(KEAttributesRemoveOuterBoundaryPointAt(eye, 0));
  EXPECT_EQ(eye->outer.points[0], b);
  for (int i = 0; i < 2; i++) K_OK(KEAttributesClearOuterBoundaryPoints(eye));
  EXPECT_EQ(heard, "0:0 0:1 2:1 1:0 4:-1 ");
  EXPECT_EQ(eye->inner.points.count, 0);
}
