// The growable array of values that nearly everything keeps its collections in. It stands by value in its
// owner, has no lock, and knows its elements by their value operations.
//
// C++ code uses KListOf<T>, whose elements are plain C++ values; the functions below are the same list for
// code that knows a type only by its record.

#pragma once

#include "core/object/KType.h"

struct KList {
  KInt32 maxCapacity = K_INT_MAX;
  KInt32 growthDelta =
      -1;  // 0: fixed; positive: elements at a time; negative: steps of max(capacity, 4) / -delta
  KInt32 capacity = 0;
  KInt32 count = 0;
  KSizeType alignment = 0;  // 0: ordinary blocks
  KSizeType elementSize = 0;
  const KValueOperations* operations = nullptr;  // NULL: untyped bytes
  char* items = nullptr;

  KList() = default;
  explicit KList(const KValueOperations& o) : elementSize(o.size), operations(&o) {}
  ~KList();
  KList(const KList&) = delete;
  KList& operator=(const KList&) = delete;

  char* At(KInt32 index) const { return items + KSizeType(index) * elementSize; }
};
K_DECLARE_TYPE(KList);

KResult KListInit(KList* pList, KSizeType elementSize, KTypeArgument elementType);
KResult KListInitWithCapacity(KList* pList, KSizeType elementSize, KTypeArgument elementType,
                              KInt32 capacity);
KResult KListInitEx(KList* pList, KSizeType elementSize, KTypeArgument elementType, KInt32 capacity,
                    KInt32 maxCapacity, KInt32 growthDelta, KSizeType alignment);
KResult KListDispose(KList* pList);

KResult KListGetCount(const KList* pList, KInt32* pValue);
KResult KListGetCapacity(const KList* pList, KInt32* pValue);
KResult KListEnsureCapacity(KList* pList, KInt32 value);
KResult KListEnsureFree(KList* pList, KInt32 count);
KResult KListSetCapacity(KList* pList, KInt32 value);
KResult KListSetCount(KList* pList, KInt32 value);

KResult KListGet(const KList* pList, KInt32 index, KTypeArgument valueType, void* pValue,
                 KSizeType valueSize);
KResult KListSet(KList* pList, KInt32 index, KTypeArgument valueType, const void* pValue,
                 KSizeType valueSize);
KResult KListGetPtr(const KList* pList, KSizeType elementSize, KTypeArgument valueType, void** ppValue);
KResult KListGetItemPtr(const KList* pList, KInt32 index, KSizeType elementSize, KTypeArgument valueType,
                        void** ppValue);
KResult KListGetEndPtr(const KList* pList, KSizeType elementSize, KTypeArgument valueType, void** ppValue);

KResult KListInsert(KList* pList, KInt32 index, KTypeArgument valueType, const void* pValue,
                    KSizeType valueSize);
KResult KListAdd(KList* pList, KTypeArgument valueType, const void* pValue, KSizeType valueSize);
KResult KListInsertRange(KList* pList, KInt32 index, KTypeArgument valueType, const void* pValues,
                         KSizeType valuesSize, KInt32 valuesLength);
KResult KListAddRange(KList* pList, KTypeArgument valueType, const void* pValues, KSizeType valuesSize,
                      KInt32 valuesLength);
KResult KListAddList(KList* pList, const KList* pSrcList);

// What was removed is gone even when the end of an element fails; the first failure is the result.
KResult KListRemoveRange(KList* pList, KInt32 index, KInt32 count);
KResult KListRemoveAt(KList* pList, KInt32 index);
KResult KListRemove(KList* pList, KTypeArgument valueType, const void* pValue, KSizeType valueSize,
                    KInt32* pIndex);  // the first equal one; -1: none
KResult KListClear(KList* pList);

KResult KListIndexOfRange(const KList* pList, KTypeArgument valueType, const void* pValue,
                          KSizeType valueSize, KInt32 startIndex, KInt32 count, KInt32* pResult);
KResult KListIndexOf(const KList* pList, KTypeArgument valueType, const void* pValue, KSizeType valueSize,
                     KInt32* pResult);
KResult KListContains(const KList* pList, KTypeArgument valueType, const void* pValue, KSizeType valueSize,
                      KBoolean* pResult);

KResult KListCopyRangeTo(const KList* pList, KInt32 index, KInt32 count, KTypeArgument valueType,
                         void* pValues, KSizeType valuesSize,
                         KInt32 valuesLength);  // without an array: how many there are
KResult KListCopyTo(const KList* pList, KTypeArgument valueType, void* pValues, KSizeType valuesSize,
                    KInt32 valuesLength);
KResult KListToArrayRange(const KList* pList, KInt32 index, KInt32 count, KSizeType elementSize,
                          KTypeArgument valueType, void** ppValues, KInt32* pValuesLength);
KResult KListToArray(const KList* pList, KSizeType elementSize, KTypeArgument valueType, void** ppValues,
                     KInt32* pValuesLength);
KResult KListDetachArray(KList* pList, KSizeType elementSize, KTypeArgument valueType, void** ppValues,
                         KInt32* pValuesLength);

// The same operations for callers that name a type by its getter.
inline constexpr auto& KListInitByTypeOf = KListInit;
inline constexpr auto& KListGetByTypeOf = KListGet;
inline constexpr auto& KListSetByTypeOf = KListSet;
inline constexpr auto& KListGetPtrByTypeOf = KListGetPtr;
inline constexpr auto& KListGetItemPtrByTypeOf = KListGetItemPtr;
inline constexpr auto& KListGetEndPtrByTypeOf = KListGetEndPtr;
inline constexpr auto& KListInsertByTypeOf = KListInsert;
inline constexpr auto& KListAddByTypeOf = KListAdd;
inline constexpr auto& KListInsertRangeByTypeOf = KListInsertRange;
inline constexpr auto& KListAddRangeByTypeOf = KListAddRange;
inline constexpr auto& KListRemoveByTypeOf = KListRemove;
inline constexpr auto& KListIndexOfByTypeOf = KListIndexOf;
inline constexpr auto& KListContainsByTypeOf = KListContains;
inline constexpr auto& KListCopyToByTypeOf = KListCopyTo;
inline constexpr auto& KListToArrayByTypeOf = KListToArray;

// Room for `count` values at `index`, made from `pValues`, which may stand in the list itself.
KResult KListInsertValues(KList* pList, KInt32 index, const void* pValues, KInt32 count);

template <class T>
class KListOf : public KList {
 public:
  KListOf() : KList(KValueOperationsOf<T>) {}
  KListOf(KListOf&& other) noexcept : KListOf() { Swap(other); }
  KListOf& operator=(KListOf&& other) noexcept {
    Swap(other);
    return *this;
  }

  T* begin() const { return reinterpret_cast<T*>(items); }
  T* end() const { return begin() + count; }
  T& operator[](KInt32 index) const { return begin()[index]; }
  std::span<T> Span() const { return {begin(), KSizeType(count)}; }

  KResult Add(const T& value) {
    if constexpr (std::is_trivially_copyable_v<T>)
      if (count < capacity) [[likely]] {
        begin()[count++] = value;
        return 0;
      }
    return KListInsertValues(this, count, &value, 1);
  }
  KResult Insert(KInt32 index, const T& value) {
    K_IN_RANGE(index, 0, count);
    return KListInsertValues(this, index, &value, 1);
  }
  KResult AddRange(std::span<const T> values) {
    return KListInsertValues(this, count, values.data(), KInt32(values.size()));
  }
  KResult RemoveAt(KInt32 index) { return KListRemoveAt(this, index); }
  KResult Clear() { return KListClear(this); }
  KResult SetCount(KInt32 value) { return KListSetCount(this, value); }  // new elements are all zero
  KResult Reserve(KInt32 value) { return KListEnsureCapacity(this, value); }
  KResult CopyFrom(const KListOf& other) {
    if (&other == this) return 0;
    K_TRY(Clear());
    return AddRange(other.Span());
  }

 private:
  void Swap(KListOf& other) noexcept {
    std::swap(maxCapacity, other.maxCapacity);
    std::swap(growthDelta, other.growthDelta);
    std::swap(capacity, other.capacity);
    std::swap(count, other.count);
    std::swap(alignment, other.alignment);
    std::swap(items, other.items);
  }
};
