// Fingers that belong to nobody, for tests, examples and benchmarks: a seed gives the same finger everywhere.

#pragma once

#include <vector>

#include "examples/prints/KDrawnPoint.h"

enum class KDrawnPattern { Arch, TentedArch, LeftLoop, RightLoop, Whorl, DoubleLoop };

struct KDrawnFinger {  // at 500 pixels per inch
  static constexpr KInt32 width = 416, height = 512;
  static constexpr KInt32 highest = 2000;

  KUInt64 seed;
  KDrawnPattern pattern;
  std::vector<KDrawnPoint> cores, deltas;
  std::vector<KUInt8> orientation;  // of the ridges, 0..127 in steps of 1/256 turn from +x towards +y (down)
  std::vector<KInt16> relief;       // -highest on a ridge to highest in a valley
};

KDrawnFinger KDrawFinger(KUInt64 seed);  // of a pattern as frequent as in life
KDrawnFinger KDrawFinger(KUInt64 seed, KDrawnPattern pattern);
