#include "core/services/lists/KBitSet.h"

#include "core/object/KType.h"

static constexpr KMethod constructors[] = {KMethodOf<KBitSetCreate>(u"KBitSetCreate")};
K_OBJECT_TYPE(KBitSet, KObject, .constructors = constructors)

static KSizeType ByteCount(KInt32 elementCount) { return KSizeType(elementCount) / 8 + 1; }

KBitSet::~KBitSet() { KMemoryFree(bits); }

KResult KBitSet::Clone(HKObject* phClone) {
  KRef<KBitSet> clone;
  K_TRY(KBitSetCreate(elementCount, clone.Out()));
  std::memcpy(clone->bits, bits, ByteCount(elementCount));
  *phClone = clone.Detach();
  return 0;
}

KResult KBitSetCreate(KInt32 elementCount, HKBitSet* phBitSet) {
  K_NOT_NEGATIVE(elementCount);
  K_NOT_NULL(phBitSet);
  KRef<KBitSet> bitSet;
  K_TRY(KCreate(bitSet.Out()));
  void* pBits;
  K_TRY(KMemoryAllocZeroed(ByteCount(elementCount), &pBits));
  bitSet->bits = static_cast<KUInt8*>(pBits);
  bitSet->elementCount = elementCount;
  *phBitSet = bitSet.Detach();
  return 0;
}

KResult KBitSetIsSet(HKBitSet hBitSet, KInt32 elementId, KBoolean* pIsSet) {
  K_NOT_NULL(hBitSet);
  K_ARGUMENT_AS(pIsSet, u"isSet", keArgumentNull, "is NULL");
  K_IN_RANGE(elementId, 0, hBitSet->elementCount - 1);
  *pIsSet = (hBitSet->bits[elementId / 8] >> elementId % 8 & 1) != 0;
  return 0;
}

KResult KBitSetIsNotSet(HKBitSet hBitSet, KInt32 elementId, KBoolean* pIsNotSet) {
  K_ARGUMENT_AS(pIsNotSet, u"isNotSet", keArgumentNull, "is NULL");
  K_TRY(KBitSetIsSet(hBitSet, elementId, pIsNotSet));
  *pIsNotSet = !*pIsNotSet;
  return 0;
}
