// A numbered field of a record: one subfield or more.

#pragma once

#include "standards/ansinist/records/ANSubField.h"
#include "standards/iso/common/BdifChildren.h"

enum : KInt32 {
  anLengthField = 1,
  anIdcField = 2,
  anContentField = 3,
  anWidthField = 6,   // of pictures in tagged records
  anHeightField = 7,  // the same
  anDataField = 999
};

struct ANField final : KObject {
  KWeakReference owner;  // the record
  KInt32 number = 0;
  KRef<KString> header;  // what stands before the colon: "14.022"
  KRef<KString> name;    // of the element that it was in XML, if it is the users' own
  BdifChildren<ANSubField> subFields;

  ANTexts& Items() const { return subFields[0]->items; }  // of the first subfield
  bool IsEmpty() const;                                   // of one empty item
  KInt64 Length() const;                                  // as it is written, with the separators
  KResult Grow(KInt64 growth);  // asks the record before a change: the last that can fail
  KResult Close() override;
  KResult GetOwner(HKObject* phOwner) override;
};
using HANField = ANField*;
K_DECLARE_TYPE(ANField);

KResult ANFieldCreate(KInt32 number, const KText& header, const KText& value, HANField* phField);

KResult ANFieldGetNumber(HANField hField, KInt32* pValue);
KResult ANFieldGetHeader(HANField hField, HKString* phValue);
KResult ANFieldGetName(HANField hField, HKString* phValue);
KResult ANFieldGetValue(HANField hField, HKString* phValue);  // the only item of all; NULL: there are more

KResult ANFieldGetSubFieldCount(HANField hField, KInt32* pValue);
KResult ANFieldGetSubFieldEx(HANField hField, KInt32 index, HANSubField* phSubField);
KResult ANFieldGetSubFieldCapacity(HANField hField, KInt32* pValue);
KResult ANFieldSetSubFieldCapacity(HANField hField, KInt32 value);

// The items of the only subfield.
KResult ANFieldGetItemCount(HANField hField, KInt32* pValue);  // 0 when there are more subfields
KResult ANFieldGetItemN(HANField hField, KInt32 index, HKString* phValue);
KResult ANFieldGetItemCapacity(HANField hField, KInt32* pValue);
KResult ANFieldSetItemCapacity(HANField hField, KInt32 value);

// What the record keeps up itself is refused.
KResult ANFieldCheckReadOnly(HANField hField);
KResult ANFieldSetValue(HANField hField, const KText& value);
KResult ANFieldSetItemN(HANField hField, KInt32 index, const KText& value);
KResult ANFieldAddItemN(HANField hField, const KText& value, KInt32* pIndex = nullptr);
KResult ANFieldInsertItemN(HANField hField, KInt32 index, const KText& value);
KResult ANFieldRemoveItemAt(HANField hField, KInt32 index);
KResult ANFieldRemoveItemRange(HANField hField, KInt32 index, KInt32 count);
KResult ANFieldRemoveSubFieldAt(HANField hField, KInt32 index);
KResult ANFieldRemoveSubFieldRange(HANField hField, KInt32 index, KInt32 count);

// The same for the records' own code.
KResult ANFieldInsertSubFieldCore(HANField hField, KInt32 index, HANSubField hSubField);
KResult ANFieldRemoveSubFieldRangeInternal(HANField hField, KInt32 index, KInt32 count);
