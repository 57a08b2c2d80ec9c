#include "core/object/KPropertyBag.h"

#include <algorithm>

#include "core/object/KTypeDescriptor.h"

static auto Find(KPropertyBag& bag, const KText& name) {
  const std::u16string_view text = KStringViewW(name);
  return std::ranges::find_if(bag.entries,
                              [=](const auto& entry) { return KStringViewW(entry.name) == text; });
}

K_OBJECT_TYPE(KPropertyBag, KObject)

KResult KPropertyBag::Clone(HKObject* phClone) {
  KRef<KPropertyBag> clone;
  K_TRY(KCreate(clone.Out()));
  clone->entries = entries;
  *phClone = clone.Detach();
  return 0;
}

KResult KPropertyBag::GetPropertyValue(HKString hName, HKValue* phValue) {
  KBoolean isFound;
  return KPropertyBagTryGetW(this, hName, phValue, &isFound);
}

KResult KPropertyBag::SetPropertyValue(HKString hName, HKValue hValue) {
  return KPropertyBagSetW(this, hName, hValue);
}

KResult KPropertyBag::ResetPropertyValue(HKString hName) { return KPropertyBagRemoveW(this, hName); }

KResult KPropertyBag::AddRuntimeMembers(KDescriptors* pDescriptors) {
  for (const auto& [name, value] : entries)
    if (value && value->valueType)  // nothing tells the type of a missing value
      K_TRY(KNamedPropertyDescriptorCreate(name, value->valueType, value->attributes | KAttributes::Public,
                                           pDescriptors->properties.emplace_back().Out()));
  return 0;
}

KResult KPropertyBagCreate(HKPropertyBag* phBag) { return KCreate(phBag); }

KResult KPropertyBagGetCount(HKPropertyBag hBag, KInt32* pValue) {
  K_NOT_NULL(hBag);
  K_NOT_NULL(pValue);
  *pValue = KInt32(hBag->entries.size());
  return 0;
}

KResult KPropertyBagGetEntry(HKPropertyBag hBag, KInt32 index, KNameValuePair* pValue) {
  K_NOT_NULL(hBag);
  K_INDEX(index, KInt32(hBag->entries.size()));
  K_NOT_NULL(pValue);
  *pValue = hBag->entries[KSizeType(index)];
  return 0;
}

KResult KPropertyBagTryGetW(HKPropertyBag hBag, const KText& name, HKValue* phValue, KBoolean* pFound) {
  K_NOT_NULL(hBag);
  K_NOT_NULL(phValue);
  K_NOT_NULL(pFound);
  const auto entry = Find(*hBag, name);
  *pFound = entry != hBag->entries.end();
  *phValue = nullptr;
  return *pFound ? KCopyOut(entry->value, phValue) : KResult(0);
}

KResult KPropertyBagGetW(HKPropertyBag hBag, const KText& name, HKValue* phValue) {
  KBoolean isFound;
  K_TRY(KPropertyBagTryGetW(hBag, name, phValue, &isFound));
  return isFound ? KResult(0) : KErrorReportW(keKeyNotFound, nullptr, u"name");
}

KResult KPropertyBagSetW(HKPropertyBag hBag, const KText& name, HKValue hValue) {
  K_NOT_NULL(hBag);
  const auto entry = Find(*hBag, name);
  if (entry == hBag->entries.end()) return KPropertyBagAddW(hBag, name, hValue);
  entry->value = hValue;
  return 0;
}

KResult KPropertyBagAddW(HKPropertyBag hBag, const KText& name, HKValue hValue) {
  K_NOT_NULL(hBag);
  K_ARGUMENT(!KStringIsNullOrEmpty(name), name, keArgument, "is NULL or an empty string");
  K_ARGUMENT(Find(*hBag, name) == hBag->entries.end(), name, keArgument, "is already in the KPropertyBag");
  KNameValuePair entry{.value = KRef(hValue)};
  K_TRY(KStringGet(name, entry.name.Out()));
  hBag->entries.push_back(std::move(entry));
  return 0;
}

KResult KPropertyBagRemoveW(HKPropertyBag hBag, const KText& name) {
  K_NOT_NULL(hBag);
  const auto entry = Find(*hBag, name);
  if (entry != hBag->entries.end()) hBag->entries.erase(entry);
  return 0;
}
