// A drawn print, and what is to be found in it.

#pragma once

#include <vector>

#include "core/base/KResult.h"
#include "examples/prints/KDrawnFinger.h"

struct Minutia {
  KInt16 image, x, y, type, angle, quality, curvature, g;
};

struct SingularPoint {
  enum { Core = 1, Delta = 2 };
  KInt16 image, type, x, y, angles[3], unused;
};

struct Print {
  std::vector<KUInt8> pixels;
  std::vector<KUInt8> ridges;  // 0 for those of a perfect print, 255 for all else
  std::vector<Minutia> minutiae;
  std::vector<SingularPoint> points;
};

// The scale is that of the finger: how many of its pixels, at 500 per inch, one of the print has.
KResult PrintDraw(const KDrawnFinger& finger, KUInt64 impression, double leastScale, double mostScale,
                  Print* pPrint);
