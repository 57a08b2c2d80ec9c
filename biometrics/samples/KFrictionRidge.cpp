#include "biometrics/samples/KFrictionRidge.h"

#include "biometrics/samples/KFinger.h"
#include "biometrics/samples/KPalm.h"

namespace {

constexpr KInt32 maxFingerCount = 4;  // of one image

bool Accepts(const KFrictionRidge& sample, KFPosition value) {
  return sample.biometricType == KBiometricType::Finger
             ? KFPositionIsValidFinger(value)
             : sample.biometricType == KBiometricType::Palm && KFPositionIsPalm(value);
}

bool Accepts(const KFrictionRidge& sample, KFImpressionType value) {
  return sample.biometricType == KBiometricType::Finger
             ? KFImpressionTypeIsValidFinger(value)
             : sample.biometricType == KBiometricType::Palm && KFImpressionTypeIsPalm(value);
}

KResult PartCount(KFPosition position) { return KFPositionGetParts(position, nullptr, 0, nullptr, 0); }

// The objects are the fingers of the position in their order, or all parts of the palm.
KResult LabelObjects(HKFrictionRidge hFrictionRidge) {
  const KFPosition position = hFrictionRidge->position;
  const bool isPalm = KFPositionIsPalm(position);
  KFPosition fingers[maxFingerCount];
  const KResult fingerCount =
      isPalm ? KResult(0) : KFPositionGetParts(position, nullptr, 0, fingers, maxFingerCount);
  K_TRY(fingerCount);
  KListOf<KRef<KBiometricAttributes>> objects;
  K_TRY(KBiometricCopyObjects(hFrictionRidge, &objects));
  for (KInt32 i = 0; i < objects.count && (isPalm || i < fingerCount); i++)
    K_TRY(KFAttributesSetPositionInternal(KFAttributesOf(objects[i]), isPalm ? position : fingers[i]));
  return 0;
}

KResult RetypeObjects(HKFrictionRidge hFrictionRidge) {
  KListOf<KRef<KBiometricAttributes>> objects;
  K_TRY(KBiometricCopyObjects(hFrictionRidge, &objects));
  for (HKBiometricAttributes object : objects)
    K_TRY(KFAttributesSetImpressionTypeInternal(KFAttributesOf(object), hFrictionRidge->impressionType));
  return 0;
}

constexpr KMember properties[] = {
    KPropertyOf<KFrictionRidgeGetImage, KFrictionRidgeSetImage>(u"Image"),
    KPropertyOf<KFrictionRidgeGetBinarizedImage, KFrictionRidgeSetBinarizedImage>(u"BinarizedImage"),
    KPropertyOf<KFrictionRidgeGetRidgeSkeletonImage, KFrictionRidgeSetRidgeSkeletonImage>(
        u"RidgeSkeletonImage")
        .Hidden(),
    KPropertyOf<KFrictionRidgeGetPosition, KFrictionRidgeSetPosition>(u"Position"),
    KPropertyOf<KFrictionRidgeGetImpressionType, KFrictionRidgeSetImpressionType>(u"ImpressionType"),
};
constexpr KCollectionMember collections[] = {
    K_SAMPLE_OBJECTS_OF(KFrictionRidge),
    K_POSSIBLE_POSITIONS_OF(KFrictionRidge),
};

}  // namespace

K_OBJECT_TYPE(KFrictionRidge, KBiometric, .properties = properties, .collections = collections,
              .ownerTypeOf = KSubjectTypeOf)
K_SAMPLE_OBJECTS(KFrictionRidge, hFrictionRidge, KFAttributes)
K_POSSIBLE_POSITIONS(KFrictionRidge, hFrictionRidge)

KResult KFrictionRidge::ClearDerivedData() {
  KResult result = KBiometric::ClearDerivedData();
  KKeepFirst(result, KFrictionRidgeSetBinarizedImage(this, nullptr));
  KKeepFirst(result, KFrictionRidgeSetRidgeSkeletonImage(this, nullptr));
  return result;
}

KResult KFrictionRidgeCreateFromRecord(HKImage hImage, HKFRecord hRecord, HKFrictionRidge* phFrictionRidge) {
  K_NOT_NULL(hRecord);
  K_NOT_NULL(phFrictionRidge);
  KRef<KFAttributes> attributes;
  K_TRY(KFAttributesCreateInternal(hRecord->impressionType, hRecord->position, attributes.Out()));
  K_TRY(KFAttributesSetTemplate(attributes, hRecord));
  attributes->status = KBiometricStatus::Ok;
  attributes->operationsDone = KBiometricOperations::CreateTemplate;
  KRef<KFrictionRidge> sample;
  K_TRY(KCreateAs(hRecord->IsPalm() ? KPalmTypeOf : KFingerTypeOf, sample.Out()));
  sample->position = hRecord->position;
  sample->impressionType = hRecord->impressionType;
  sample->image.Exchange(hImage);
  sample->status = KBiometricStatus::Ok;
  K_TRY(KFrictionRidgeAddObject(sample, attributes));
  *phFrictionRidge = sample.Detach();
  return 0;
}

KResult KFrictionRidgeGetImage(HKFrictionRidge hFrictionRidge, HKImage* phValue) {
  K_GET(hFrictionRidge, image, phValue);
}
KResult KFrictionRidgeGetBinarizedImage(HKFrictionRidge hFrictionRidge, HKImage* phValue) {
  K_GET(hFrictionRidge, binarizedImage, phValue);
}
KResult KFrictionRidgeGetRidgeSkeletonImage(HKFrictionRidge hFrictionRidge, HKImage* phValue) {
  K_GET(hFrictionRidge, ridgeSkeletonImage, phValue);
}
KResult KFrictionRidgeGetPosition(HKFrictionRidge hFrictionRidge, KFPosition* pValue) {
  K_GET(hFrictionRidge, position, pValue);
}
KResult KFrictionRidgeGetImpressionType(HKFrictionRidge hFrictionRidge, KFImpressionType* pValue) {
  K_GET(hFrictionRidge, impressionType, pValue);
}

KResult KFrictionRidgeSetImage(HKFrictionRidge hFrictionRidge, HKImage hImage) {
  K_NOT_NULL(hFrictionRidge);
  return KBiometricSetContent(hFrictionRidge, hFrictionRidge->image, hImage, u"Image");
}

KResult KFrictionRidgeSetBinarizedImage(HKFrictionRidge hFrictionRidge, HKImage hImage) {
  K_NOT_NULL(hFrictionRidge);
  return KSet(hFrictionRidge, hFrictionRidge->binarizedImage, hImage, u"BinarizedImage");
}

KResult KFrictionRidgeSetRidgeSkeletonImage(HKFrictionRidge hFrictionRidge, HKImage hImage) {
  K_NOT_NULL(hFrictionRidge);
  return KSet(hFrictionRidge, hFrictionRidge->ridgeSkeletonImage, hImage, u"RidgeSkeletonImage");
}

KResult KFrictionRidgeSetPosition(HKFrictionRidge hFrictionRidge, KFPosition value) {
  K_NOT_NULL(hFrictionRidge);
  K_ARGUMENT(Accepts(*hFrictionRidge, value), value, keArgumentEnum, "is an invalid enum value");
  if (value == hFrictionRidge->position) return 0;
  const bool isKept = PartCount(value) == PartCount(hFrictionRidge->position) &&
                      KFPositionIsCompatibleWithImpressionType(value, hFrictionRidge->impressionType);
  KResult result = KSet(hFrictionRidge, hFrictionRidge->position, value, u"Position");
  if (!hFrictionRidge->isUpdating)
    KKeepFirst(result, isKept ? LabelObjects(hFrictionRidge) : hFrictionRidge->ClearDerivedData());
  return result;
}

KResult KFrictionRidgeSetImpressionType(HKFrictionRidge hFrictionRidge, KFImpressionType value) {
  K_NOT_NULL(hFrictionRidge);
  K_ARGUMENT(Accepts(*hFrictionRidge, value), value, keArgumentEnum, "is an invalid enum value");
  if (value == hFrictionRidge->impressionType) return 0;
  const bool isKept = KFImpressionTypesAreCompatible(hFrictionRidge->impressionType, value) &&
                      KFPositionIsCompatibleWithImpressionType(hFrictionRidge->position, value);
  KResult result = KSet(hFrictionRidge, hFrictionRidge->impressionType, value, u"ImpressionType");
  if (!hFrictionRidge->isUpdating)
    KKeepFirst(result, isKept ? RetypeObjects(hFrictionRidge) : hFrictionRidge->ClearDerivedData());
  return result;
}

KResult KFrictionRidgeAreReady(const HKFrictionRidge* arhSources, KInt32 sourceCount, KBoolean* pReady) {
  if (sourceCount != 0) K_NOT_NULL(arhSources);
  K_NOT_NEGATIVE(sourceCount);
  K_NOT_NULL(pReady);
  bool areReady = true;
  for (HKFrictionRidge hFrictionRidge : std::span(arhSources, KSizeType(sourceCount))) {
    K_NOT_NULL(hFrictionRidge);
    const KMonitorGuard guard(hFrictionRidge->lock);
    const auto pFirst =  // missing fingers have no template
        std::ranges::find_if(hFrictionRidge->objects, [](const KRef<KBiometricAttributes>& object) {
          return object->status != KBiometricStatus::ObjectMissing;
        });
    areReady &= pFirst != hFrictionRidge->objects.end() && KFAttributesOf(*pFirst)->record != nullptr;
  }
  *pReady = areReady;
  return 0;
}
