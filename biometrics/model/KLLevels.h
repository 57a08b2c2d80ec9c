// Values of face features in 4 bits: 15 levels from -0.15 to 0.15.

#pragma once

#include <span>

#include "core/base/KTypes.h"

inline constexpr KInt32 klMiddleLevel = 7;  // stands for 0

// Which vectors may be stored so: those of the small, the medium and the large network.
inline bool KLIsCompactable(KUInt8 kind, KInt32 count) { return kind <= 2 && count == (kind ? 512 : 256); }

inline KInt32 KLLevelOf(KSingle value) {
  constexpr KSingle limit = 0.15f;
  const KSingle v = value > limit ? limit : value > -limit ? value : -limit;
  return KInt32((v + 0.160714298f) / 0.021428572f);
}

inline KSingle KLValueOfLevel(KInt32 level) { return KSingle(2 * level) * 0.010714286f - 0.15f; }

inline KInt32 KLLevelAt(const KUInt8* pLevels, KInt32 index) {  // the upper half of a byte comes first
  return pLevels[index / 2] >> (index % 2 ? 0 : 4) & 15;
}
