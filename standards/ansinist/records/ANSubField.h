// A part of a field: its items, which are texts. There is always one at least.

#pragma once

#include <memory>

#include "core/object/KType.h"
#include "standards/ansinist/records/ANText.h"

struct ANSubFieldNames {  // in XML, of a subfield that is the users' own
  KRef<KString> element;  // NULL: it has none of its own
  ANTexts items;          // of the elements around each item within; or none at all
};
struct ANSubField final : KObject {
  KWeakReference owner;  // the field
  ANTexts items;
  std::unique_ptr<ANSubFieldNames> names;  // files have millions of subfields, and few have names

  KInt64 Length() const;  // as it is written, with the separators
  KResult GetOwner(HKObject* phOwner) override;
};
using HANSubField = ANSubField*;
K_DECLARE_TYPE(ANSubField);

KResult ANSubFieldCreate(const KText& value, HANSubField* phSubField);

KResult ANSubFieldGetItemCount(HANSubField hSubField, KInt32* pValue);
KResult ANSubFieldGetItemN(HANSubField hSubField, KInt32 index, HKString* phValue);
KResult ANSubFieldGetItemCapacity(HANSubField hSubField, KInt32* pValue);
KResult ANSubFieldSetItemCapacity(HANSubField hSubField, KInt32 value);
KResult ANSubFieldGetName(HANSubField hSubField, HKString* phValue);
KResult ANSubFieldGetValue(HANSubField hSubField, HKString* phValue);  // the only item; NULL: there are more

// What the record keeps up itself is refused.
KResult ANSubFieldSetItemN(HANSubField hSubField, KInt32 index, const KText& value);
KResult ANSubFieldAddItemN(HANSubField hSubField, const KText& value, KInt32* pIndex = nullptr);
KResult ANSubFieldInsertItemN(HANSubField hSubField, KInt32 index, const KText& value);
KResult ANSubFieldRemoveItemAt(HANSubField hSubField, KInt32 index);
KResult ANSubFieldRemoveItemRange(HANSubField hSubField, KInt32 index, KInt32 count);
KResult ANSubFieldSetValue(HANSubField hSubField, const KText& value);

// In XML, a subfield of the users' own fields is an element of that name, and an item one of its type: a
// name, or a path of names. Where there are more of them, each needs its own.
KResult ANSubFieldSetName(HANSubField hSubField, const KText& name);
KResult ANSubFieldSetItemType(HANSubField hSubField, KInt32 index, const KText& type);
bool ANIsElementPath(const KText& path);

// The same for the records' own code. Either all of a change happens, with the record's length, or none.
KResult ANSubFieldSetItemCore(HANSubField hSubField, KInt32 index, const KText& value);
KResult ANSubFieldInsertItemCore(HANSubField hSubField, KInt32 index, const KText& value);
KResult ANSubFieldExchangeItems(HANSubField hSubField, ANTexts& items);  // the old ones are handed back
KResult ANSubFieldRemoveItemRangeCore(HANSubField hSubField, KInt32 index, KInt32 count);
