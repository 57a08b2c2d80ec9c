// A closed curve round a centre, as a short sum of waves: its radius at the angle t is
// a0 + a1 cos t + b1 sin t + a2 cos 2t + b2 sin 2t ... Angles turn from x to y, as atan2 has them.

#pragma once

#include "core/base/KTypes.h"

struct KFourierCurve {
  static constexpr KInt32 maxHarmonicCount = 16;

  KInt32 harmonicCount = 0;                       // without a0
  KSingle values[1 + 2 * maxHarmonicCount] = {};  // a0, a1, b1, a2, b2 ...

  void SetHarmonicCount(KInt32 value);  // lower ones stay, and new ones are 0
  KInt32 ValueCount() const { return 1 + 2 * harmonicCount; }
  KSingle& Cosine(KInt32 k) { return values[2 * k - 1]; }
  KSingle& Sine(KInt32 k) { return values[2 * k]; }
  KSingle Cosine(KInt32 k) const { return values[2 * k - 1]; }
  KSingle Sine(KInt32 k) const { return values[2 * k]; }

  struct Place {
    KDouble radius, slope;  // by how much the radius grows with the angle
  };
  Place At(KDouble angle) const;
  KDouble RadiusAt(KDouble angle) const { return At(angle).radius; }
  bool IsFinite() const;
  KFourierCurve Scaled(KDouble factor) const;
  void Add(const KDouble* arChanges);
};

// What each value counts for in the radius and in the slope at an angle.
void KFourierBasis(KDouble angle, KInt32 harmonicCount, KDouble* arRadius, KDouble* arSlope);
