// Random numbers for drawn prints, and the size of all of them.

#pragma once

#include <algorithm>

#include "examples/prints/KDrawing.h"

constexpr KInt32 width = 360, height = 440, size = width * height;

class Chance : public KDrawingRandom {
 public:
  using KDrawingRandom::KDrawingRandom;

  bool Happens(double share) { return Between(0, 1) < share; }
  double Sometimes(double share, double most) { return Happens(share) ? Between(0, most) : 0; }
  KDrawingNoise Noise(double cell) { return KDrawingNoise(*this, width + 1, height + 1, cell); }
};

inline double Share(double value) { return std::clamp(value, 0.0, 1.0); }
