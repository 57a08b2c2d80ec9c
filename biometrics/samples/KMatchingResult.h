// Somebody whom an identification found: who it is, and how alike they are.

#pragma once

#include "biometrics/samples/KSubject.h"

struct KMatchingResult final : KObject {
  KRef<KObject> matchingDetails;
  void* data = nullptr;  // the caller's
  KRef<KString> id;
  KWeakReference subject;

  KResult GetOwner(HKObject* phOwner) override;
};
using HKMatchingResult = KMatchingResult*;
K_DECLARE_TYPE(KMatchingResult);

KResult KMatchingResultCreate(HKObject hMatchingDetails, void* pData, HKMatchingResult* phResult);

KResult KMatchingResultGetMatchingDetails(HKMatchingResult hMatchingResult, HKObject* phValue);
KResult KMatchingResultGetId(HKMatchingResult hMatchingResult, HKString* phValue);
KResult KMatchingResultGetSubject(HKMatchingResult hMatchingResult, HKSubject* phValue);  // NULL once it ends
KResult KMatchingResultSetSubject(HKMatchingResult hMatchingResult, HKSubject hSubject);
