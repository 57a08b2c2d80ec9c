#include "core/services/lists/KStack.h"

#include "tests/KTest.h"

TEST(KStackTest, GivesBackTheNewestFirst) {
  KStack stack;
  K_OK(KStackInitEx(&stack, 4, nullptr, 2, K_INT_MAX, 0, 0));
  for (const KInt32 value : {1, 2}) K_OK(KStackPush(&stack, nullptr, &value, 4));
  KInt32 value = 3;
  K_FAILS("-6 KStack is not growable", KStackPush(&stack, nullptr, &value, 4));
  K_FAILS("-12 value is less than zero (value)", KStackEnsureCapacity(&stack, -1));
  void* pTop;
  K_OK(KStackPeekPtr(&stack, 4, nullptr, &pTop));
  EXPECT_EQ(*static_cast<KInt32*>(pTop), 2);
  K_FAILS("-12 elementSize is zero (elementSize)", KStackPeekPtr(&stack, 0, nullptr, &pTop));
  K_FAILS("-10 elementSize is not equal to KStack element size (elementSize)",
          KStackPeekPtr(&stack, 8, nullptr, &pTop));
  K_FAILS("-11 pValue is NULL (pValue)", KStackPop(&stack, nullptr, nullptr, 4));
  K_OK(KStackPop(&stack, nullptr, nullptr, 0));
  K_OK(KStackPop(&stack, nullptr, &value, 4));
  EXPECT_EQ(value, 1);
  K_FAILS("-7 KStack is empty", KStackPop(&stack, nullptr, &value, 4));
  K_FAILS("-7 KStack is empty", KStackPeekPtr(&stack, 4, nullptr, &pTop));
  K_OK(KStackDispose(&stack));
}

TEST(KStackTest, OwnsWhatWasPushedAndGivesItAway) {
  KRef<KObject> object, popped;
  K_OK(KCreate(object.Out()));
  {
    KStack stack;
    K_OK(KStackInit(&stack, 0, KObjectTypeOf));
    for (int i = 0; i < 3; i++) K_OK(KStackPush(&stack, KObjectTypeOf, &object, sizeof object));
    K_OK(KStackPop(&stack, KObjectTypeOf, popped.Out(), sizeof(HKObject)));
    EXPECT_EQ(object->refCount, 4);
  }
  EXPECT_EQ(object->refCount, 2);
}
