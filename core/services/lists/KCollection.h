// The operations of an object's collection, written as one line:
//
//   K_COLLECTION(KFRecord, hRecord, Core, Cores, KFCore, hRecord->cores, CheckCore)
//
// gives KFRecordGetCoreCount, GetCore, SetCore, GetCores, GetCoreCapacity, SetCoreCapacity, AddCore,
// InsertCore, RemoveCoreAt and ClearCores. `check` is asked as (hRecord, value) before a value goes in, or as
// (hRecord, value, index) with the index of the element that it replaces, -1 for a new one; KAcceptAny takes
// all.
//
// K_OBJECT_COLLECTION is the same for objects, which are given by their handles and never NULL. Their getter
// and adder are called GetCoreEx and AddCoreEx, and there is no GetCores.

#pragma once

#include "core/services/lists/KList.h"

inline constexpr auto KAcceptAny = [](auto*, const auto&) { return KResult(0); };

template <class T>
KResult KCollectionGet(const KListOf<T>& list, KInt32 index, T* pValue) {
  K_INDEX(index, list.count);
  K_NOT_NULL(pValue);
  return KCopyOut(list[index], pValue);
}

template <class T, class E>  // elements may be known as objects of a base of T
KResult KCollectionGetObject(const KListOf<KRef<E>>& list, KInt32 index, T** phValue) {
  K_INDEX(index, list.count);
  K_NOT_NULL(phValue);
  *phValue = static_cast<T*>(KRef<E>(list[index]).Detach());
  return 0;
}

template <class T>
KResult KCollectionToArray(const KListOf<T>& list, T** parValues, KInt32* pValueCount) {
  K_NOT_NULL(parValues);
  K_NOT_NULL(pValueCount);
  void* pValues;
  K_TRY(KListToArrayRange(&list, 0, list.count, sizeof(T), nullptr, &pValues, pValueCount));
  *parValues = static_cast<T*>(pValues);
  return 0;
}

template <class O, class T>
KResult KCollectionCheck(auto check, O* hOwner, const T& value, KInt32 replacedIndex) {
  if constexpr (std::is_invocable_v<decltype(check), O*, const T&, KInt32>)
    return check(hOwner, value, replacedIndex);
  else
    return check(hOwner, value);
}

// What does not depend on the elements.
#define K_DECLARE_COLLECTION_ROOM(Owner, hOwner, Item, Items)          \
  KResult Owner##Get##Item##Count(H##Owner hOwner, KInt32* pValue);    \
  KResult Owner##Get##Item##Capacity(H##Owner hOwner, KInt32* pValue); \
  KResult Owner##Set##Item##Capacity(H##Owner hOwner, KInt32 value);   \
  KResult Owner##Remove##Item##At(H##Owner hOwner, KInt32 index);      \
  KResult Owner##Clear##Items(H##Owner hOwner)

#define K_COLLECTION_ROOM(Owner, hOwner, Item, Items, list)             \
  KResult Owner##Get##Item##Count(H##Owner hOwner, KInt32* pValue) {    \
    K_NOT_NULL(hOwner);                                                 \
    return KListGetCount(&(list), pValue);                              \
  }                                                                     \
  KResult Owner##Get##Item##Capacity(H##Owner hOwner, KInt32* pValue) { \
    K_NOT_NULL(hOwner);                                                 \
    return KListGetCapacity(&(list), pValue);                           \
  }                                                                     \
  KResult Owner##Set##Item##Capacity(H##Owner hOwner, KInt32 value) {   \
    K_NOT_NULL(hOwner);                                                 \
    return KListSetCapacity(&(list), value);                            \
  }                                                                     \
  KResult Owner##Remove##Item##At(H##Owner hOwner, KInt32 index) {      \
    K_NOT_NULL(hOwner);                                                 \
    return (list).RemoveAt(index);                                      \
  }                                                                     \
  KResult Owner##Clear##Items(H##Owner hOwner) {                        \
    K_NOT_NULL(hOwner);                                                 \
    return (list).Clear();                                              \
  }

#define K_DECLARE_COLLECTION(Owner, hOwner, Item, Items, Type)                             \
  K_DECLARE_COLLECTION_ROOM(Owner, hOwner, Item, Items);                                   \
  KResult Owner##Get##Item(H##Owner hOwner, KInt32 index, Type* pValue);                   \
  KResult Owner##Set##Item(H##Owner hOwner, KInt32 index, const Type* pValue);             \
  KResult Owner##Get##Items(H##Owner hOwner, Type** parValues, KInt32* pValueCount);       \
  KResult Owner##Add##Item(H##Owner hOwner, const Type* pValue, KInt32* pIndex = nullptr); \
  KResult Owner##Insert##Item(H##Owner hOwner, KInt32 index, const Type* pValue)

#define K_COLLECTION(Owner, hOwner, Item, Items, Type, list, check)                   \
  K_COLLECTION_ROOM(Owner, hOwner, Item, Items, list)                                 \
  KResult Owner##Get##Item(H##Owner hOwner, KInt32 index, Type* pValue) {             \
    K_NOT_NULL(hOwner);                                                               \
    return KCollectionGet(list, index, pValue);                                       \
  }                                                                                   \
  KResult Owner##Set##Item(H##Owner hOwner, KInt32 index, const Type* pValue) {       \
    K_NOT_NULL(hOwner);                                                               \
    K_INDEX(index, (list).count);                                                     \
    K_NOT_NULL(pValue);                                                               \
    K_TRY(KCollectionCheck(check, hOwner, *pValue, index));                           \
    (list)[index] = *pValue;                                                          \
    return 0;                                                                         \
  }                                                                                   \
  KResult Owner##Get##Items(H##Owner hOwner, Type** parValues, KInt32* pValueCount) { \
    K_NOT_NULL(hOwner);                                                               \
    return KCollectionToArray(list, parValues, pValueCount);                          \
  }                                                                                   \
  KResult Owner##Add##Item(H##Owner hOwner, const Type* pValue, KInt32* pIndex) {     \
    K_NOT_NULL(hOwner);                                                               \
    K_TRY(Owner##Insert##Item(hOwner, (list).count, pValue));                         \
    if (pIndex) *pIndex = (list).count - 1;                                           \
    return 0;                                                                         \
  }                                                                                   \
  KResult Owner##Insert##Item(H##Owner hOwner, KInt32 index, const Type* pValue) {    \
    K_NOT_NULL(hOwner);                                                               \
    K_IN_RANGE(index, 0, (list).count);                                               \
    K_NOT_NULL(pValue);                                                               \
    K_TRY(KCollectionCheck(check, hOwner, *pValue, -1));                              \
    return (list).Insert(index, *pValue);                                             \
  }

#define K_DECLARE_OBJECT_COLLECTION(Owner, hOwner, Item, Items, Type)                    \
  K_DECLARE_COLLECTION_ROOM(Owner, hOwner, Item, Items);                                 \
  KResult Owner##Get##Item##Ex(H##Owner hOwner, KInt32 index, Type** phValue);           \
  KResult Owner##Set##Item(H##Owner hOwner, KInt32 index, Type* hValue);                 \
  KResult Owner##Add##Item##Ex(H##Owner hOwner, Type* hValue, KInt32* pIndex = nullptr); \
  KResult Owner##Insert##Item(H##Owner hOwner, KInt32 index, Type* hValue)

#define K_OBJECT_COLLECTION(Owner, hOwner, Item, Items, Type, list, check)      \
  K_COLLECTION_ROOM(Owner, hOwner, Item, Items, list)                           \
  KResult Owner##Get##Item##Ex(H##Owner hOwner, KInt32 index, Type** phValue) { \
    K_NOT_NULL(hOwner);                                                         \
    return KCollectionGetObject(list, index, phValue);                          \
  }                                                                             \
  KResult Owner##Set##Item(H##Owner hOwner, KInt32 index, Type* hValue) {       \
    K_NOT_NULL(hOwner);                                                         \
    K_INDEX(index, (list).count);                                               \
    K_NOT_NULL(hValue);                                                         \
    K_TRY(KCollectionCheck(check, hOwner, hValue, index));                      \
    (list)[index] = hValue;                                                     \
    return 0;                                                                   \
  }                                                                             \
  KResult Owner##Add##Item##Ex(H##Owner hOwner, Type* hValue, KInt32* pIndex) { \
    K_NOT_NULL(hOwner);                                                         \
    K_TRY(Owner##Insert##Item(hOwner, (list).count, hValue));                   \
    if (pIndex) *pIndex = (list).count - 1;                                     \
    return 0;                                                                   \
  }                                                                             \
  KResult Owner##Insert##Item(H##Owner hOwner, KInt32 index, Type* hValue) {    \
    K_NOT_NULL(hOwner);                                                         \
    K_IN_RANGE(index, 0, (list).count);                                         \
    K_NOT_NULL(hValue);                                                         \
    K_TRY(KCollectionCheck(check, hOwner, hValue, -1));                         \
    return (list).Insert(index, KRef<Type>(hValue));                            \
  }

// An operation that takes the item itself, for a row, whose operations take its address.
template <auto put, class O, class T>
KResult KCollectionPut(O* hOwner, KInt32 index, const T* pItem) {
  return put(hOwner, index, *pItem);
}

// Their rows among the collections of the owner's type.
#define K_COLLECTION_OF(Owner, Item, Items)                                                                 \
  KCollectionOf<Owner##Get##Item##Count, Owner##Get##Item, Owner##Get##Item##Capacity,                      \
                Owner##Set##Item##Capacity, Owner##Set##Item, Owner##Insert##Item, Owner##Remove##Item##At, \
                Owner##Clear##Items>(u"" #Items)
#define K_OBJECT_COLLECTION_OF(Owner, Item, Items, Type)                                    \
  KCollectionOf<Owner##Get##Item##Count, Owner##Get##Item##Ex, Owner##Get##Item##Capacity,  \
                Owner##Set##Item##Capacity, KCollectionPut<Owner##Set##Item, Owner, Type*>, \
                KCollectionPut<Owner##Insert##Item, Owner, Type*>, Owner##Remove##Item##At, \
                Owner##Clear##Items>(u"" #Items)
