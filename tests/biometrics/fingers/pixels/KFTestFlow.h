// The direction and the coherence of ridges by their formulas, one pixel at a time.

#pragma once

#include <algorithm>
#include <cmath>

#include "tests/biometrics/fingers/pixels/KFTestArea.h"

// Orientation runs from 0 to 127 over half a turn, so 64 is a right angle; coherence runs from 0
// to 255.
struct KFTestRidges {
  KInt32 orientation, coherence;
};

// From the sums of a window's products; `divide` makes means of them.
template <class Divide>
KFTestRidges KFTestRidgesOf(KInt64 xx, KInt64 yy, KInt64 xy, KInt32 energyThreshold, Divide divide) {
  const KInt32 mxx = KInt32(divide(xx)), myy = KInt32(divide(yy)), mxy = KInt32(divide(xy));
  KInt32 along = std::abs(mxx - myy), across = std::abs(2 * mxy);
  // Scales the longer of the two to 63 and rounds the other: 200 and 100 become 63 and 32. The
  // angle is taken from these coarse values, so leaving out the step would shift some expected
  // angles.
  if (const KInt32 longer = std::max(along, across); longer >= 64) {
    along = (126 * along + longer) / (2 * longer);
    across = (126 * across + longer) / (2 * longer);
  }
  // Without any direction the angle is 32, which leaves the function as 32 again: 64 + 32 = 96,
  // and (96 + 64) % 128 = 32.
  KInt32 angle = along || across ? KInt32(std::lround(std::atan2(across, along) * 64 / M_PI)) : 32;
  if (mxx > myy)
    angle = mxy >= 0 ? angle : 128 - angle;
  else
    angle = mxy > 0 ? 64 - angle : 64 + angle;

  const KInt32 fx = mxx / 36, fy = myy / 36, g = fx >> 2, h = fy >> 2, i = 2 * ((mxy / 36) >> 2);
  // Zero while g + h is below 255; the test of it also keeps the division below from dividing by
  // zero.
  const KInt32 energy = (g + h) * (g + h) / 65025;
  KInt32 coherence = 0;
  if (energy && fx + fy >= energyThreshold * energyThreshold)
    coherence = KInt32(std::lround(std::sqrt((i * i + (g - h) * (g - h)) / energy)));
  // Adding 64 turns the gradient's direction into that of the ridge across it. The truncated
  // energy can lift the root above 255: g = 300 and h = 0 give energy 1 and a root of 300.
  return {(angle + 64) % 128, std::min(coherence, 255)};
}

// In a window that the box cuts. The outermost pixels have no gradient, or that of the next ones.
template <class Divide>
KFTestRidges KFTestRidgesIn(const KFWorkImage& image, const KRect& box, KInt32 x, KInt32 y, KInt32 radius,
                            KInt32 energyThreshold, bool repeatsRim, Divide divide) {
  KInt64 xx = 0, yy = 0, xy = 0;
  KFTestWindow(box, x, y, radius, [&](KInt32 i, KInt32 j) {
    const KInt32 column = std::clamp(i, box.x + 1, box.x + box.width - 2);
    const KInt32 row = std::clamp(j, box.y + 1, box.y + box.height - 2);
    // A skipped pixel adds nothing to the sums, but `divide` may still count it.
    if (!repeatsRim && (column != i || row != j)) return;
    const auto at = [&](KInt32 dx, KInt32 dy) -> KInt32 { return image[row + dy][column + dx]; };
    // Right minus left: a ramp that rises by 1 per column gives 8 + 2 + 2 = 12.
    const KInt32 gx = 4 * (at(1, 0) - at(-1, 0)) + at(1, -1) + at(1, 1) - at(-1, -1) - at(-1, 1);
    const KInt32 gy = 4 * (at(0, 1) - at(0, -1)) + at(-1, 1) + at(1, 1) - at(-1, -1) - at(1, -1);
    xx += gx * gx;
    yy += gy * gy;
    xy += gx * gy;
  });
  return KFTestRidgesOf(xx, yy, xy, energyThreshold, divide);
}

// Divides by the full window even where the image cuts it, so the means shrink towards the edges.
inline KFTestRidges KFTestRidgesAt(const KFWorkImage& image, KInt32 x, KInt32 y, KInt32 radius,
                                   KInt32 energyThreshold) {
  const KInt64 pixels = (2 * radius + 1) * (2 * radius + 1);
  return KFTestRidgesIn(image, {0, 0, image.Width(), image.Height()}, x, y, radius, energyThreshold, false,
                        [=](KInt64 sum) { return (sum + pixels / 2) / pixels; });
}
