#include "biometrics/voices/KSHannSmoother.h"

#include <algorithm>
#include <cmath>
#include <numbers>

KResult KSHannSmoother::Init(KInt32 n) {
  K_TRY(ring.SetCount(2 * n + 1));
  halfLength = n;
  cosine = std::cos(std::numbers::pi / n);
  sine = std::sin(std::numbers::pi / n);
  Reset();
  return 0;
}

void KSHannSmoother::Reset() {
  position = 0;
  real = imaginary = sum = 0;
  std::ranges::fill(ring, 0);
}

KDouble KSHannSmoother::Process(KDouble value) {
  KDouble& oldest = ring[position];
  const KDouble added = value / (2 * halfLength), turned = oldest + real;
  sum += added - oldest;
  real = turned * cosine + imaginary * sine - added;
  imaginary = imaginary * cosine - turned * sine;
  oldest = added;
  position = position == 2 * halfLength ? 0 : position + 1;
  return sum + real;
}
