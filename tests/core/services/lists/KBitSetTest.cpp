#include "core/services/lists/KBitSet.h"

#include "tests/KTest.h"

TEST(KBitSetTest, TellsItsFlags) {
  KRef<KBitSet> bitSet;
  K_OK(KBitSetCreate(16, bitSet.Out()));
  bitSet->bits[1] = 0x82;
  KRef<KObject> clone;
  K_OK(KObjectClone(bitSet, clone.Out()));
  bitSet->bits[1] = 0;
  for (KInt32 i = 0; i < 16; i++) {
    KBoolean isSet, isNotSet;
    K_OK(KBitSetIsSet(static_cast<HKBitSet>(HKObject(clone)), i, &isSet));
    K_OK(KBitSetIsNotSet(static_cast<HKBitSet>(HKObject(clone)), i, &isNotSet));
    EXPECT_EQ(isSet, i == 9 || i == 15);
    EXPECT_NE(isSet, isNotSet);
  }
}

TEST(KBitSetTest, RefusesWhatItLacks) {
  KRef<KBitSet> bitSet;
  KBoolean isSet;
  K_OK(KBitSetCreate(0, bitSet.Out()));
  K_FAILS("-12 elementId is out of range (elementId)", KBitSetIsSet(bitSet, 0, &isSet));
  K_OK(KBitSetCreate(8, bitSet.Out()));
  K_FAILS("-12 elementId is out of range (elementId)", KBitSetIsSet(bitSet, 8, &isSet));
  K_FAILS("-12 elementId is out of range (elementId)", KBitSetIsNotSet(bitSet, -1, &isSet));
  K_FAILS("-11 isNotSet is NULL (isNotSet)", KBitSetIsNotSet(nullptr, 0, nullptr));
}
