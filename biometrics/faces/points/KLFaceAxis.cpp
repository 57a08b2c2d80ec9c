#include "biometrics/faces/points/KLFaceAxis.h"

#include <cmath>
#include <numbers>

namespace {

constexpr KInt32 bridge = 27, firstOfEyes = 36, firstOfMouth = 48;

KLPlace MeanOf(KLPlace sum, const KLPlace* pBegin, const KLPlace* pEnd, KSingle count) {
  for (const KLPlace* p = pBegin; p < pEnd; p++) sum = {sum.x + p->x, sum.y + p->y};
  return {sum.x / count, sum.y / count};
}

}  // namespace

KLFaceAxis::KLFaceAxis(KLPlace eyesPlace, KLPlace mouthPlace) : eyes(eyesPlace), mouth(mouthPlace) {
  const KSingle dx = mouth.x - eyes.x, dy = mouth.y - eyes.y;
  length = std::hypot(dx, dy);
  angle = std::atan2(dy, dx) - std::numbers::pi_v<KSingle> / 2;
}

KLFaceAxis::KLFaceAxis(const KLPlace* p)
    : KLFaceAxis(MeanOf(p[bridge], p + firstOfEyes, p + firstOfMouth, 13),
                 MeanOf({}, p + firstOfMouth, p + KLTrackingParams::pointCount, 20)) {}
