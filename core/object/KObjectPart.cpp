#include "core/object/KObjectPart.h"

#include "core/object/KTypeDescriptor.h"
#include "core/object/KTypeMembers.h"

namespace {

// The owner's operation, which it may lack.
#define K_OPERATION(operation, field, what)          \
  K_NOT_NULL(hCollection);                           \
  const auto operation = hCollection->member->field; \
  if (!operation) return KErrorReportW(keNotSupported, u"The collection does not support " what)

template <class Part, class Handle>
KResult Create(const KCollectionMember* pPart, HKObject hComponent, Handle* phPart) {
  KRef<Part> part;
  K_TRY(KCreate(part.Out()));
  part->owner = hComponent;
  part->member = pPart;
  *phPart = part.Detach();
  return 0;
}

bool IsPair(HKType hType) {
  const KMember *pKey = nullptr, *pValue = nullptr;
  return KTypeFindField(hType, u"Key", false, &pKey) >= 0 && pKey &&
         KTypeFindField(hType, u"Value", false, &pValue) >= 0 && pValue;
}

// The item that the name of a property such as "[3]" means.
KResult IndexOf(HKString hName, KInt32* pIndex) {
  K_TRY(KItemNameParse(hName, pIndex));
  return *pIndex >= 0 ? KResult(0)
                      : KErrorReportW(keArgument, u"Property with the specified name not found", u"name");
}

// Gives the item in the collection's type to an operation that takes it by address.
template <class Put>
KResult PutItem(HKCollection hCollection, HKValue hValue, Put put) {
  const KTypeArgument hItemType(hCollection->member->itemTypeOf);
  K_TRY(hItemType.result);
  KConvertedValue item;
  K_TRY(item.Make(KValueRunOf(hValue), hItemType, KAttributes::None));
  return put(item.run.values);
}

// The pair of the key and its place; -1: none.
KResult FindPair(HKDictionary hDictionary, HKValue hKey, HKValue* phPair, KInt32* pIndex) {
  KInt32 count;
  K_TRY(KCollectionGetCount(hDictionary, &count));
  for (*pIndex = 0; *pIndex < count; (*pIndex)++) {
    KRef<KValue> pair, key, wanted;
    KBoolean isEqual;
    K_TRY(KCollectionGetItem(hDictionary, *pIndex, pair.Out()));
    K_TRY(pair->GetPropertyValue(KText(u"Key"), key.Out()));
    if (key) K_TRY(KValueCast(hKey, key->valueType, KAttributes::None, nullptr, wanted.Out()));
    K_TRY(KObjectEquals(key, wanted, &isEqual));
    if (!isEqual) continue;
    *phPair = pair.Detach();
    return 0;
  }
  *pIndex = -1;
  return 0;
}

KResult MakePair(KTypeArgument hPairType, HKValue hKey, HKValue hValue, HKValue* phPair) {
  const auto leaveEmpty = [](void*, KBoolean*) { return KResult(0); };
  KRef<KValue> pair;
  K_TRY(KValueCreateRead(hPairType, KAttributes::None, leaveEmpty, pair.Out()));
  K_TRY(pair->SetPropertyValue(KText(u"Key"), hKey));
  K_TRY(pair->SetPropertyValue(KText(u"Value"), hValue));
  *phPair = pair.Detach();
  return 0;
}

constexpr KMethod constructors[] = {KMethodOf<KObjectGetPart>(u"KObjectGetPart")};

}  // namespace

K_OBJECT_TYPE(KObjectPart, KObject, .typeCode = KTypeCode::ObjectPart, .constructors = constructors)
K_OBJECT_TYPE(KCollection, KObjectPart, .typeCode = KTypeCode::Collection, .constructors = constructors)
K_OBJECT_TYPE(KDictionary, KCollection, .typeCode = KTypeCode::Dictionary, .constructors = constructors)
K_OBJECT_TYPE(KArrayCollection, KObjectPart, .typeCode = KTypeCode::ArrayCollection,
              .constructors = constructors)

KResult KObjectGetPart(HKObject hObject, const KText& name, HKObjectPart* phPart) {
  K_NOT_NULL(hObject);
  K_NOT_NULL(phPart);
  const KCollectionMember* pPart;
  K_TRY(KTypeFindCollection(hObject->type, name, true, true, &pPart));
  if (pPart->getArray) return Create<KArrayCollection>(pPart, hObject, phPart);
  const KTypeArgument hItemType(pPart->itemTypeOf);
  K_TRY(hItemType.result);
  return IsPair(hItemType) ? Create<KDictionary>(pPart, hObject, phPart)
                           : Create<KCollection>(pPart, hObject, phPart);
}

KResult KCollectionCreate(const KCollectionMember* pPart, HKObject hComponent, HKCollection* phCollection) {
  K_NOT_NULL(phCollection);
  K_NOT_NULL(pPart);
  if (!pPart->getCount) return KErrorReportW(keArgument, u"KCollection part does not contain getCount");
  if (!pPart->get) return KErrorReportW(keArgument, u"KCollection part does not contain get");
  if (!pPart->changed.add != !pPart->changed.remove)
    return KErrorReportW(keArgument,
                         u"KCollection part has addCollectionChanged without removeCollectionChanged or "
                         u"vice versa");
  return Create<KCollection>(pPart, hComponent, phCollection);
}

KResult KCollection::GetPropertyValue(HKString hName, HKValue* phValue) {
  KInt32 index;
  K_TRY(IndexOf(hName, &index));
  return KCollectionGetItem(this, index, phValue);
}

KResult KCollection::SetPropertyValue(HKString hName, HKValue hValue) {
  KInt32 index;
  K_TRY(IndexOf(hName, &index));
  return KCollectionSetItem(this, index, hValue);
}

KResult KCollection::AddRuntimeMembers(KDescriptors* pDescriptors) {
  KInt32 count;
  K_TRY(KCollectionGetCount(this, &count));
  return KItemsDescribe(member->itemTypeOf, count, pDescriptors);
}

KResult KCollectionGetCount(HKCollection hCollection, KInt32* pValue) {
  K_NOT_NULL(hCollection);
  return hCollection->member->getCount(hCollection->owner, pValue);
}

KResult KCollectionGetCapacity(HKCollection hCollection, KInt32* pValue) {
  K_OPERATION(getCapacity, getCapacity, "capacity retrieval");
  return getCapacity(hCollection->owner, pValue);
}

KResult KCollectionSetCapacity(HKCollection hCollection, KInt32 value) {
  K_OPERATION(setCapacity, setCapacity, "capacity set");
  return setCapacity(hCollection->owner, value);
}

KResult KCollectionGetItem(HKCollection hCollection, KInt32 index, HKValue* phValue) {
  K_NOT_NULL(hCollection);
  K_NOT_NULL(phValue);
  const auto get = [=](void* pItem, KBoolean*) {
    return hCollection->member->get(hCollection->owner, index, pItem);
  };
  return KValueCreateRead(hCollection->member->itemTypeOf, KAttributes::None, get, phValue);
}

KResult KCollectionSetItem(HKCollection hCollection, KInt32 index, HKValue hValue) {
  K_OPERATION(set, set, "item set");
  return PutItem(hCollection, hValue, [=](void* pItem) { return set(hCollection->owner, index, pItem); });
}

KResult KCollectionInsertItem(HKCollection hCollection, KInt32 index, HKValue hValue) {
  K_OPERATION(insert, insert, "item insert");
  return PutItem(hCollection, hValue, [=](void* pItem) { return insert(hCollection->owner, index, pItem); });
}

KResult KCollectionRemoveAt(HKCollection hCollection, KInt32 index) {
  K_OPERATION(removeAt, removeAt, "item remove");
  return removeAt(hCollection->owner, index);
}

KResult KCollectionClear(HKCollection hCollection) {
  K_OPERATION(clear, clear, "clear");
  return clear(hCollection->owner);
}

KResult KCollectionAddCollectionChanged(HKCollection hCollection, HKCallback hCallback) {
  K_OPERATION(add, changed.add, "change notification");
  return add(hCollection->owner, hCallback);
}

KResult KCollectionRemoveCollectionChanged(HKCollection hCollection, HKCallback hCallback) {
  K_OPERATION(remove, changed.remove, "change notification");
  return remove(hCollection->owner, hCallback);
}

KResult KCollectionGet(HKCollection hCollection, KInt32 index, KTypeArgument hValueType,
                       KAttributes attributes, void* pValue, KSizeType valueSize) {
  KRef<KValue> value;
  K_TRY(KCollectionGetItem(hCollection, index, value.Out()));
  K_TYPE(hValueType);
  KValueRun made{hValueType, attributes, pValue, valueSize};
  return KTypeConvertValue(KValueRunOf(value), &made, nullptr);
}

KResult KCollectionSet(HKCollection hCollection, KInt32 index, KTypeArgument hValueType,
                       KAttributes attributes, const void* pValue, KSizeType valueSize) {
  KRef<KValue> value;
  K_TRY(KValueCreateSingle(hValueType, pValue, valueSize, true, attributes & ~KAttributes::PromoteValue,
                           value.Out()));
  return KCollectionSetItem(hCollection, index, value);
}

KResult KDictionaryTryGet(HKDictionary hDictionary, HKValue hKey, HKValue* phValue, KBoolean* pFound) {
  K_NOT_NULL(phValue);
  K_NOT_NULL(pFound);
  KRef<KValue> pair;
  KInt32 index;
  K_TRY(FindPair(hDictionary, hKey, pair.Out(), &index));
  *phValue = nullptr;
  *pFound = index >= 0;
  return *pFound ? pair->GetPropertyValue(KText(u"Value"), phValue) : KResult(0);
}

KResult KDictionarySet(HKDictionary hDictionary, HKValue hKey, HKValue hValue) {
  KRef<KValue> pair;
  KInt32 index, count;
  K_TRY(FindPair(hDictionary, hKey, pair.Out(), &index));
  if (index >= 0) {
    K_TRY(pair->SetPropertyValue(KText(u"Value"), hValue));
    return KCollectionSetItem(hDictionary, index, pair);
  }
  K_TRY(MakePair(hDictionary->member->itemTypeOf, hKey, hValue, pair.Out()));
  K_TRY(KCollectionGetCount(hDictionary, &count));
  return KCollectionInsertItem(hDictionary, count, pair);
}

KResult KArrayCollectionGetCount(HKArrayCollection hCollection, KInt32* pValue) {
  K_NOT_NULL(hCollection);
  return hCollection->member->getCount(hCollection->owner, pValue);
}

KResult KArrayCollectionGetArray(HKArrayCollection hCollection, KInt32 index, HKValue* phArray) {
  K_NOT_NULL(hCollection);
  K_NOT_NULL(phArray);
  const KTypeArgument hItemType(hCollection->member->itemTypeOf);
  KSizeType itemSize;
  K_TRY(hItemType.result);
  K_TRY(KTypeGetValueSize(hItemType, &itemSize));
  void* pItems;
  KInt32 count;
  K_TRY(hCollection->member->getArray(hCollection->owner, index, &pItems, &count));
  const KResult result = KValueCreate(hItemType, KAttributes::Array | KAttributes::PromoteValue, pItems,
                                      itemSize * KSizeType(count), count, true, phArray);
  if (result < 0)
    (void)KMemoryFreeArrayDisposing(itemSize, hItemType.type->declaration.value->dispose, pItems, count);
  return result;
}
