/*
 * Converts resolutions between metres and inches with rounding.
 */
#include "media/formats/KResolution.h"

#include <cmath>

// 11811 per metre gives 29999.94, rounded 30000, so 300.
KSingle KPixelsPerInch(KUInt32 perMeter) { return std::trunc(KSingle(perMeter) * 2.54f + 0.5f) / 100; }

KUInt32 KRoundResolution(KDouble value, KUInt32 maxValue) {
  const KDouble rounded = std::trunc(value + 0.5);
  // NaN fails both comparisons and also gives 0.
  return rounded >= 0 && rounded <= maxValue ? KUInt32(rounded) : 0;
}

KUInt32 KPixelsPerMeter(KSingle perInch, KUInt32 maxValue) {
  return KRoundResolution(KDouble(perInch) * 100 / 2.54, maxValue);
}
