#include "standards/ansinist/records/ANField.h"

#include "core/services/lists/KCollection.h"
#include "standards/ansinist/records/ANRecord.h"

namespace {

KRef<ANRecord> RecordOf(const ANField& field) {
  return KRef(static_cast<HANRecord>(static_cast<HKObject>(field.owner.Get())));
}

template <class... P, class... A>
KResult OnOnlySubField(HANField hField, KResult (*operation)(HANSubField, P...), A&&... arguments) {
  K_NOT_NULL(hField);
  if (hField->subFields.count != 1)
    return KErrorReportW(keInvalidOperation, u"Field contains more than one subfield");
  return operation(hField->subFields[0], arguments...);
}
KResult ChangeOnlySubField(HANField hField, auto operation, auto&&... arguments) {
  K_TRY(ANFieldCheckReadOnly(hField));
  return OnOnlySubField(hField, operation, arguments...);
}

constexpr KMember properties[] = {
    KPropertyOf<ANFieldGetNumber>(u"Number"),
    KPropertyOf<ANFieldGetHeader>(u"Header"),
    KPropertyOf<ANFieldGetName>(u"Name"),
    KPropertyOf<ANFieldGetValue, ANFieldSetValue>(u"Value"),
};
constexpr KCollectionMember collections[] = {
    KCollectionOf<ANFieldGetSubFieldCount, ANFieldGetSubFieldEx, ANFieldGetSubFieldCapacity,
                  ANFieldSetSubFieldCapacity, nullptr, nullptr, ANFieldRemoveSubFieldAt>(u"SubFields"),
    KCollectionOf<ANFieldGetItemCount, ANFieldGetItemN, ANFieldGetItemCapacity, ANFieldSetItemCapacity,
                  KCollectionPut<ANFieldSetItemN, ANField, HKString>,
                  KCollectionPut<ANFieldInsertItemN, ANField, HKString>, ANFieldRemoveItemAt>(u"Items"),
};
constexpr KMethod constructors[] = {KMethodOf<ANFieldCreate>(u"ANFieldCreate")};

}  // namespace

K_OBJECT_TYPE(ANField, KObject, .constructors = constructors, .properties = properties,
              .collections = collections, .ownerTypeOf = ANRecordTypeOf)

bool ANField::IsEmpty() const {
  return subFields.count == 1 && Items().count == 1 && KStringIsNullOrEmpty(Items()[0]);
}
KInt64 ANField::Length() const {
  KInt64 length = KInt64(KStringViewA(header).size()) + 1;
  for (const KRef<ANSubField>& subField : subFields) length += subField->Length();
  return length;
}
KResult ANField::Grow(KInt64 growth) {
  const KRef<ANRecord> record = RecordOf(*this);
  if (!record) return 0;
  K_TRY(record->Grow(growth));
  record->MarkChanged(number);
  return 0;
}
KResult ANField::Close() {
  KResult result = subFields.Leave(0, subFields.count);
  KKeepFirst(result, KObject::Close());
  return result;
}
KResult ANField::GetOwner(HKObject* phOwner) {
  *phOwner = owner.Get().Detach();
  return 0;
}

KResult ANFieldCreate(KInt32 number, const KText& header, const KText& value, HANField* phField) {
  K_NOT_NULL(phField);
  KRef<ANField> created;
  KRef<ANSubField> subField;
  K_TRY(KCreate(created.Out()));
  created->number = number;
  K_TRY(KStringGet(header, created->header.Out()));
  K_TRY(ANSubFieldCreate(value, subField.Out()));
  K_TRY(ANFieldInsertSubFieldCore(created, 0, subField));
  *phField = created.Detach();
  return 0;
}

KResult ANFieldGetNumber(HANField hField, KInt32* pValue) { K_GET(hField, number, pValue); }
KResult ANFieldGetHeader(HANField hField, HKString* phValue) { K_GET(hField, header, phValue); }
KResult ANFieldGetName(HANField hField, HKString* phValue) { K_GET(hField, name, phValue); }
KResult ANFieldGetValue(HANField hField, HKString* phValue) {
  K_NOT_NULL(hField);
  K_NOT_NULL(phValue);
  *phValue = nullptr;
  return hField->subFields.count == 1 ? ANSubFieldGetValue(hField->subFields[0], phValue) : KResult(0);
}

KResult ANFieldGetSubFieldCount(HANField hField, KInt32* pValue) {
  K_NOT_NULL(hField);
  return KListGetCount(&hField->subFields, pValue);
}
KResult ANFieldGetSubFieldEx(HANField hField, KInt32 index, HANSubField* phSubField) {
  K_NOT_NULL(hField);
  return KCollectionGetObject(hField->subFields, index, phSubField);
}
KResult ANFieldGetSubFieldCapacity(HANField hField, KInt32* pValue) {
  K_NOT_NULL(hField);
  return KListGetCapacity(&hField->subFields, pValue);
}
KResult ANFieldSetSubFieldCapacity(HANField hField, KInt32 value) {
  K_NOT_NULL(hField);
  return KListSetCapacity(&hField->subFields, value);
}

KResult ANFieldGetItemCount(HANField hField, KInt32* pValue) {
  K_NOT_NULL(hField);
  K_NOT_NULL(pValue);
  *pValue = hField->subFields.count == 1 ? hField->Items().count : 0;
  return 0;
}
KResult ANFieldGetItemN(HANField hField, KInt32 index, HKString* phValue) {
  return OnOnlySubField(hField, ANSubFieldGetItemN, index, phValue);
}
KResult ANFieldGetItemCapacity(HANField hField, KInt32* pValue) {
  return OnOnlySubField(hField, ANSubFieldGetItemCapacity, pValue);
}
KResult ANFieldSetItemCapacity(HANField hField, KInt32 value) {
  return OnOnlySubField(hField, ANSubFieldSetItemCapacity, value);
}

KResult ANFieldCheckReadOnly(HANField hField) {
  K_NOT_NULL(hField);
  const KRef<ANRecord> record = RecordOf(*hField);
  return record ? ANRecordCheckReadOnly(record, hField->number) : KResult(0);
}
KResult ANFieldSetValue(HANField hField, const KText& value) {
  return ChangeOnlySubField(hField, ANSubFieldSetValue, value);
}
KResult ANFieldSetItemN(HANField hField, KInt32 index, const KText& value) {
  return ChangeOnlySubField(hField, ANSubFieldSetItemN, index, value);
}
KResult ANFieldAddItemN(HANField hField, const KText& value, KInt32* pIndex) {
  return ChangeOnlySubField(hField, ANSubFieldAddItemN, value, pIndex);
}
KResult ANFieldInsertItemN(HANField hField, KInt32 index, const KText& value) {
  return ChangeOnlySubField(hField, ANSubFieldInsertItemN, index, value);
}
KResult ANFieldRemoveItemAt(HANField hField, KInt32 index) {
  return ChangeOnlySubField(hField, ANSubFieldRemoveItemAt, index);
}
KResult ANFieldRemoveItemRange(HANField hField, KInt32 index, KInt32 count) {
  return ChangeOnlySubField(hField, ANSubFieldRemoveItemRange, index, count);
}
KResult ANFieldRemoveSubFieldAt(HANField hField, KInt32 index) {
  K_TRY(ANFieldCheckReadOnly(hField));
  if (hField->subFields.count == 1 && index == 0)
    return KErrorReportW(keInvalidOperation, u"Can not remove the only subfield from a field");
  K_INDEX(index, hField->subFields.count);
  return ANFieldRemoveSubFieldRangeInternal(hField, index, 1);
}
KResult ANFieldRemoveSubFieldRange(HANField hField, KInt32 index, KInt32 count) {
  K_TRY(ANFieldCheckReadOnly(hField));
  return ANFieldRemoveSubFieldRangeInternal(hField, index, count);
}

KResult ANFieldInsertSubFieldCore(HANField hField, KInt32 index, HANSubField hSubField) {
  K_NOT_NULL(hField);
  K_NOT_NULL(hSubField);
  K_INDEX(index, hField->subFields.count + 1);
  K_TRY(KListEnsureFree(&hField->subFields, 1));
  K_TRY(hField->Grow(hSubField->Length()));
  return hField->subFields.Join(hField, index, hSubField);
}
KResult ANFieldRemoveSubFieldRangeInternal(HANField hField, KInt32 index, KInt32 count) {
  K_NOT_NULL(hField);
  K_NOT_NEGATIVE(index);
  K_NOT_NEGATIVE(count);
  BdifChildren<ANSubField>& subFields = hField->subFields;
  if (KInt64(index) + count > K_INT_MAX) return KErrorReportW(keOverflow);
  if (index + count > subFields.count)
    return KErrorReportW(keArgument, u"index plus count is greater than ANField subfields count");
  if (count == subFields.count)
    return KErrorReportW(keInvalidOperation, u"Can not remove all subfields from a field");
  KInt64 length = 0;
  for (KInt32 i = index; i < index + count; i++) length += subFields[i]->Length();
  K_TRY(hField->Grow(-length));
  return subFields.Leave(index, count);
}
