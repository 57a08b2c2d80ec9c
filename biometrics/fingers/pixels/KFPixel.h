// Places in a work image, and straight lines between them.

#pragma once

#include "core/base/KTypes.h"

inline constexpr KInt32 kfBlockSize = 16;  // blocks are squares

struct KFPixel {
  KInt32 x, y;

  bool operator==(const KFPixel&) const = default;
};

struct KFBox {  // with its edges
  KInt32 left, top, right, bottom;

  bool Holds(KFPixel p) const { return p.x >= left && p.x <= right && p.y >= top && p.y <= bottom; }
};

// The direction of a vector in 1/256 of a turn, from +x towards +y.
KUInt8 KFStrokeDirection(KFPixel from, KFPixel to);

// The pixels between two others: one a step along the longer axis, the first one included, the last one not.
// It steps aside where it is that many hundredths of a pixel away; back it steps at 50.
template <class Visit>
void KFWalkLine(KFPixel from, KFPixel to, Visit visit, KInt32 stepAt = 50) {
  const KInt32 dx = to.x - from.x, dy = to.y - from.y;
  const bool isFlat = (dy < 0 ? -dy : dy) < (dx < 0 ? -dx : dx);
  const KInt32 steps = isFlat ? (dx < 0 ? -dx : dx) : (dy < 0 ? -dy : dy);
  if (steps == 0) return;
  const KInt32 slope = 100 * (isFlat ? dy : dx) / steps, step = (isFlat ? dx : dy) < 0 ? -1 : 1;
  KFPixel at = from;
  KInt32 &major = isFlat ? at.x : at.y, &minor = isFlat ? at.y : at.x;
  for (KInt32 i = 0, carry = 0; i < steps; i++) {
    visit(at);
    major += step;
    carry += slope;
    if (carry >= stepAt) {
      minor++;
      carry -= 100;
    } else if (carry <= -50) {
      minor--;
      carry += 100;
    }
  }
}
