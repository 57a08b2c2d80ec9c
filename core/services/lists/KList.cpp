/*
 * Keeps values of one element type side by side in a growable block and inserts, removes, searches
 * and copies them. The exported functions check their arguments and pass the work down: adding and
 * inserting end in KListInsertValues, removing in KListRemoveRange, and a change of block size in
 * SetCapacity. Elements are copied, moved and disposed through the list's operations, or handled
 * as plain bytes where an operation is absent. Slots 0 to count - 1 hold live values; the slots
 * after them, up to capacity, are raw room. Pointers into the block go stale when it is replaced
 * or its elements shift.
 */
#include "core/services/lists/KList.h"

#include "core/object/KErrorAside.h"
#include "core/services/lists/KListOwner.h"

namespace {

// Accepts 0 to count - 1, so an empty list has no valid index. Functions that insert check for
// index <= count themselves, because there the end is a valid place.
#define K_ITEM_INDEX(pList, index) \
  K_NOT_NEGATIVE(index);           \
  K_ARGUMENT(index < pList->count, index, keArgumentOutOfRange, "is greater than or equal to KList count")

// Moves values into raw slots and leaves the old slots raw, so callers free or refill those
// without disposing them. The ranges may overlap.
void MoveItems(const KList& list, char* from, char* to, KInt32 count) {
  if (!list.operations || !list.operations->move) {
    // The count is tested because an empty list may have null items, and memmove does not allow
    // null pointers even for zero bytes.
    if (count > 0) std::memmove(to, from, KSizeType(count) * list.elementSize);
    return;
  }
  const KSSizeType size = KSSizeType(list.elementSize);
  // Moving down starts with the first element and moving up with the last. Shifting slots 2 and 3
  // up by one must move 3 to 4 before 2 to 3, or the value in 3 would be lost.
  const bool isForward = to < from;  // overlapping elements are not run over
  for (KSSizeType i = 0; i < count; i++) {
    const KSSizeType at = (isForward ? i : count - 1 - i) * size;
    list.operations->move(from + at, to + at);
  }
}

// Goes on after a failure so that the remaining elements are disposed too, and returns the first
// failure.
KResult DisposeItems(const KList& list, char* items, KInt32 count) {
  KResult result = 0;
  if (list.operations && list.operations->dispose)
    for (KInt32 i = 0; i < count; i++)
      KKeepFirst(result, list.operations->dispose(items + KSizeType(i) * list.elementSize));
  return result;
}

// All or nothing.
KResult CopyItems(const KList& list, const char* from, char* to, KInt32 count) {
  if (!list.operations || !list.operations->copy) {
    if (count > 0) std::memcpy(to, from, KSizeType(count) * list.elementSize);
    return 0;
  }
  for (KInt32 i = 0; i < count; i++) {
    const KSizeType at = KSizeType(i) * list.elementSize;
    // On failure at element i the i copies already made are disposed, which leaves the target raw
    // again. The result of that clean-up is dropped so that the caller sees why the copy failed.
    if (const KResult result = list.operations->copy(from + at, to + at); result < 0) {
      (void)DisposeItems(list, to, i);
      return result;
    }
  }
  return 0;
}

// The alignment field decides which allocator the block belongs to, so it must not change while
// the list holds a block.
void FreeItems(const KList& list, char* items) {
  if (list.alignment)
    KMemoryAlignedFree(items);
  else
    KMemoryFree(items);
}

// Gives the list a block of exactly this capacity. The caller ensures that capacity is not below
// count; zero frees the block and is meant for an empty list. The list's fields change only after
// the allocation has succeeded.
KResult SetCapacity(KList* pList, KInt32 capacity) {
  void* pItems = nullptr;
  if (capacity > 0) {
    // Reallocation may carry the bytes to another address, which is right only for elements
    // without a move operation. Aligned blocks come from another allocator and take the longer way
    // below.
    if (!pList->alignment && !(pList->operations && pList->operations->move)) {
      pItems = pList->items;
      K_TRY(KMemoryReallocArray(pList->elementSize, &pItems, capacity));
      pList->items = static_cast<char*>(pItems);
      pList->capacity = capacity;
      return 0;
    }
    K_TRY(pList->alignment
              ? KMemoryAlignedAllocArray(pList->elementSize, capacity, pList->alignment, 0, &pItems)
              : KMemoryAllocArray(pList->elementSize, capacity, &pItems));
    MoveItems(*pList, pList->items, static_cast<char*>(pItems), pList->count);
  }
  FreeItems(*pList, pList->items);
  pList->items = static_cast<char*>(pItems);
  pList->capacity = capacity;
  return 0;
}

// Accepts an empty range at the very end. With 5 elements, index 3 and count 2 pass, index 5 and
// count 0 pass, and index 3 and count 3 fail. The sum is first made in 64 bits so that it cannot
// wrap.
KResult CheckRange(const KList* pList, KInt32 index, KInt32 count) {
  K_NOT_NEGATIVE(index);
  K_NOT_NEGATIVE(count);
  if (KInt64(index) + count > K_INT_MAX) return KErrorReportW(keOverflow);
  if (index + count > pList->count)
    return KErrorReportW(keArgument, u"index plus count is greater than KList count");
  return 0;
}

// The caller names the element by type, by size or by both. A zero size is accepted only together
// with a type, and whatever is given must match the list.
KResult CheckArray(const KList* pList, KSizeType elementSize, const KTypeArgument& valueType) {
  K_TRY(valueType.result);
  if (!valueType.type) K_NOT_ZERO(elementSize);
  if (valueType.type) K_ITEM_TYPE(pList, valueType);
  if (elementSize) K_ITEM_SIZE(pList, elementSize);
  return 0;
}

}  // namespace

K_TYPE_GETTER(KList, .kind = ktkStruct)

KList::~KList() {
  // KListDispose frees the block as well and leaves items null, so the test below frees only a
  // block that did not go this way. A destructor has no result to return, so a failure is handed
  // to KErrorSuppressed.
  if (operations && operations->dispose && count > 0) {
    const KErrorAside aside;
    if (const KResult result = KListDispose(this); result < 0) KErrorSuppressed(result);
  }
  if (items) FreeItems(*this, items);
}

KResult KListInit(KList* pList, KSizeType elementSize, KTypeArgument elementType) {
  return KListInitWithCapacity(pList, elementSize, elementType, 0);
}

// Sets no limit of its own, ordinary blocks and a growthDelta of -1, with which a list growing one
// by one from empty gets capacities of 4, 8, 16 and so on.
KResult KListInitWithCapacity(KList* pList, KSizeType elementSize, KTypeArgument elementType,
                              KInt32 capacity) {
  return KListInitEx(pList, elementSize, elementType, capacity, K_INT_MAX, -1, 0);
}

KResult KListInitEx(KList* pList, KSizeType elementSize, KTypeArgument elementType, KInt32 capacity,
                    KInt32 maxCapacity, KInt32 growthDelta, KSizeType alignment) {
  K_NOT_NULL(pList);
  K_TRY(elementType.result);
  if (!elementType.type) K_NOT_ZERO(elementSize);
  K_NOT_NEGATIVE(capacity);
  K_NOT_NEGATIVE(maxCapacity);
  if (capacity > maxCapacity)
    return KErrorReportW(keArgument, u"capacity is greater than maxCapacity", u"capacity");
  const KValueOperations* operations = KListOperationsOf(elementType.type);
  // With operations the element size comes from them; the caller may pass 0 or exactly that size.
  if (operations) {
    K_ARGUMENT(elementSize == 0 || elementSize == operations->size, elementSize, keArgument,
               "is not equal to hElementType value size");
    elementSize = operations->size;
  }
  // Constructs over the memory without destroying what is there, so a list that still owns a block
  // must be disposed first. The argument checks come before this, so a rejected call leaves the
  // memory untouched.
  new (pList) KList;
  pList->maxCapacity = maxCapacity;
  pList->growthDelta = growthDelta;
  pList->alignment = alignment;
  pList->elementSize = elementSize;
  pList->operations = operations;
  // Comes last because SetCapacity reads the alignment, element size and operations. If it fails,
  // the list is still a valid empty one.
  return capacity > 0 ? SetCapacity(pList, capacity) : KResult(0);
}

// The block is freed even when an element fails to dispose. Element type and growth settings stay,
// so the list can be filled again, and a second call finds nothing to dispose.
KResult KListDispose(KList* pList) {
  K_NOT_NULL(pList);
  const KResult result = DisposeItems(*pList, pList->items, pList->count);
  FreeItems(*pList, std::exchange(pList->items, nullptr));
  pList->count = pList->capacity = 0;
  return result;
}

KResult KListGetCount(const KList* pList, KInt32* pValue) { K_GET(pList, count, pValue); }
KResult KListGetCapacity(const KList* pList, KInt32* pValue) { K_GET(pList, capacity, pValue); }

KResult KListEnsureCapacity(KList* pList, KInt32 value) {
  K_NOT_NULL(pList);
  K_NOT_NEGATIVE(value);
  if (value <= pList->capacity) return 0;
  if (pList->growthDelta == 0) return KErrorReportW(keNotSupported, u"KList is not growable");
  const KInt64 delta = pList->growthDelta;
  // A negative delta takes a fraction of the capacity: at capacity 16 and delta -2 the step is 8.
  // The lower bound of 1 covers a fraction that rounds to zero, such as 4 / 8, which would
  // otherwise be divided by below.
  const KInt64 step = std::max<KInt64>(1, delta > 0 ? delta : std::max(pList->capacity, 4) / -delta);
  // Rounds up to whole steps. From capacity 4 with step 4, a request for 13 takes (9 + 3) / 4 = 3
  // steps and gives 16.
  const KInt64 steps = (KInt64(value) - pList->capacity + step - 1) / step;
  const KInt64 capacity = std::min<KInt64>(K_INT_MAX, pList->capacity + steps * step);
  K_ARGUMENT(capacity <= pList->maxCapacity, value, keArgumentOutOfRange,
             "is greater than KList max capacity");
  return SetCapacity(pList, KInt32(capacity));
}

// Counts free slots beyond the present elements, not beyond the present capacity: with 6 elements
// in 8 slots, asking for 2 changes nothing.
KResult KListEnsureFree(KList* pList, KInt32 count) {
  K_NOT_NULL(pList);
  K_NOT_NEGATIVE(count);
  if (KInt64(count) + pList->count > K_INT_MAX) return KErrorReportW(keOverflow);
  return KListEnsureCapacity(pList, count + pList->count);
}

KResult KListSetCapacity(KList* pList, KInt32 value) {
  K_NOT_NULL(pList);
  K_NOT_NEGATIVE(value);
  // Elements are not cut off here; a smaller list needs KListSetCount or a removal first. Zero is
  // accepted for an empty list and gives its block back.
  K_ARGUMENT(value >= pList->count, value, keArgumentOutOfRange, "is less than KList count");
  K_ARGUMENT(value <= pList->maxCapacity, value, keArgumentOutOfRange, "is greater than KList max capacity");
  if (value == pList->capacity) return 0;
  if (pList->growthDelta == 0) return KErrorReportW(keNotSupported, u"KList is not resizable");
  return SetCapacity(pList, value);
}

KResult KListSetCount(KList* pList, KInt32 value) {
  K_NOT_NULL(pList);
  K_NOT_NEGATIVE(value);
  // Shrinking disposes the tail; an equal count becomes an empty removal.
  if (value <= pList->count) return KListRemoveRange(pList, value, pList->count - value);
  K_TRY(KListEnsureCapacity(pList, value));
  // New typed slots count as live values from here on and will be disposed later, so they must not
  // keep leftover bytes. Untyped slots are left as they are, and the caller fills them.
  if (pList->operations)
    std::memset(pList->At(pList->count), 0, KSizeType(value - pList->count) * pList->elementSize);
  pList->count = value;
  return 0;
}

KResult KListGet(const KList* pList, KInt32 index, KTypeArgument valueType, void* pValue,
                 KSizeType valueSize) {
  K_NOT_NULL(pList);
  K_ITEM_INDEX(pList, index);
  K_TRY(KListCheckValue(pList, valueType, pValue, valueSize));
  // Copies as into raw storage: whatever pValue held before is not disposed, and the caller owns
  // the copy.
  return CopyItems(*pList, pList->At(index), static_cast<char*>(pValue), 1);
}

KResult KListSet(KList* pList, KInt32 index, KTypeArgument valueType, const void* pValue,
                 KSizeType valueSize) {
  K_NOT_NULL(pList);
  K_ITEM_INDEX(pList, index);
  K_TRY(KListCheckValue(pList, valueType, pValue, valueSize));
  // The slot already holds a live value, so this assigns instead of using CopyItems, which expects
  // a raw target.
  return KAssignValue(KListValueOperations(*pList), pValue, pList->At(index));
}

KResult KListGetPtr(const KList* pList, KSizeType elementSize, KTypeArgument valueType, void** ppValue) {
  K_NOT_NULL(pList);
  // An empty list has no elements to mismatch, so the caller must only name some type or size. The
  // pointer returned may then be null.
  if (pList->count > 0)
    K_TRY(CheckArray(pList, elementSize, valueType));
  else if (!valueType.type)
    K_NOT_ZERO(elementSize);
  K_NOT_NULL(ppValue);
  *ppValue = pList->items;
  return 0;
}

KResult KListGetItemPtr(const KList* pList, KInt32 index, KSizeType elementSize, KTypeArgument valueType,
                        void** ppValue) {
  K_NOT_NULL(pList);
  // Once the index is valid the list is not empty, so KListGetPtr makes its full type and size
  // check.
  K_ITEM_INDEX(pList, index);
  K_TRY(KListGetPtr(pList, elementSize, valueType, ppValue));
  *ppValue = pList->At(index);
  return 0;
}

KResult KListGetEndPtr(const KList* pList, KSizeType elementSize, KTypeArgument valueType, void** ppValue) {
  K_TRY(KListGetPtr(pList, elementSize, valueType, ppValue));
  *ppValue = pList->At(pList->count);
  return 0;
}

// Checks neither index nor count against the list; callers must pass 0 <= index <= count. On
// failure the elements are back as they were, though the capacity may have grown.
KResult KListInsertValues(KList* pList, KInt32 index, const void* pValues, KInt32 count) {
  const char* values = static_cast<const char*>(pValues);
  const char *first = pList->items, *end = pList->At(pList->count);
  const bool isOwn = std::less_equal()(first, values) && std::less()(values, end);
  // Kept as an offset because KListEnsureFree may replace the block and leave pValues dangling.
  const KSizeType ownOffset = isOwn ? KSizeType(values - first) : 0;
  K_TRY(KListEnsureFree(pList, count));
  char* gap = pList->At(index);
  const KSizeType gapSize = KSizeType(count) * pList->elementSize;
  MoveItems(*pList, gap, gap + gapSize, pList->count - index);
  KResult result = 0;
  if (!isOwn) {
    result = CopyItems(*pList, values, gap, count);
  } else {  // what stood behind the gap has moved
    const KSizeType gapOffset = KSizeType(gap - pList->items);
    // Splits the source at the gap. With 4-byte elements A B C D, inserting B C at index 2 gives
    // gapSize 8, gapOffset 8 and ownOffset 4, so before is 4. B is still at offset 4, while C has
    // moved from 8 to 16, which is 4 + 4 + 8. The result is A B B C C D.
    const KSizeType before = std::min(gapSize, gapOffset > ownOffset ? gapOffset - ownOffset : 0);
    const KInt32 countBefore = KInt32(before / pList->elementSize);
    result = CopyItems(*pList, pList->items + ownOffset, gap, countBefore);
    if (result >= 0)
      if (result = CopyItems(*pList, pList->items + ownOffset + before + gapSize, gap + before,
                             count - countBefore);
          result < 0)
        (void)DisposeItems(*pList, gap, countBefore);
  }
  if (result < 0) {
    // By now the gap is raw again, so closing it only means moving the tail back.
    MoveItems(*pList, gap + gapSize, gap, pList->count - index);
    return result;
  }
  pList->count += count;
  return 0;
}

KResult KListInsert(KList* pList, KInt32 index, KTypeArgument valueType, const void* pValue,
                    KSizeType valueSize) {
  K_NOT_NULL(pList);
  K_NOT_NEGATIVE(index);
  K_ARGUMENT(index <= pList->count, index, keArgumentOutOfRange, "is greater than KList count");
  K_TRY(KListCheckValue(pList, valueType, pValue, valueSize));
  return KListInsertValues(pList, index, pValue, 1);
}

KResult KListAdd(KList* pList, KTypeArgument valueType, const void* pValue, KSizeType valueSize) {
  // Needed here because count is read before KListInsert makes its own check.
  K_NOT_NULL(pList);
  return KListInsert(pList, pList->count, valueType, pValue, valueSize);
}

KResult KListInsertRange(KList* pList, KInt32 index, KTypeArgument valueType, const void* pValues,
                         KSizeType valuesSize, KInt32 valuesLength) {
  K_NOT_NULL(pList);
  K_NOT_NEGATIVE(index);
  K_ARGUMENT(index <= pList->count, index, keArgumentOutOfRange, "is greater than KList count");
  K_NOT_NEGATIVE(valuesLength);
  K_ITEM_TYPE(pList, valueType);
  if (valuesSize > 0) K_NOT_NULL(pValues);
  KSizeType size;
  K_TRY(KArraySize(pList->elementSize, valuesLength, &size));
  // The size must match exactly: 3 elements of 8 bytes need 24. A zero length therefore needs a
  // zero size, and pValues may then be null.
  K_ARGUMENT(valuesSize == size, valuesSize, keArgument,
             "is not equal to KList element size times valuesLength");
  return valuesLength > 0 ? KListInsertValues(pList, index, pValues, valuesLength) : KResult(0);
}

KResult KListAddRange(KList* pList, KTypeArgument valueType, const void* pValues, KSizeType valuesSize,
                      KInt32 valuesLength) {
  K_NOT_NULL(pList);
  return KListInsertRange(pList, pList->count, valueType, pValues, valuesSize, valuesLength);
}

KResult KListAddList(KList* pList, const KList* pSrcList) {
  K_NOT_NULL(pList);
  K_NOT_NULL(pSrcList);
  if (pList->operations != pSrcList->operations)
    return KErrorReportW(keArgument, u"Source KList element type is not equal to KList element type",
                         u"pSrcList");
  if (pList->elementSize != pSrcList->elementSize)
    return KErrorReportW(keArgument, u"Source KList element size is not equal to KList element size",
                         u"pSrcList");
  // A list may be added to itself. Its count is passed by value before anything changes, and
  // KListInsertValues recognises the source as its own, so A B becomes A B A B.
  return pSrcList->count > 0 ? KListInsertValues(pList, pList->count, pSrcList->items, pSrcList->count)
                             : KResult(0);
}

KResult KListRemoveRange(KList* pList, KInt32 index, KInt32 count) {
  K_NOT_NULL(pList);
  K_TRY(CheckRange(pList, index, count));
  if (count == 0) return 0;
  const KResult result = DisposeItems(*pList, pList->At(index), count);
  // Closes the hole over slots that are already disposed. Removing 2 of 5 elements at index 1
  // moves 5 - 1 - 2 = 2 elements from slot 3 to slot 1. The capacity stays.
  MoveItems(*pList, pList->At(index + count), pList->At(index), pList->count - index - count);
  pList->count -= count;
  return result;
}

KResult KListRemoveAt(KList* pList, KInt32 index) {
  K_NOT_NULL(pList);
  K_ITEM_INDEX(pList, index);
  return KListRemoveRange(pList, index, 1);
}

KResult KListRemove(KList* pList, KTypeArgument valueType, const void* pValue, KSizeType valueSize,
                    KInt32* pIndex) {
  KInt32 index;
  K_TRY(KListIndexOf(pList, valueType, pValue, valueSize, &index));
  // Written before the removal, so the index is known even if disposing the element fails. Finding
  // nothing counts as success.
  if (pIndex) *pIndex = index;
  return index < 0 ? KResult(0) : KListRemoveAt(pList, index);
}

KResult KListClear(KList* pList) {
  K_NOT_NULL(pList);
  if (pList->count == 0) return 0;
  return KListRemoveRange(pList, 0, pList->count);
}

KResult KListIndexOfRange(const KList* pList, KTypeArgument valueType, const void* pValue,
                          KSizeType valueSize, KInt32 startIndex, KInt32 count, KInt32* pResult) {
  K_NOT_NULL(pList);
  K_NOT_NULL(pValue);
  K_NOT_NULL(pResult);
  K_ITEM_TYPE(pList, valueType);
  K_ITEM_SIZE(pList, valueSize);
  K_NOT_NEGATIVE(startIndex);
  K_NOT_NEGATIVE(count);
  if (KInt64(startIndex) + count > K_INT_MAX) return KErrorReportW(keOverflow);
  if (startIndex + count > pList->count)
    return KErrorReportW(keArgumentOutOfRange, u"startIndex plus count is greater than KList count");
  // Taken through KListValueOperations because the list's own operations pointer is null for
  // untyped elements.
  const KValueOperations operations = KListValueOperations(*pList);
  *pResult = -1;
  for (KInt32 i = startIndex; i < startIndex + count && *pResult < 0; i++)
    if (KEqualValues(operations, pList->At(i), pValue)) *pResult = i;
  return 0;
}

KResult KListIndexOf(const KList* pList, KTypeArgument valueType, const void* pValue, KSizeType valueSize,
                     KInt32* pResult) {
  K_NOT_NULL(pList);
  return KListIndexOfRange(pList, valueType, pValue, valueSize, 0, pList->count, pResult);
}

KResult KListContains(const KList* pList, KTypeArgument valueType, const void* pValue, KSizeType valueSize,
                      KBoolean* pResult) {
  K_NOT_NULL(pResult);
  KInt32 index;
  K_TRY(KListIndexOf(pList, valueType, pValue, valueSize, &index));
  *pResult = index >= 0;
  return 0;
}

KResult KListCopyRangeTo(const KList* pList, KInt32 index, KInt32 count, KTypeArgument valueType,
                         void* pValues, KSizeType valuesSize, KInt32 valuesLength) {
  K_NOT_NULL(pList);
  K_TRY(CheckRange(pList, index, count));
  K_NOT_NEGATIVE(valuesLength);
  K_ITEM_TYPE(pList, valueType);
  // Asks only for the size needed. As on success below, the result is the element count, so
  // callers must test for result < 0 and not for non-zero.
  if (!pValues && valuesSize == 0) return count;
  K_NOT_NULL(pValues);
  KSizeType size;
  K_TRY(KArraySize(pList->elementSize, valuesLength, &size));
  // valuesSize describes the whole target array, which may be longer than the range; slots past
  // count are not written.
  K_ARGUMENT(valuesSize == size, valuesSize, keArgument,
             "is not equal to KList element size times valuesLength");
  K_ARGUMENT(valuesLength >= count, valuesLength, keArgument, "is insufficient");
  K_TRY(CopyItems(*pList, pList->At(index), static_cast<char*>(pValues), count));
  return count;
}

KResult KListCopyTo(const KList* pList, KTypeArgument valueType, void* pValues, KSizeType valuesSize,
                    KInt32 valuesLength) {
  K_NOT_NULL(pList);
  return KListCopyRangeTo(pList, 0, pList->count, valueType, pValues, valuesSize, valuesLength);
}

KResult KListToArrayRange(const KList* pList, KInt32 index, KInt32 count, KSizeType elementSize,
                          KTypeArgument valueType, void** ppValues, KInt32* pValuesLength) {
  K_NOT_NULL(pList);
  K_TRY(CheckArray(pList, elementSize, valueType));
  K_TRY(CheckRange(pList, index, count));
  K_NOT_NULL(ppValues);
  K_NOT_NULL(pValuesLength);
  void* pValues = nullptr;
  // An empty range gives a null array and length 0. The array is an ordinary block even if the
  // list's own is aligned.
  if (count > 0) K_TRY(KMemoryAllocArray(pList->elementSize, count, &pValues));
  if (const KResult result = CopyItems(*pList, pList->At(index), static_cast<char*>(pValues), count);
      result < 0) {
    // CopyItems has already disposed its partial copies, so only the block is left to free.
    KMemoryFree(pValues);
    return result;
  }
  *ppValues = pValues;
  *pValuesLength = count;
  return 0;
}

KResult KListToArray(const KList* pList, KSizeType elementSize, KTypeArgument valueType, void** ppValues,
                     KInt32* pValuesLength) {
  K_NOT_NULL(pList);
  return KListToArrayRange(pList, 0, pList->count, elementSize, valueType, ppValues, pValuesLength);
}

// Hands over the block itself without copying, so the caller now owns both the memory and the
// elements. A list with a non-zero alignment gives away an aligned block, and a block that was
// reserved but not filled is passed on with length 0.
KResult KListDetachArray(KList* pList, KSizeType elementSize, KTypeArgument valueType, void** ppValues,
                         KInt32* pValuesLength) {
  K_NOT_NULL(pList);
  K_TRY(CheckArray(pList, elementSize, valueType));
  K_NOT_NULL(ppValues);
  K_NOT_NULL(pValuesLength);
  *ppValues = std::exchange(pList->items, nullptr);
  *pValuesLength = std::exchange(pList->count, 0);
  // Must follow the loss of the block, or the next insertion would take the old capacity for room
  // that is there.
  pList->capacity = 0;
  return 0;
}
