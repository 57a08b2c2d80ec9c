// Direction and distance of short vectors, looked up. Neighbour tables, stored records and matching all stand
// on these very numbers.

#pragma once

#include <array>

#include "core/base/KTypes.h"

struct KFVector {
  KUInt8 direction;  // 0 to 64: from +x towards +y, in 1/256 of a turn
  KUInt8 distance;   // 255: that or more
};

inline constexpr KInt32 kfVectorLimit = 255;  // of |dx| and |dy|: longer ones are not looked up
extern const std::array<std::array<KFVector, 256>, 256> kfVectors;  // by |dy|, |dx|

// The direction of (dx, dy) from that of (|dx|, |dy|). It has no branches: signs cannot be foreseen.
constexpr KUInt8 KFDirectionOf(KInt32 dx, KInt32 dy, KUInt8 direction) {
  const KInt32 isLeft = dx <= 0, isTurnedBack = (isLeft & (dy > 0)) | (!isLeft & (dy < 0));
  return KUInt8(isLeft * 128 + (direction ^ -isTurnedBack) + isTurnedBack);
}

constexpr KInt32 KFCircularDistance(KInt32 a, KInt32 b) {  // of directions, at most 128
  const KInt32 distance = (a - b) & 0xFF;
  return distance <= 128 ? distance : 256 - distance;
}
