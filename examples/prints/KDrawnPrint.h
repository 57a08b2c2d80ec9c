// What a scanner would see of a drawn finger, and what is true about it.

#pragma once

#include "examples/prints/KDrawnFinger.h"

struct KDrawnPrint {  // 8-bit planes without padding, at 500 pixels per inch
  static constexpr KInt32 width = 360, height = 440;

  std::vector<KUInt8> pixels;              // the grey image: dark ridges on a light background
  std::vector<KUInt8> ridges;              // the same without noise and gaps: 0 on a ridge, 255 elsewhere
  std::vector<KUInt8> orientation;         // as of the finger; bit 7 is set where the finger did not touch
  std::vector<KDrawnPoint> cores, deltas;  // those that the finger touched with
};

KDrawnPrint KDrawPrint(const KDrawnFinger& finger, KUInt64 impressionSeed);
