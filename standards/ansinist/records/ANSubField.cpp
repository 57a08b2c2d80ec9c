#include "standards/ansinist/records/ANSubField.h"

#include <algorithm>
#include <ranges>

#include "core/services/lists/KCollection.h"
#include "standards/ansinist/records/ANField.h"
#include "standards/xml/KXml.h"

namespace {

KRef<ANField> FieldOf(const ANSubField& subField) {
  return KRef(static_cast<HANField>(static_cast<HKObject>(subField.owner.Get())));
}
KResult Grow(const ANSubField& subField, KInt64 growth) {
  const KRef<ANField> field = FieldOf(subField);
  return field ? field->Grow(growth) : KResult(0);
}
KResult CheckReadOnly(HANSubField hSubField) {
  K_NOT_NULL(hSubField);
  const KRef<ANField> field = FieldOf(*hSubField);
  return field ? ANFieldCheckReadOnly(field) : KResult(0);
}

bool HasItemNames(const ANSubField& subField) { return subField.names && subField.names->items.count > 0; }

KInt64 LengthOf(HKString hItem) { return KInt64(KStringViewA(hItem).size()) + 1; }

KResult CheckItem(const KText& value) {  // a separator would make other items of it
  return std::ranges::any_of(KStringViewA(value), ANIsSeparator)
             ? KErrorReportW(keInvalidOperation, u"An item contains information separator character")
             : KResult(0);
}

constexpr KMember properties[] = {KPropertyOf<ANSubFieldGetValue, ANSubFieldSetValue>(u"Value"),
                                  KPropertyOf<ANSubFieldGetName>(u"Name")};
constexpr KCollectionMember collections[] = {
    KCollectionOf<ANSubFieldGetItemCount, ANSubFieldGetItemN, ANSubFieldGetItemCapacity,
                  ANSubFieldSetItemCapacity, KCollectionPut<ANSubFieldSetItemN, ANSubField, HKString>,
                  KCollectionPut<ANSubFieldInsertItemN, ANSubField, HKString>, ANSubFieldRemoveItemAt>(
        u"Items"),
};
constexpr KMethod constructors[] = {KMethodOf<ANSubFieldCreate>(u"ANSubFieldCreate")};

}  // namespace

K_OBJECT_TYPE(ANSubField, KObject, .constructors = constructors, .properties = properties,
              .collections = collections, .ownerTypeOf = ANFieldTypeOf)

KInt64 ANSubField::Length() const {
  KInt64 length = 0;
  for (const KRef<KString>& item : items) length += LengthOf(item);
  return length;
}
KResult ANSubField::GetOwner(HKObject* phOwner) {
  *phOwner = owner.Get().Detach();
  return 0;
}

KResult ANSubFieldCreate(const KText& value, HANSubField* phSubField) {
  K_NOT_NULL(phSubField);
  KRef<ANSubField> created;
  K_TRY(KCreate(created.Out()));
  K_TRY(ANSubFieldInsertItemCore(created, 0, value));
  *phSubField = created.Detach();
  return 0;
}

KResult ANSubFieldGetItemCount(HANSubField hSubField, KInt32* pValue) {
  K_NOT_NULL(hSubField);
  return KListGetCount(&hSubField->items, pValue);
}
KResult ANSubFieldGetItemN(HANSubField hSubField, KInt32 index, HKString* phValue) {
  K_NOT_NULL(hSubField);
  return KCollectionGetObject(hSubField->items, index, phValue);
}
KResult ANSubFieldGetItemCapacity(HANSubField hSubField, KInt32* pValue) {
  K_NOT_NULL(hSubField);
  return KListGetCapacity(&hSubField->items, pValue);
}
KResult ANSubFieldSetItemCapacity(HANSubField hSubField, KInt32 value) {
  K_NOT_NULL(hSubField);
  return KListSetCapacity(&hSubField->items, value);
}
KResult ANSubFieldGetName(HANSubField hSubField, HKString* phValue) {
  K_NOT_NULL(hSubField);
  K_NOT_NULL(phValue);
  return KCopyOut(hSubField->names ? hSubField->names->element : KRef<KString>(), phValue);
}
KResult ANSubFieldGetValue(HANSubField hSubField, HKString* phValue) {
  K_NOT_NULL(hSubField);
  K_NOT_NULL(phValue);
  *phValue = nullptr;
  return hSubField->items.count == 1 ? ANSubFieldGetItemN(hSubField, 0, phValue) : KResult(0);
}

KResult ANSubFieldSetItemN(HANSubField hSubField, KInt32 index, const KText& value) {
  K_TRY(CheckReadOnly(hSubField));
  return ANSubFieldSetItemCore(hSubField, index, value);
}
KResult ANSubFieldAddItemN(HANSubField hSubField, const KText& value, KInt32* pIndex) {
  K_NOT_NULL(hSubField);
  const KInt32 index = hSubField->items.count;
  K_TRY(ANSubFieldInsertItemN(hSubField, index, value));
  if (pIndex) *pIndex = index;
  return 0;
}
KResult ANSubFieldInsertItemN(HANSubField hSubField, KInt32 index, const KText& value) {
  K_TRY(CheckReadOnly(hSubField));
  return ANSubFieldInsertItemCore(hSubField, index, value);
}
KResult ANSubFieldRemoveItemAt(HANSubField hSubField, KInt32 index) {
  K_TRY(CheckReadOnly(hSubField));
  if (hSubField->items.count == 1 && index == 0)
    return KErrorReportW(keInvalidOperation, u"Can not remove the only item from a subfield");
  K_INDEX(index, hSubField->items.count);
  return ANSubFieldRemoveItemRangeCore(hSubField, index, 1);
}
KResult ANSubFieldRemoveItemRange(HANSubField hSubField, KInt32 index, KInt32 count) {
  K_TRY(CheckReadOnly(hSubField));
  return ANSubFieldRemoveItemRangeCore(hSubField, index, count);
}
KResult ANSubFieldSetValue(HANSubField hSubField, const KText& value) {
  K_TRY(CheckReadOnly(hSubField));
  if (hSubField->items.count != 1)
    return KErrorReportW(keInvalidOperation, u"Subfield contains more than one item");
  return ANSubFieldSetItemCore(hSubField, 0, value);
}

static ANSubFieldNames& NamesOf(ANSubField& subField) {
  if (!subField.names) subField.names = std::make_unique<ANSubFieldNames>();
  return *subField.names;
}
KResult ANSubFieldSetName(HANSubField hSubField, const KText& name) {
  K_NOT_NULL(hSubField);
  K_VALID(KXmlIsName(KStringViewW(name)), name);
  return KStringGet(name, NamesOf(*hSubField).element.Out());
}
KResult ANSubFieldSetItemType(HANSubField hSubField, KInt32 index, const KText& type) {
  K_NOT_NULL(hSubField);
  K_INDEX(index, hSubField->items.count);
  K_VALID(ANIsElementPath(type), type);
  ANTexts& types = NamesOf(*hSubField).items;
  K_TRY(types.SetCount(hSubField->items.count));
  return KStringGet(type, types[index].Out());
}
bool ANIsElementPath(const KText& path) {
  return std::ranges::all_of(KStringViewW(path) | std::views::split(u'/'), [](const auto& step) {
    return KXmlIsName({step.begin(), step.end()});
  });
}

KResult ANSubFieldSetItemCore(HANSubField hSubField, KInt32 index, const KText& value) {
  K_NOT_NULL(hSubField);
  K_INDEX(index, hSubField->items.count);
  K_TRY(CheckItem(value));
  KRef<KString> item;
  K_TRY(KStringGet(value, item.Out()));
  K_TRY(Grow(*hSubField, LengthOf(item) - LengthOf(hSubField->items[index])));
  hSubField->items[index] = std::move(item);
  return 0;
}
KResult ANSubFieldInsertItemCore(HANSubField hSubField, KInt32 index, const KText& value) {
  K_NOT_NULL(hSubField);
  K_INDEX(index, hSubField->items.count + 1);
  K_TRY(CheckItem(value));
  KRef<KString> item;
  K_TRY(KStringGet(value, item.Out()));
  K_TRY(KListEnsureFree(&hSubField->items, 1));
  if (HasItemNames(*hSubField)) K_TRY(hSubField->names->items.Insert(index, {}));
  K_TRY(Grow(*hSubField, LengthOf(item)));
  return hSubField->items.Insert(index, item);
}
KResult ANSubFieldExchangeItems(HANSubField hSubField, ANTexts& items) {
  K_NOT_NULL(hSubField);
  if (std::ranges::equal(hSubField->items, items)) return 0;
  KInt64 length = 0;
  for (const KRef<KString>& item : items) {
    K_TRY(CheckItem(item));
    length += LengthOf(item);
  }
  K_TRY(Grow(*hSubField, length - hSubField->Length()));
  std::swap(hSubField->items, items);
  return 0;
}
KResult ANSubFieldRemoveItemRangeCore(HANSubField hSubField, KInt32 index, KInt32 count) {
  K_NOT_NULL(hSubField);
  ANTexts& items = hSubField->items;
  K_INDEX(index, items.count + 1);
  K_IN_RANGE(count, 0, items.count - index);
  if (count == items.count)
    return KErrorReportW(keInvalidOperation, u"Can not remove all items from a subfield");
  KInt64 length = 0;
  for (KInt32 i = index; i < index + count; i++) length += LengthOf(items[i]);
  K_TRY(Grow(*hSubField, -length));
  if (HasItemNames(*hSubField)) K_TRY(KListRemoveRange(&hSubField->names->items, index, count));
  return KListRemoveRange(&items, index, count);
}
