#include "core/services/lists/KListList.h"

#include <algorithm>

#include "core/services/lists/KListOwner.h"

namespace {

KResult OfLists(KResult result) { return KListReworded(result, u"KListList "); }
KResult OfItems(KResult result) { return KListReworded(result, u"KListList item ", u"KListList "); }

KResult GiveRoom(KList* pList, KInt32 capacity) {  // to a fixed list as well
  const KInt32 growthDelta = std::exchange(pList->growthDelta, -1);
  const KResult result = KListSetCapacity(pList, capacity);
  pList->growthDelta = growthDelta;
  return result;
}

KResult CopyList(const void* pSource, void* pRaw) {
  const KList& source = *static_cast<const KList*>(pSource);
  auto* copy = new (pRaw) KList;
  copy->maxCapacity = source.maxCapacity;
  copy->growthDelta = source.growthDelta;
  copy->alignment = source.alignment;
  copy->elementSize = source.elementSize;
  copy->operations = source.operations;
  KResult result = GiveRoom(copy, source.capacity);
  if (result >= 0) result = KListAddList(copy, &source);
  if (result < 0) (void)KListDispose(copy);
  return result;
}

constexpr KValueOperations listOperations{
    sizeof(KList), CopyList, nullptr, [](void* pList) { return KListDispose(static_cast<KList*>(pList)); },
    nullptr,       nullptr};

KList* ListAt(const KListList* pList, KInt32 listIndex) {
  return reinterpret_cast<KList*>(pList->lists.At(listIndex));
}

#define K_LIST_INDEX(pList, listIndex)                                        \
  K_NOT_NULL(pList);                                                          \
  K_NOT_NEGATIVE(listIndex);                                                  \
  K_ARGUMENT(listIndex < pList->lists.count, listIndex, keArgumentOutOfRange, \
             "is greater than or equal to KListList count")
#define K_INSERTION_INDEX(pList, index) \
  K_NOT_NULL(pList);                    \
  K_NOT_NEGATIVE(index);                \
  K_ARGUMENT(index <= pList->lists.count, index, keArgumentOutOfRange, "is greater than KListList count")

template <auto operation, class... Arguments>
KResult InList(const KListList* pList, KInt32 listIndex, Arguments... arguments) {
  K_LIST_INDEX(pList, listIndex);
  return OfItems(operation(ListAt(pList, listIndex), arguments...));
}

KResult InitNewList(KListList* pList, KSizeType elementSize, KTypeArgument elementType,
                    KInt32 itemDefaultCapacity, KInt32 itemMaxCapacity, KInt32 itemGrowthDelta,
                    KSizeType itemAlignment) {
  K_NOT_NEGATIVE(itemMaxCapacity);
  K_ARGUMENT(itemDefaultCapacity <= itemMaxCapacity, itemDefaultCapacity, keArgument,
             "is greater than itemMaxCapacity");
  pList->itemDefaultCapacity = itemDefaultCapacity;
  return KListInitEx(&pList->newList, elementSize, elementType, 0, itemMaxCapacity, itemGrowthDelta,
                     itemAlignment);
}

// The copy obeys the rules of the lists that it will stand among, not those of its source.
KResult AddCopy(KList* pCopies, const KList& newList, const KList& source) {
  K_TRY(KListInsertValues(pCopies, pCopies->count, &newList, 1));
  auto* copy = reinterpret_cast<KList*>(pCopies->At(pCopies->count - 1));
  K_TRY(GiveRoom(copy, std::min(source.capacity, copy->maxCapacity)));
  return OfItems(KListAddList(copy, &source));
}

}  // namespace

K_TYPE_GETTER(KListList, .kind = ktkStruct)

KResult KListListInit(KListList* pList, KSizeType elementSize, KTypeArgument elementType) {
  return KListListInitEx(pList, elementSize, elementType, 0, K_INT_MAX, -1, 0, K_INT_MAX, -1, 0);
}

KResult KListListInitEx(KListList* pList, KSizeType elementSize, KTypeArgument elementType, KInt32 capacity,
                        KInt32 maxCapacity, KInt32 growthDelta, KInt32 itemDefaultCapacity,
                        KInt32 itemMaxCapacity, KInt32 itemGrowthDelta, KSizeType itemAlignment) {
  K_NOT_NULL(pList);
  K_TRY(elementType.result);
  if (!elementType.type) K_NOT_ZERO(elementSize);
  new (pList) KListList;
  K_TRY(KListInitEx(&pList->lists, sizeof(KList), nullptr, capacity, maxCapacity, growthDelta, 0));
  pList->lists.operations = &listOperations;
  const KResult result = InitNewList(pList, elementSize, elementType, itemDefaultCapacity, itemMaxCapacity,
                                     itemGrowthDelta, itemAlignment);
  if (result < 0) (void)KListDispose(&pList->lists);
  return result;
}

KResult KListListDispose(KListList* pList) {
  K_NOT_NULL(pList);
  return KListDispose(&pList->lists);
}

KResult KListListGetCount(const KListList* pList, KInt32* pValue) {
  K_NOT_NULL(pList);
  return KListGetCount(&pList->lists, pValue);
}

KResult KListListSetCount(KListList* pList, KInt32 value) {
  K_NOT_NULL(pList);
  K_NOT_NEGATIVE(value);
  while (pList->lists.count < value) K_TRY(KListListAdd(pList, pList->itemDefaultCapacity));
  return KListRemoveRange(&pList->lists, value, pList->lists.count - value);
}

KResult KListListEnsureCapacity(KListList* pList, KInt32 value) {
  K_NOT_NULL(pList);
  return OfLists(KListEnsureCapacity(&pList->lists, value));
}

KResult KListListEnsureFree(KListList* pList, KInt32 count) {
  K_NOT_NULL(pList);
  return OfLists(KListEnsureFree(&pList->lists, count));
}

KResult KListListSetCapacity(KListList* pList, KInt32 value) {
  K_NOT_NULL(pList);
  return OfLists(KListSetCapacity(&pList->lists, value));
}

KResult KListListAdd(KListList* pList, KInt32 capacity) {
  K_NOT_NULL(pList);
  return KListListInsert(pList, pList->lists.count, capacity);
}

KResult KListListInsert(KListList* pList, KInt32 index, KInt32 capacity) {
  K_INSERTION_INDEX(pList, index);
  K_NOT_NEGATIVE(capacity);
  K_ARGUMENT(capacity <= pList->newList.maxCapacity, capacity, keArgumentOutOfRange,
             "is greater than KListList item max capacity");
  K_TRY(OfLists(KListInsertValues(&pList->lists, index, &pList->newList, 1)));
  const KResult result = GiveRoom(ListAt(pList, index), capacity);
  if (result < 0) (void)KListRemoveAt(&pList->lists, index);
  return result;
}

KResult KListListAddList(KListList* pList, const KListList* pSrcList) {
  K_NOT_NULL(pList);
  return KListListInsertList(pList, pList->lists.count, pSrcList);
}

KResult KListListInsertList(KListList* pList, KInt32 index, const KListList* pSrcList) {
  K_INSERTION_INDEX(pList, index);
  K_NOT_NULL(pSrcList);
  K_TRY(OfItems(KListAddList(&pList->newList, &pSrcList->newList)));  // are the elements alike?
  KList copies(listOperations);
  for (KInt32 i = 0; i < pSrcList->lists.count; i++)
    K_TRY(AddCopy(&copies, pList->newList, *ListAt(pSrcList, i)));
  return OfLists(KListInsertValues(&pList->lists, index, copies.items, copies.count));
}

KResult KListListRemoveAt(KListList* pList, KInt32 index) {
  K_LIST_INDEX(pList, index);
  return KListRemoveAt(&pList->lists, index);
}

KResult KListListRemoveRange(KListList* pList, KInt32 index, KInt32 count) {
  K_NOT_NULL(pList);
  return OfLists(KListRemoveRange(&pList->lists, index, count));
}

KResult KListListClear(KListList* pList) {
  K_NOT_NULL(pList);
  return KListClear(&pList->lists);
}

KResult KListListClearList(KListList* pList, KInt32 listIndex) {
  return InList<KListClear>(pList, listIndex);
}
KResult KListListGetListCount(const KListList* pList, KInt32 listIndex, KInt32* pValue) {
  return InList<KListGetCount>(pList, listIndex, pValue);
}
KResult KListListGetListPtr(const KListList* pList, KInt32 listIndex, KSizeType elementSize,
                            KTypeArgument valueType, void** ppValue) {
  return InList<KListGetPtr>(pList, listIndex, elementSize, valueType, ppValue);
}
KResult KListListGetListEndPtr(const KListList* pList, KInt32 listIndex, KSizeType elementSize,
                               KTypeArgument valueType, void** ppValue) {
  return InList<KListGetEndPtr>(pList, listIndex, elementSize, valueType, ppValue);
}
KResult KListListListToArray(const KListList* pList, KInt32 listIndex, KSizeType elementSize,
                             KTypeArgument valueType, void** ppValues, KInt32* pValuesLength) {
  return InList<KListToArray>(pList, listIndex, elementSize, valueType, ppValues, pValuesLength);
}
KResult KListListEnsureListCapacity(KListList* pList, KInt32 listIndex, KInt32 value) {
  return InList<KListEnsureCapacity>(pList, listIndex, value);
}
KResult KListListSetListCapacity(KListList* pList, KInt32 listIndex, KInt32 value) {
  return InList<KListSetCapacity>(pList, listIndex, value);
}
KResult KListListAddItem(KListList* pList, KInt32 listIndex, KTypeArgument valueType, const void* pValue,
                         KSizeType valueSize) {
  return InList<KListAdd>(pList, listIndex, valueType, pValue, valueSize);
}
KResult KListListInsertItem(KListList* pList, KInt32 listIndex, KInt32 index, KTypeArgument valueType,
                            const void* pValue, KSizeType valueSize) {
  return InList<KListInsert>(pList, listIndex, index, valueType, pValue, valueSize);
}
KResult KListListAddItemRange(KListList* pList, KInt32 listIndex, KTypeArgument valueType,
                              const void* pValues, KSizeType valuesSize, KInt32 valuesLength) {
  return InList<KListAddRange>(pList, listIndex, valueType, pValues, valuesSize, valuesLength);
}
KResult KListListInsertItemRange(KListList* pList, KInt32 listIndex, KInt32 index, KTypeArgument valueType,
                                 const void* pValues, KSizeType valuesSize, KInt32 valuesLength) {
  return InList<KListInsertRange>(pList, listIndex, index, valueType, pValues, valuesSize, valuesLength);
}
KResult KListListGetItem(const KListList* pList, KInt32 listIndex, KInt32 index, KTypeArgument valueType,
                         void* pValue, KSizeType valueSize) {
  return InList<KListGet>(pList, listIndex, index, valueType, pValue, valueSize);
}
KResult KListListSetItem(KListList* pList, KInt32 listIndex, KInt32 index, KTypeArgument valueType,
                         const void* pValue, KSizeType valueSize) {
  return InList<KListSet>(pList, listIndex, index, valueType, pValue, valueSize);
}
KResult KListListGetItemPtr(const KListList* pList, KInt32 listIndex, KInt32 index, KSizeType elementSize,
                            KTypeArgument valueType, void** ppValue) {
  return InList<KListGetItemPtr>(pList, listIndex, index, elementSize, valueType, ppValue);
}
KResult KListListRemoveItemAt(KListList* pList, KInt32 listIndex, KInt32 index) {
  return InList<KListRemoveAt>(pList, listIndex, index);
}
KResult KListListRemoveItemRange(KListList* pList, KInt32 listIndex, KInt32 index, KInt32 count) {
  return InList<KListRemoveRange>(pList, listIndex, index, count);
}
