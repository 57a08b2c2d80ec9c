#include "core/services/lists/KListList.h"

#include "tests/KTest.h"

namespace {

KResult Add(KListList* pList, KInt32 listIndex, KInt32 value) {
  return KListListAddItem(pList, listIndex, KInt32TypeOf, &value, sizeof value);
}

KInt32 Item(const KListList* pList, KInt32 listIndex, KInt32 index) {
  KInt32 value = -1;
  EXPECT_EQ(KListListGetItem(pList, listIndex, index, KInt32TypeOf, &value, sizeof value), 0);
  return value;
}

}  // namespace

TEST(KListListTest, KeepsItsListsApart) {
  KListList list;
  K_OK(KListListInit(&list, 0, KInt32TypeOf));
  for (KInt32 i = 0; i < 10; i++) {
    K_OK(KListListInsert(&list, 0, i));
    for (KInt32 k = 0; k <= i; k++) K_OK(Add(&list, 0, i * 100 + k));
  }
  K_OK(KListListRemoveAt(&list, 1));
  K_OK(KListListAddList(&list, &list));  // grows under its own lists
  KInt32 count;
  K_OK(KListListGetCount(&list, &count));
  ASSERT_EQ(count, 18);
  K_OK(Add(&list, 0, 7));
  EXPECT_EQ(Item(&list, 0, 10), 7);
  for (const KInt32 listIndex : {1, 10}) {
    K_OK(KListListGetListCount(&list, listIndex, &count));
    EXPECT_EQ(count, 8);
    EXPECT_EQ(Item(&list, listIndex, 7), 707);
  }
  K_OK(KListListSetCount(&list, 20));
  K_OK(KListListGetListCount(&list, 19, &count));
  EXPECT_EQ(count, 0);
}

TEST(KListListTest, OwnsItsElements) {
  KRef<KObject> object;
  K_OK(KCreate(object.Out()));
  {
    KListList list;
    K_OK(KListListInit(&list, 0, KObjectTypeOf));
    K_OK(KListListAdd(&list, 0));
    K_OK(KListListAddItem(&list, 0, KObjectTypeOf, &object, sizeof object));
    K_OK(KListListAddList(&list, &list));
    EXPECT_EQ(object->refCount, 3);
    K_OK(KListListRemoveAt(&list, 0));
    EXPECT_EQ(object->refCount, 2);
  }
  EXPECT_EQ(object->refCount, 1);
}

TEST(KListListTest, SaysWhichListIsMeant) {
  KListList list;
  K_OK(KListListInitEx(&list, 0, KInt32TypeOf, 1, 1, -1, 2, 2, -1, 0));
  K_OK(KListListAdd(&list, 2));
  K_OK(Add(&list, 0, 1));
  K_OK(Add(&list, 0, 2));
  K_FAILS("-12 value is greater than KListList item max capacity (value)", Add(&list, 0, 3));
  K_FAILS("-12 listIndex is greater than or equal to KListList count (listIndex)", Add(&list, 1, 3));
  K_FAILS("-12 index is greater than KListList count (index)", KListListInsert(&list, 2, 0));
  K_FAILS("-12 value is greater than KListList max capacity (value)", KListListInsert(&list, 1, 0));
  K_FAILS("-12 capacity is greater than KListList item max capacity (capacity)", KListListAdd(&list, 3));
  K_FAILS("-10 index plus count is greater than KListList item count",
          KListListRemoveItemRange(&list, 0, 1, 2));
  KInt64 wide = 0;
  K_FAILS("-10 valueSize is not equal to KListList element size (valueSize)",
          KListListSetItem(&list, 0, 0, KInt32TypeOf, &wide, sizeof wide));
  KListList other;
  K_OK(KListListInit(&other, 0, KUInt32TypeOf));
  K_FAILS("-10 Source KListList element type is not equal to KListList element type (pSrcList)",
          KListListAddList(&list, &other));
  K_FAILS("-10 itemDefaultCapacity is greater than itemMaxCapacity (itemDefaultCapacity)",
          KListListInitEx(&other, 4, nullptr, 1, 1, -1, 3, 2, -1, 0));
  EXPECT_EQ(other.lists.items, nullptr);
}

TEST(KListListTest, CopiesObeyTheRulesOfTheirNewPlace) {
  KListList free, strict;
  K_OK(KListListInit(&free, 0, KInt32TypeOf));
  K_OK(KListListInitEx(&strict, 0, KInt32TypeOf, 0, 9, -1, 0, 2, -1, 0));
  K_OK(KListListAdd(&free, 5));
  K_OK(Add(&free, 0, 1));
  K_OK(Add(&free, 0, 2));
  K_OK(KListListAddList(&strict, &free));
  EXPECT_EQ(Item(&strict, 0, 1), 2);
  K_FAILS("-12 value is greater than KListList item max capacity (value)", Add(&strict, 0, 3));
  K_OK(Add(&free, 0, 3));
  K_FAILS("-12 value is greater than KListList item max capacity (value)", KListListAddList(&strict, &free));
  KInt32 count;
  K_OK(KListListGetCount(&strict, &count));
  EXPECT_EQ(count, 1);
}

TEST(KListListTest, FixedListsGetTheirRoomOnce) {
  KListList list;
  K_OK(KListListInitEx(&list, 0, KInt32TypeOf, 0, 9, -1, 0, 9, 0, 0));
  K_OK(KListListAdd(&list, 2));
  K_OK(Add(&list, 0, 1));
  K_OK(KListListAddList(&list, &list));
  K_OK(Add(&list, 1, 2));
  K_FAILS("-6 KListList item is not growable", Add(&list, 1, 3));
  K_FAILS("-6 KListList item is not resizable", KListListSetListCapacity(&list, 1, 3));
}
