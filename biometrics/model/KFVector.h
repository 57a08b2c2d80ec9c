// Direction and distance of short vectors, looked up. Neighbour tables, stored records and matching all stand
// on these very numbers.

#pragma once

#include <algorithm>
#include <array>
#include <cmath>

#include "core/base/KTypes.h"

struct KFVector {
  KUInt8 direction;  // 0 to 64: from +x towards +y, in 1/256 of a turn
  KUInt8 distance;   // 255: that or more
};

inline constexpr KInt32 kfVectorLimit = 255;  // of |dx| and |dy|: longer ones are not looked up
extern const std::array<std::array<KFVector, 256>, 256> kfVectors;  // by |dy|, |dx|

// The direction of (dx, dy) from that of (|dx|, |dy|). It has no branches: signs cannot be foreseen.
constexpr KInt32 KFDirectionOfWide(KInt32 dx, KInt32 dy, KInt32 direction) {  // above 8 bits, any
  const KInt32 isLeft = dx <= 0, isTurnedBack = (isLeft & (dy > 0)) | (!isLeft & (dy < 0));
  return isLeft * 128 + (direction ^ -isTurnedBack) + isTurnedBack;
}
constexpr KUInt8 KFDirectionOf(KInt32 dx, KInt32 dy, KUInt8 direction) {
  return KUInt8(KFDirectionOfWide(dx, dy, direction));
}

constexpr KInt32 KFCircularDistance(KInt32 a, KInt32 b) {  // of directions, at most 128
  const KInt32 distance = (a - b) & 0xFF;
  return distance <= 128 ? distance : 256 - distance;
}

struct KFWideVector {  // the same in whole numbers
  KInt32 direction, distance;
};

// What the table says of (|dx|, |dy|), calculated: a loop over many vectors that the compiler can turn into
// wide instructions is faster than one that looks them up.
[[gnu::always_inline]] inline KFWideVector KFCalculateVector(KInt32 dx, KInt32 dy) {
  const float x = float(dx < 0 ? -dx : dx), y = float(dy < 0 ? -dy : dy);
  const float larger = x > y ? x : y, smaller = x > y ? y : x, t = smaller / (larger > 1 ? larger : 1),
              u = t * t;
  const float angle =  // arctan(t), in 1/256 of a turn
      t *
      (40.74351f +
       u * (-13.57472f + u * (8.07043f + u * (-5.39174f + u * (3.24415f + u * (-1.36915f + u * 0.27753f))))));
  const float distance = std::sqrt(x * x + y * y);
  return {KInt32((y >= x ? 64 - angle : angle) + 0.5f), KInt32((distance < 255 ? distance : 255) + 0.5f)};
}
