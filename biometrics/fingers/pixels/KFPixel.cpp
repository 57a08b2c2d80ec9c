#include "biometrics/fingers/pixels/KFPixel.h"

#include <algorithm>
#include <cstdlib>

#include "biometrics/model/KFVector.h"

KUInt8 KFStrokeDirection(KFPixel from, KFPixel to) {
  const KInt32 dx = to.x - from.x, dy = to.y - from.y;
  KInt32 width = std::abs(dx), height = std::abs(dy);
  constexpr KInt32 longest = 49;
  if (const KInt32 longer = std::max(width, height); longer > longest) {
    width = (longest * width + longer / 2) / longer;
    height = (longest * height + longer / 2) / longer;
  }
  return KFDirectionOf(dx, dy, kfVectors[KSizeType(height)][KSizeType(width)].direction);
}
