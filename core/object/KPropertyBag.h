// Values by their names, in the order in which they came: the properties that an object got at run time, or
// the arguments of a call.

#pragma once

#include <vector>

#include "core/object/KNameValuePair.h"

struct KPropertyBag final : KObject {
  std::vector<KNameValuePair> entries;

  KResult Clone(HKObject* phClone) override;
  KResult GetPropertyValue(HKString hName, HKValue* phValue) override;
  KResult SetPropertyValue(HKString hName, HKValue hValue) override;
  KResult ResetPropertyValue(HKString hName) override;
  KResult AddRuntimeMembers(KDescriptors* pDescriptors) override;
};
using HKPropertyBag = KPropertyBag*;
K_DECLARE_TYPE(KPropertyBag);

KResult KPropertyBagCreate(HKPropertyBag* phBag);
KResult KPropertyBagGetCount(HKPropertyBag hBag, KInt32* pValue);
KResult KPropertyBagGetEntry(HKPropertyBag hBag, KInt32 index, KNameValuePair* pValue);

KResult KPropertyBagTryGetW(HKPropertyBag hBag, const KText& name, HKValue* phValue, KBoolean* pFound);
KResult KPropertyBagGetW(HKPropertyBag hBag, const KText& name, HKValue* phValue);  // fails without it
KResult KPropertyBagSetW(HKPropertyBag hBag, const KText& name, HKValue hValue);
KResult KPropertyBagAddW(HKPropertyBag hBag, const KText& name, HKValue hValue);  // refused when it is there
KResult KPropertyBagRemoveW(HKPropertyBag hBag, const KText& name);               // or isn't there
