#include "biometrics/samples/KMatchingResult.h"

static constexpr KMember properties[] = {
    KPropertyOf<KMatchingResultGetMatchingDetails>(u"MatchingDetails"),
    KPropertyOf<KMatchingResultGetId>(u"Id"),
    KPropertyOf<KMatchingResultGetSubject>(u"Subject"),
};

K_OBJECT_TYPE(KMatchingResult, KObject, .properties = properties, .ownerTypeOf = KSubjectTypeOf)

KResult KMatchingResult::GetOwner(HKObject* phOwner) {
  *phOwner = subject.Get().Detach();
  return 0;
}

KResult KMatchingResultCreate(HKObject hMatchingDetails, void* pData, HKMatchingResult* phResult) {
  K_NOT_NULL(phResult);
  K_TRY(KCreate(phResult));
  (*phResult)->matchingDetails = hMatchingDetails;
  (*phResult)->data = pData;
  return 0;
}

KResult KMatchingResultGetMatchingDetails(HKMatchingResult hMatchingResult, HKObject* phValue) {
  K_GET(hMatchingResult, matchingDetails, phValue);
}
KResult KMatchingResultGetId(HKMatchingResult hMatchingResult, HKString* phValue) {
  K_GET(hMatchingResult, id, phValue);
}

KResult KMatchingResultGetSubject(HKMatchingResult hMatchingResult, HKSubject* phValue) {
  K_NOT_NULL(hMatchingResult);
  K_NOT_NULL(phValue);
  *phValue = static_cast<HKSubject>(hMatchingResult->subject.Get().Detach());
  return 0;
}

KResult KMatchingResultSetSubject(HKMatchingResult hMatchingResult, HKSubject hSubject) {
  K_NOT_NULL(hMatchingResult);
  K_NOT_NULL(hSubject);
  K_TRY(KSubjectGetId(hSubject, hMatchingResult->id.Out()));
  const KResult result = hMatchingResult->subject.Set(hSubject);
  return result < 0 ? result : KResult(0);
}
