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

// The direction of (dx, dy) from that of (|dx|, |dy|).
constexpr KUInt8 KFDirectionOf(KInt32 dx, KInt32 dy, KUInt8 direction) {
  if (dx > 0) return KUInt8(dy >= 0 ? direction : -direction);
  return KUInt8(dy > 0 ? 128 - direction : 128 + direction);
}
