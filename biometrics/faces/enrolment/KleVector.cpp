#include "biometrics/faces/enrolment/KleVector.h"

#include <cmath>

KResult KleNormalizeVector(KInt32 count, KSingle* values) {
  if (count < 1) return 0;
  K_NOT_NULL(values);
  KDouble squares = 0;
  for (KInt32 i = 0; i < count; i++) squares += KDouble(values[i]) * values[i];
  const KDouble scale = 1 / std::sqrt(squares);
  if (!std::isfinite(scale)) return 0;
  for (KInt32 i = 0; i < count; i++) values[i] = KSingle(values[i] * scale);
  return 0;
}
