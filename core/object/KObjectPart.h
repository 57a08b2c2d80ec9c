// Parts stand for what an object owns, to programs that don't know its type: a collection, a dictionary, or
// an array for each item of a collection. They are made on demand from the rows of the owner's type.

#pragma once

#include "core/object/KValue.h"

struct KObjectPart : KObject {
  KRef<KObject> owner;
  const KCollectionMember* member = nullptr;

  KResult GetOwner(HKObject* phOwner) override { return KCopyOut(owner, phOwner); }
};
using HKObjectPart = KObjectPart*;
K_DECLARE_TYPE(KObjectPart);

KResult KObjectGetPart(HKObject hObject, const KText& name, HKObjectPart* phPart);

struct KCollection : KObjectPart {  // has its items as properties, "[0]" and so on
  KResult GetPropertyValue(HKString hName, HKValue* phValue) override;
  KResult SetPropertyValue(HKString hName, HKValue hValue) override;
  KResult AddRuntimeMembers(KDescriptors* pDescriptors) override;
};
using HKCollection = KCollection*;
K_DECLARE_TYPE(KCollection);

KResult KCollectionCreate(const KCollectionMember* pPart, HKObject hComponent, HKCollection* phCollection);
KResult KCollectionGetCount(HKCollection hCollection, KInt32* pValue);
KResult KCollectionGetCapacity(HKCollection hCollection, KInt32* pValue);
KResult KCollectionSetCapacity(HKCollection hCollection, KInt32 value);
KResult KCollectionGetItem(HKCollection hCollection, KInt32 index, HKValue* phValue);
KResult KCollectionSetItem(HKCollection hCollection, KInt32 index, HKValue hValue);
KResult KCollectionInsertItem(HKCollection hCollection, KInt32 index, HKValue hValue);
KResult KCollectionRemoveAt(HKCollection hCollection, KInt32 index);
KResult KCollectionClear(HKCollection hCollection);
KResult KCollectionAddCollectionChanged(HKCollection hCollection, HKCallback hCallback);
KResult KCollectionRemoveCollectionChanged(HKCollection hCollection, HKCallback hCallback);

// Items by address, converted.
KResult KCollectionGet(HKCollection hCollection, KInt32 index, KTypeArgument hValueType,
                       KAttributes attributes, void* pValue, KSizeType valueSize);
KResult KCollectionSet(HKCollection hCollection, KInt32 index, KTypeArgument hValueType,
                       KAttributes attributes, const void* pValue, KSizeType valueSize);

struct KDictionary final : KCollection {};  // of pairs, which have the fields Key and Value
using HKDictionary = KDictionary*;
K_DECLARE_TYPE(KDictionary);
KResult KDictionaryTryGet(HKDictionary hDictionary, HKValue hKey, HKValue* phValue, KBoolean* pFound);
KResult KDictionarySet(HKDictionary hDictionary, HKValue hKey, HKValue hValue);  // adds it at the end

struct KArrayCollection final : KObjectPart {};
using HKArrayCollection = KArrayCollection*;
K_DECLARE_TYPE(KArrayCollection);
KResult KArrayCollectionGetCount(HKArrayCollection hCollection, KInt32* pValue);
KResult KArrayCollectionGetArray(HKArrayCollection hCollection, KInt32 index, HKValue* phArray);
