#include "biometrics/irises/images/KFourierCurve.h"

#include <algorithm>
#include <cmath>
#include <complex>

void KFourierBasis(KDouble angle, KInt32 harmonicCount, KDouble* arRadius, KDouble* arSlope) {
  arRadius[0] = 1;
  arSlope[0] = 0;
  const std::complex<KDouble> first = std::polar(1.0, angle);
  std::complex<KDouble> wave = first;
  for (KInt32 k = 1; k <= harmonicCount; k++, wave *= first) {
    arRadius[2 * k - 1] = wave.real(), arRadius[2 * k] = wave.imag();
    arSlope[2 * k - 1] = -k * wave.imag(), arSlope[2 * k] = k * wave.real();
  }
}

void KFourierCurve::SetHarmonicCount(KInt32 value) {
  harmonicCount = value;
  for (KInt32 i = ValueCount(); i <= 2 * maxHarmonicCount; i++) values[i] = 0;
}

KFourierCurve::Place KFourierCurve::At(KDouble angle) const {
  KDouble radius[1 + 2 * maxHarmonicCount], slope[1 + 2 * maxHarmonicCount];
  KFourierBasis(angle, harmonicCount, radius, slope);
  Place result{};
  for (KInt32 i = 0; i < ValueCount(); i++) {
    result.radius += values[i] * radius[i];
    result.slope += values[i] * slope[i];
  }
  return result;
}

bool KFourierCurve::IsFinite() const {
  return std::all_of(values, values + ValueCount(), [](KSingle value) { return std::isfinite(value); });
}

KFourierCurve KFourierCurve::Scaled(KDouble factor) const {
  KFourierCurve result = *this;
  for (KSingle& value : result.values) value = KSingle(value * factor);
  return result;
}

void KFourierCurve::Add(const KDouble* arChanges) {
  for (KInt32 i = 0; i < ValueCount(); i++) values[i] = KSingle(values[i] + arChanges[i]);
}
