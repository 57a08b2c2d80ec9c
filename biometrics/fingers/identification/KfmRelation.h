// How two minutiae lie to each other. No part of it changes when both are moved and turned together.

#pragma once

#include <cstdlib>

#include "biometrics/model/KFVector.h"

inline constexpr KInt32 kfmNeighborDistanceLimit = 240;

struct KfmPoint {  // what of a minutia its relations depend on
  KUInt16 x, y;
  KUInt8 type, angle;
};

struct KfmRelation {
  KUInt8 distance = 0;   // 255: that or more
  KUInt8 direction = 0;  // in which the first one sees the second one, from its own angle on
  KUInt8 opposite = 0;   // in which the second one sees the first one
  bool isKnown = false;  // not when they are too far apart

  bool AreNeighbors() const { return isKnown && distance > 0 && distance < kfmNeighborDistanceLimit; }
};

inline KfmRelation KfmRelateNear(const KfmPoint& first,
                                 const KfmPoint& second) {  // that are known to be near
  const KInt32 dx = second.x - first.x, dy = second.y - first.y;
  const KFVector vector = kfVectors[KSizeType(std::abs(dy))][KSizeType(std::abs(dx))];
  const KUInt8 direction = KFDirectionOf(dx, dy, vector.direction);
  return {vector.distance, KUInt8(direction - first.angle), KUInt8(direction - second.angle - 128), true};
}

inline bool KfmAreNear(const KfmPoint& first, const KfmPoint& second) {
  return std::abs(second.x - first.x) < kfVectorLimit && std::abs(second.y - first.y) < kfVectorLimit;
}

inline KfmRelation KfmRelate(const KfmPoint& first, const KfmPoint& second) {
  return KfmAreNear(first, second) ? KfmRelateNear(first, second) : KfmRelation{};
}
