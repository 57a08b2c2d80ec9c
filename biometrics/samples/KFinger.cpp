#include "biometrics/samples/KFinger.h"

static constexpr KMethod constructors[] = {KMethodOf<KFingerCreate>(u"KFingerCreate")};

static constexpr KMember properties[] = {
    KFieldOf<&KFinger::segmenterWarningMask>(u"SegmenterWarningMask").Hidden(),
    KPropertyOf<KFingerGetWrongHandWarning, KFingerSetWrongHandWarning>(u"WrongHandWarning"),
    KPropertyOf<KFingerGetTipsWarning, KFingerSetTipsWarning>(u"TipsWarning"),
    KPropertyOf<KFingerGetUnnaturalHandGeometryWarning, KFingerSetUnnaturalHandGeometryWarning>(
        u"UnnaturalHandGeometryWarning"),
    KPropertyOf<KFingerGetUnnaturalHandGeometryConfidence, KFingerSetUnnaturalHandGeometryConfidence>(
        u"UnnaturalHandGeometryConfidence"),
};

K_OBJECT_TYPE(KFinger, KFrictionRidge, .constructors = constructors, .properties = properties,
              .ownerTypeOf = KSubjectTypeOf)

KResult KFinger::ClearDerivedData() {
  KResult result = KFrictionRidge::ClearDerivedData();
  KKeepFirst(result, KFingerSetWrongHandWarning(this, false));
  KKeepFirst(result, KFingerSetTipsWarning(this, false));
  KKeepFirst(result, KFingerSetUnnaturalHandGeometryWarning(this, false));
  KKeepFirst(result, KFingerSetUnnaturalHandGeometryConfidence(this, 0));
  return result;
}

KResult KFingerCreate(HKFinger* phFinger) {
  K_NOT_NULL(phFinger);
  return KCreate(phFinger);
}

#define K_FINDING(Name, field, Type)                                                          \
  KResult KFingerGet##Name(HKFinger hFinger, Type* pValue) { K_GET(hFinger, field, pValue); } \
  KResult KFingerSet##Name(HKFinger hFinger, Type value) {                                    \
    K_NOT_NULL(hFinger);                                                                      \
    return KSet(hFinger, hFinger->field, value, u"" #Name);                                   \
  }
K_FINDING(WrongHandWarning, wrongHandWarning, KBoolean)
K_FINDING(TipsWarning, tipsWarning, KBoolean)
K_FINDING(UnnaturalHandGeometryWarning, unnaturalHandGeometryWarning, KBoolean)
K_FINDING(UnnaturalHandGeometryConfidence, unnaturalHandGeometryConfidence, KUInt8)
