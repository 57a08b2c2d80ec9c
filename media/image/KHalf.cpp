#include "media/image/KHalf.h"

#include <bit>

#include "core/base/KVectorised.h"

// Moving the exponent by a multiplication gives numbers without a leading one their right value as well.
K_VECTORISED static void Widen(const KUInt16* __restrict pHalf, KSingle* __restrict pFloat, KInt32 count) {
  for (KInt32 i = 0; i < count; i++) {
    const KUInt32 magnitude = pHalf[i] & 0x7FFFu, sign = (pHalf[i] & 0x8000u) << 16;
    const KUInt32 finite = std::bit_cast<KUInt32>(std::bit_cast<KSingle>(magnitude << 13) * 0x1p112f);
    const KUInt32 infinite = magnitude >= 0x7C00 ? 0x7F800000u : 0;
    pFloat[i] = std::bit_cast<KSingle>(sign | finite | infinite);
  }
}

KResult KHalfToSingleArray(const KUInt16* pHalf, KSingle* pFloat, KInt32 count) {
  K_NOT_NULL(pHalf);
  K_NOT_NULL(pFloat);
  K_NOT_NEGATIVE(count);
  Widen(pHalf, pFloat, count);
  return 0;
}
