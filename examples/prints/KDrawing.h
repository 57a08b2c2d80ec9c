// What the drawing of prints needs so that a seed gives the same bytes in every build: random numbers, slow
// noise and a cosine from exact operations only. Standard distributions and the mathematical library differ
// from machine to machine.

#pragma once

#include <cmath>
#include <vector>

#include "core/base/KTypes.h"

class KDrawingRandom {
 public:
  explicit KDrawingRandom(KUInt64 seed) : state(seed) {}
  // One of the many sequences that belong to a seed: neighbouring seeds have none in common.
  KDrawingRandom(KUInt64 seed, KUInt64 index) : state(KDrawingRandom(seed).Bits() + index) {}

  KUInt64 Bits() {
    KUInt64 z = state += 0x9E3779B97F4A7C15;
    z = (z ^ z >> 30) * 0xBF58476D1CE4E5B9;
    z = (z ^ z >> 27) * 0x94D049BB133111EB;
    return z ^ z >> 31;
  }
  KInt32 Below(KInt32 limit) { return KInt32((Bits() >> 32) * KUInt64(limit) >> 32); }
  double Between(double low, double high) { return low + (high - low) * double(Bits() >> 11) * 0x1p-53; }
  double Around(double middle, double reach) { return Between(middle - reach, middle + reach); }

 private:
  KUInt64 state;
};

// Smooth noise within -1..1 that changes over about `cell` pixels.
class KDrawingNoise {
 public:
  KDrawingNoise(KDrawingRandom& random, KInt32 width, KInt32 height, double cell)
      : scale(1 / cell), columns(KInt32(width * scale) + 4), values((KInt32(height * scale) + 4) * columns) {
    for (float& value : values) value = float(random.Between(-1, 1));
  }

  void Join(KInt32 period) {  // what stands so many cells to the right is the same
    for (KSizeType row = 0; row < values.size(); row += KSizeType(columns))
      for (KInt32 column = 0; column < 3; column++)
        values[row + KSizeType(period + column)] = values[row + KSizeType(column)];
  }

  double At(double x, double y) const {  // within the width and height given above
    const double column = x * scale, row = y * scale;
    const float* corner = &values[KInt32(row) * columns + KInt32(column)];
    const Weights h(column - KInt32(column)), v(row - KInt32(row));
    double sum = 0;
    for (int i = 0; i < 3; i++, corner += columns)
      sum += v.of[i] * (h.of[0] * corner[0] + h.of[1] * corner[1] + h.of[2] * corner[2]);
    return sum;
  }

 private:
  struct Weights {  // of a quadratic spline
    double of[3];
    explicit Weights(double t) : of{(1 - t) * (1 - t) / 2, 0.5 + t * (1 - t), t * t / 2} {}
  };

  double scale;
  KInt32 columns;
  std::vector<float> values;
};

inline double KDrawingCosine(double turns) {
  double t = std::fabs(turns - std::floor(turns + 0.5));
  const double sign = t > 0.25 ? -1 : 1;
  if (t > 0.25) t = 0.5 - t;
  const double z = t * t * 39.47841760435743;
  return sign * (1 - z / 2 * (1 - z / 12 * (1 - z / 30 * (1 - z / 56 * (1 - z / 90)))));
}
inline double KDrawingSine(double turns) { return KDrawingCosine(turns - 0.25); }

// The angle from the x axis towards the y axis, which points down, in 1/256 turn. Opposite directions have
// the same one, below 128.
inline double KDrawingLineAngle(double x, double y) {
  const double ax = std::fabs(x), ay = std::fabs(y), t = ax < ay ? ax / ay : ax > 0 ? ay / ax : 0, s = t * t;
  double angle =
      t *
      (0.99997726 +
       s * (-0.33262347 + s * (0.19354346 + s * (-0.11643287 + s * 0.05265332 - s * s * 0.01172120)))) *
      40.74366543152521;  // 128 / pi
  if (ax < ay) angle = 64 - angle;
  if ((x < 0) != (y < 0)) angle = 128 - angle;
  return angle;
}
inline KUInt8 KDrawingOrientation(double x, double y) { return KInt32(KDrawingLineAngle(x, y) + 0.5) & 127; }
