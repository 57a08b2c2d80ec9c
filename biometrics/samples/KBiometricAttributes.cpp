#include "biometrics/samples/KBiometricAttributes.h"

namespace {

KResult TakeOutOfSubject(HKBiometricAttributes hAttributes, HKBiometric hChild) {
  KRef<KObject> sample, subject, childsSubject;
  K_TRY(KObjectGetOwner(hAttributes, sample.Out()));
  if (sample) K_TRY(KObjectGetOwner(sample, subject.Out()));
  K_TRY(KObjectGetOwner(hChild, childsSubject.Out()));
  if (!subject || subject != childsSubject) return 0;
  KResult result = hChild->DropContent();
  KKeepFirst(result, KSubjectRemoveBiometric(static_cast<HKSubject>(HKObject(subject)), hChild));
  return result;
}

constexpr KMember properties[] = {
    KPropertyOf<KBiometricAttributesGetBiometricType>(u"BiometricType"),
    KPropertyOf<KBiometricAttributesGetStatus, KBiometricAttributesSetStatus>(u"Status"),
    KFieldOf<&KBiometricAttributes::operationsDone>(u"OperationsDone"),
    KPropertyOf<KBiometricAttributesGetQuality, KBiometricAttributesSetQuality>(u"Quality")
        .Default(kbqUnknown),
    KPropertyOf<KBiometricAttributesGetDetectionConfidence, KBiometricAttributesSetDetectionConfidence>(
        u"DetectionConfidence")
        .Default(kbqUnknown),
    KPropertyOf<KBiometricAttributesGetChild>(u"Child"),
    KPropertyOf<KBiometricAttributesGetChildSubject>(u"ChildSubject"),
    KFieldOf<&KBiometricAttributes::isUpdating>(u"IsUpdating"),
};

}  // namespace

K_OBJECT_TYPE(KBiometricAttributes, KObject, .properties = properties, .ownerTypeOf = KBiometricTypeOf)

KResult KBiometricAttributes::Close() {
  KResult result = KBiometricAttributesRemoveChild(this, false);
  KKeepFirst(result, KObject::Close());
  return result;
}

KResult KBiometricAttributes::GetOwner(HKObject* phOwner) {
  *phOwner = owner.Get().Detach();
  return 0;
}

KResult KBiometricAttributesInit(HKBiometricAttributes hAttributes, KBiometricType biometricType) {
  K_NOT_NULL(hAttributes);
  K_VALID_ENUM(biometricType);
  hAttributes->biometricType = biometricType;
  hAttributes->quality = kbqUnknown;
  return 0;
}

KResult KBiometricAttributesReset(HKBiometricAttributes hAttributes) {
  K_NOT_NULL(hAttributes);
  const KRef<KSubject> childSubject = hAttributes->childSubject.Get();
  hAttributes->operationsDone = KBiometricOperations::None;
  KResult result = KBiometricAttributesSetStatus(hAttributes, KBiometricStatus::None);
  KKeepFirst(result, KBiometricAttributesSetQuality(hAttributes, kbqUnknown));
  KKeepFirst(result, KBiometricAttributesSetDetectionConfidence(hAttributes, kbqUnknown));
  KKeepFirst(result, KBiometricAttributesRemoveChild(hAttributes, true));
  hAttributes->childSubject.Exchange(nullptr);
  if (childSubject) KKeepFirst(result, KObjectOnPropertyChangedW(hAttributes, u"ChildSubject"));
  return result;
}

KResult KBiometricAttributesGetBiometricType(HKBiometricAttributes hAttributes, KBiometricType* pValue) {
  K_GET(hAttributes, biometricType, pValue);
}
KResult KBiometricAttributesGetStatus(HKBiometricAttributes hAttributes, KBiometricStatus* pValue) {
  K_GET(hAttributes, status, pValue);
}
KResult KBiometricAttributesGetQuality(HKBiometricAttributes hAttributes, KUInt8* pValue) {
  K_GET(hAttributes, quality, pValue);
}
KResult KBiometricAttributesGetDetectionConfidence(HKBiometricAttributes hAttributes, KUInt8* pValue) {
  K_GET(hAttributes, detectionConfidence, pValue);
}
KResult KBiometricAttributesGetOperations(HKBiometricAttributes hAttributes, KBiometricOperations* pValue) {
  K_GET(hAttributes, operationsDone, pValue);
}
KResult KBiometricAttributesGetChild(HKBiometricAttributes hAttributes, HKBiometric* phValue) {
  K_GET(hAttributes, child, phValue);
}
KResult KBiometricAttributesGetChildSubject(HKBiometricAttributes hAttributes, HKSubject* phValue) {
  K_GET(hAttributes, childSubject, phValue);
}

KResult KBiometricAttributesSetStatus(HKBiometricAttributes hAttributes, KBiometricStatus value) {
  K_NOT_NULL(hAttributes);
  K_VALID_ENUM(value);
  if (hAttributes->status == KBiometricStatus::ObjectMissing) return 0;
  return KSet(hAttributes, hAttributes->status, value, u"Status");
}

KResult KBiometricAttributesSetQuality(HKBiometricAttributes hAttributes, KUInt8 value) {
  K_NOT_NULL(hAttributes);
  K_VALID_QUALITY(value);
  return KSet(hAttributes, hAttributes->quality, value, u"Quality");
}

KResult KBiometricAttributesSetDetectionConfidence(HKBiometricAttributes hAttributes, KUInt8 value) {
  K_NOT_NULL(hAttributes);
  K_VALID_QUALITY(value);
  return KSet(hAttributes, hAttributes->detectionConfidence, value, u"DetectionConfidence");
}

KResult KBiometricAttributesSetOperations(HKBiometricAttributes hAttributes, KBiometricOperations value) {
  K_NOT_NULL(hAttributes);
  hAttributes->operationsDone = value;
  return 0;
}

KResult KBiometricAttributesAddOperations(HKBiometricAttributes hAttributes, KBiometricOperations value) {
  K_NOT_NULL(hAttributes);
  return KBiometricAttributesSetOperations(hAttributes, hAttributes->operationsDone | value);
}

KResult KBiometricAttributesSetChild(HKBiometricAttributes hAttributes, HKBiometric hChild,
                                     KBoolean setParent) {
  K_NOT_NULL(hAttributes);
  if (!hChild) return KErrorReportW(keNullReference);
  if (hAttributes->child.Get() == hChild) return 0;
  K_TRY(KBiometricCheckHoldsNot(hChild, hAttributes));
  KResult result = KBiometricAttributesRemoveChild(hAttributes, true);
  const KResult isNewParent = setParent ? hChild->parentObject.Set(hAttributes) : KResult(0);
  KKeepFirst(result, isNewParent);
  KKeepFirst(result, KSet(hAttributes, hAttributes->child, hChild, u"Child"));
  if (isNewParent > 0) KKeepFirst(result, KObjectOnPropertyChangedW(hChild, u"ParentObject"));
  return result;
}

KResult KBiometricAttributesSetChildSubject(HKBiometricAttributes hAttributes, HKSubject hSubject) {
  K_NOT_NULL(hAttributes);
  return KSet(hAttributes, hAttributes->childSubject, hSubject, u"ChildSubject");
}

KResult KBiometricAttributesRemoveChild(HKBiometricAttributes hAttributes, KBoolean removeFromSubject) {
  K_NOT_NULL(hAttributes);
  const KRef<KBiometric> child = hAttributes->child.Exchange(nullptr);
  if (!child) return 0;
  hAttributes->childSubject.Exchange(nullptr);
  KResult result = 0;
  if (child->parentObject.Unset(hAttributes)) result = KObjectOnPropertyChangedW(child, u"ParentObject");
  if (removeFromSubject) KKeepFirst(result, TakeOutOfSubject(hAttributes, child));
  return result;
}
