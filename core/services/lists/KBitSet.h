// A fixed number of flags. Whoever fills one sets the bits itself.

#pragma once

#include "core/object/KObject.h"

struct KBitSet final : KObject {
  KInt32 elementCount = 0;
  KUInt8* bits = nullptr;  // flag i is bit i % 8, from the lowest, of byte i / 8

  ~KBitSet() override;
  KResult Clone(HKObject* phClone) override;
};
using HKBitSet = KBitSet*;
K_DECLARE_TYPE(KBitSet);

KResult KBitSetCreate(KInt32 elementCount, HKBitSet* phBitSet);  // no flag is set
KResult KBitSetIsSet(HKBitSet hBitSet, KInt32 elementId, KBoolean* pIsSet);
KResult KBitSetIsNotSet(HKBitSet hBitSet, KInt32 elementId, KBoolean* pIsNotSet);
