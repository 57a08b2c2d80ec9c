#include "core/services/lists/KList.h"

#include <vector>

#include "core/object/KValue.h"
#include "tests/KTest.h"

namespace {

std::vector<KInt32> Values(const KListOf<KInt32>& list) { return {list.begin(), list.end()}; }

KRef<KObject> NewObject() {
  KRef<KObject> object;
  EXPECT_EQ(KCreate(object.Out()), 0);
  return object;
}

}  // namespace

TEST(KListTest, GrowsByItsRule) {
  struct Case {
    KInt32 capacity, maxCapacity, growthDelta;
    std::vector<KInt32> capacities;  // after each element more
    const char* failure;             // of the next one
  };
  const Case cases[] = {
      {0, 16, -1, {4, 4, 4, 4, 8, 8, 8, 8, 16}, nullptr},
      {0, K_INT_MAX, -5, {1, 2}, nullptr},
      {0, K_INT_MAX, 3, {3, 3, 3, 6}, nullptr},
      {2, K_INT_MAX, 0, {2, 2}, "-6 KList is not growable"},
      {8, 10, -1, {8, 8, 8, 8, 8, 8, 8, 8}, "-12 value is greater than KList max capacity (value)"},
  };
  for (const Case& c : cases) {
    KList list;
    K_OK(KListInitEx(&list, 4, nullptr, c.capacity, c.maxCapacity, c.growthDelta, 0));
    const KInt32 value = 7;
    for (const KInt32 capacity : c.capacities) {
      K_OK(KListAdd(&list, nullptr, &value, 4));
      EXPECT_EQ(list.capacity, capacity) << &c - cases;
    }
    if (c.failure) K_FAILS(c.failure, KListAdd(&list, nullptr, &value, 4));
  }
}

TEST(KListTest, TakesItsOwnElements) {
  KListOf<KInt32> list;
  for (KInt32 i = 1; i <= 4; i++) K_OK(list.Add(i));
  K_OK(KListInsertValues(&list, 2, list.begin(), 4));  // grows, and the source lies on both sides of the gap
  EXPECT_EQ(Values(list), (std::vector<KInt32>{1, 2, 1, 2, 3, 4, 3, 4}));
  K_OK(KListAddList(&list, &list));
  EXPECT_EQ(list.count, 16);
  EXPECT_EQ(list[15], 4);
}

TEST(KListTest, OwnsHandles) {
  KListOf<KRef<KObject>> list;
  const KRef<KObject> a = NewObject(), b = NewObject();
  for (int i = 0; i < 5; i++) K_OK(list.Add(i % 2 ? a : b));
  EXPECT_EQ(a->refCount, 3);
  K_OK(list.SetCount(7));
  EXPECT_EQ(list[6], nullptr);
  K_OK(KListRemoveRange(&list, 0, 4));
  EXPECT_EQ(a->refCount, 1);
  EXPECT_EQ(b->refCount, 2);
  KInt32 index;
  K_OK(KListRemove(&list, KObjectTypeOf, &a, sizeof a, &index));
  EXPECT_EQ(index, -1);
  K_OK(KListRemove(&list, KObjectTypeOf, &b, sizeof b, &index));
  EXPECT_EQ(index, 0);
  EXPECT_EQ(b->refCount, 1);
}

TEST(KListTest, FindsObjectsThatAreEqual) {
  KListOf<KRef<KValue>> list;
  for (const KInt32 number : {3, 5}) {
    KRef<KValue> value;
    K_OK(KValueFromInt32(number, KAttributes::None, value.Out()));
    K_OK(list.Add(value));
  }
  KRef<KValue> equal;
  K_OK(KValueFromInt32(5, KAttributes::None, equal.Out()));
  KInt32 index;
  K_OK(KListIndexOf(&list, KValueTypeOf, &equal, sizeof equal, &index));
  EXPECT_EQ(index, 1);
}

TEST(KListTest, WhatFailsToEndIsGoneAllTheSame) {
  static const KValueOperations operations{
      4,       [](const void*, void*) -> KResult { return keOutOfMemory; },
      nullptr, [](void*) -> KResult { return keIO; },
      nullptr, nullptr};
  KList list(operations);
  K_OK(KListSetCount(&list, 3));
  EXPECT_EQ(KListRemoveRange(&list, 0, 2), keIO);
  EXPECT_EQ(list.count, 1);
  EXPECT_EQ(KListInsertValues(&list, 0, "abcd", 1), keOutOfMemory);
  EXPECT_EQ(list.count, 1);
  EXPECT_EQ(KListDispose(&list), keIO);
}

TEST(KListTest, ChecksTypesSizesAndRanges) {
  KList list;
  K_OK(KListInitByTypeOf(&list, 0, KInt32TypeOf));
  const KInt32 values[] = {1, 2, 3};
  KInt32 copy[3];
  K_OK(KListAddRange(&list, KInt32TypeOf, values, sizeof values, 3));
  K_FAILS("-10 hValueType is not equal to KList element type (hValueType)",
          KListAddByTypeOf(&list, KUInt32TypeOf, values, 4));
  K_FAILS("-10 valueSize is not equal to KList element size (valueSize)",
          KListAdd(&list, KInt32TypeOf, values, 8));
  K_FAILS("-12 index is greater than or equal to KList count (index)",
          KListGet(&list, 3, KInt32TypeOf, copy, sizeof(KInt32)));
  K_FAILS("-10 index plus count is greater than KList count", KListRemoveRange(&list, 2, 2));
  K_FAILS("-8 Overflow occurred", KListRemoveRange(&list, 2, K_INT_MAX));
  EXPECT_EQ(KListCopyRangeTo(&list, 1, 2, KInt32TypeOf, nullptr, 0, 0), 2);
  K_FAILS("-10 valuesLength is insufficient (valuesLength)", KListCopyTo(&list, KInt32TypeOf, copy, 8, 2));
  EXPECT_EQ(KListCopyTo(&list, KInt32TypeOf, copy, sizeof copy, 3), 3);
  EXPECT_EQ(copy[2], 3);
  void* pValues;
  KInt32 length;
  K_OK(KListDetachArray(&list, 0, KInt32TypeOf, &pValues, &length));
  EXPECT_EQ(length, 3);
  EXPECT_EQ(list.capacity, 0);
  KMemoryFree(pValues);
  K_OK(KListDispose(&list));
}
