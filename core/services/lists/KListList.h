// A list of lists that share one type of elements. Like KList it stands by value in its owner.
//
// Elements are the "items" of their list: KListListAdd adds a list, KListListAddItem an element to one.

#pragma once

#include "core/services/lists/KList.h"

struct KListList {
  KList lists;                     // of KList
  KList newList;                   // an empty one, as each begins
  KInt32 itemDefaultCapacity = 0;  // of lists that come without a capacity
};
K_DECLARE_TYPE(KListList);

KResult KListListInit(KListList* pList, KSizeType elementSize, KTypeArgument elementType);
KResult KListListInitEx(KListList* pList, KSizeType elementSize, KTypeArgument elementType, KInt32 capacity,
                        KInt32 maxCapacity, KInt32 growthDelta, KInt32 itemDefaultCapacity,
                        KInt32 itemMaxCapacity, KInt32 itemGrowthDelta, KSizeType itemAlignment);
KResult KListListDispose(KListList* pList);

// The lists.
KResult KListListGetCount(const KListList* pList, KInt32* pValue);
KResult KListListSetCount(KListList* pList, KInt32 value);
KResult KListListEnsureCapacity(KListList* pList, KInt32 value);
KResult KListListEnsureFree(KListList* pList, KInt32 count);
KResult KListListSetCapacity(KListList* pList, KInt32 value);
KResult KListListAdd(KListList* pList, KInt32 capacity);
KResult KListListInsert(KListList* pList, KInt32 index, KInt32 capacity);
KResult KListListAddList(KListList* pList, const KListList* pSrcList);  // copies of all its lists
KResult KListListInsertList(KListList* pList, KInt32 index, const KListList* pSrcList);
KResult KListListRemoveAt(KListList* pList, KInt32 index);
KResult KListListRemoveRange(KListList* pList, KInt32 index, KInt32 count);
KResult KListListClear(KListList* pList);

// One list.
KResult KListListClearList(KListList* pList, KInt32 listIndex);
KResult KListListGetListCount(const KListList* pList, KInt32 listIndex, KInt32* pValue);
KResult KListListGetListPtr(const KListList* pList, KInt32 listIndex, KSizeType elementSize,
                            KTypeArgument valueType, void** ppValue);
KResult KListListGetListEndPtr(const KListList* pList, KInt32 listIndex, KSizeType elementSize,
                               KTypeArgument valueType, void** ppValue);
KResult KListListListToArray(const KListList* pList, KInt32 listIndex, KSizeType elementSize,
                             KTypeArgument valueType, void** ppValues, KInt32* pValuesLength);
KResult KListListEnsureListCapacity(KListList* pList, KInt32 listIndex, KInt32 value);
KResult KListListSetListCapacity(KListList* pList, KInt32 listIndex, KInt32 value);

// The elements of one list.
KResult KListListAddItem(KListList* pList, KInt32 listIndex, KTypeArgument valueType, const void* pValue,
                         KSizeType valueSize);
KResult KListListInsertItem(KListList* pList, KInt32 listIndex, KInt32 index, KTypeArgument valueType,
                            const void* pValue, KSizeType valueSize);
KResult KListListAddItemRange(KListList* pList, KInt32 listIndex, KTypeArgument valueType,
                              const void* pValues, KSizeType valuesSize, KInt32 valuesLength);
KResult KListListInsertItemRange(KListList* pList, KInt32 listIndex, KInt32 index, KTypeArgument valueType,
                                 const void* pValues, KSizeType valuesSize, KInt32 valuesLength);
KResult KListListGetItem(const KListList* pList, KInt32 listIndex, KInt32 index, KTypeArgument valueType,
                         void* pValue, KSizeType valueSize);
KResult KListListSetItem(KListList* pList, KInt32 listIndex, KInt32 index, KTypeArgument valueType,
                         const void* pValue, KSizeType valueSize);
KResult KListListGetItemPtr(const KListList* pList, KInt32 listIndex, KInt32 index, KSizeType elementSize,
                            KTypeArgument valueType, void** ppValue);
KResult KListListRemoveItemAt(KListList* pList, KInt32 listIndex, KInt32 index);
KResult KListListRemoveItemRange(KListList* pList, KInt32 listIndex, KInt32 index, KInt32 count);
