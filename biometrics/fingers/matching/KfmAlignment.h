// How one set of matched minutiae lies on another one.

#pragma once

#include <algorithm>
#include <cstdlib>
#include <span>

#include "biometrics/model/KFVector.h"

struct KFTurn {
  KInt32 sine, cosine;  // times 16384
};
extern const std::array<KFTurn, 256> kfTurns;  // by angle

// The direction of a vector of any length; long ones are shortened to what the table holds.
inline KUInt8 KFDirectionOfLong(KInt32 dx, KInt32 dy) {
  KInt32 width = std::abs(dx), height = std::abs(dy);
  if (const KInt32 longer = std::max(width, height); longer > 255) {
    width = KInt32((KInt64(width) * 255 + longer / 2) / longer);
    height = KInt32((KInt64(height) * 255 + longer / 2) / longer);
  }
  return KFDirectionOf(dx, dy, kfVectors[KSizeType(height)][KSizeType(width)].direction);
}

struct KfmMatchedPoint {
  KInt32 probeX, probeY, galleryX, galleryY;
  KUInt8 turn;  // of the gallery minutia onto the one of the probe
};

struct KfmAlignment {               // of the gallery side onto the probe side
  KInt32 centerX = 0, centerY = 0;  // of the matched minutiae
  KUInt8 rotation = 0;              // around it, in 1/256 of a turn
  KInt32 translationX = 0, translationY = 0;
};
KfmAlignment KfmAlign(std::span<const KfmMatchedPoint> points);
