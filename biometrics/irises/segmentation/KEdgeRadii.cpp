#include "biometrics/irises/segmentation/KEdgeRadii.h"

#include <cmath>
#include <numbers>

KEdgeRadii::KEdgeRadii(std::span<const KPointF, kEIrisPointCount> points)
    : circle(KCircleFromPoints(points)) {
  std::ranges::transform(points, values,
                         [&](KPointF p) { return std::hypot(p.x - circle.x, p.y - circle.y); });
}

KSingle KEdgeRadii::WaveEnergy(KInt32 fewestWaves) const {
  constexpr KInt32 count = kEIrisPointCount;
  KSingle energy = 0;
  for (KInt32 waves = fewestWaves; waves <= count / 2; waves++) {
    KSingle cosines = 0, sines = 0;
    for (KInt32 i = 0; i < count; i++) {
      const KSingle angle = KSingle(waves * i % count) * (2 * std::numbers::pi_v<KSingle> / count);
      cosines += values[i] * std::cos(angle);
      sines += values[i] * std::sin(angle);
    }
    energy += cosines * cosines + sines * sines;
  }
  return energy;
}
