#include "biometrics/irises/KEBoundaryPoints.h"

#include <algorithm>
#include <cmath>

// Images end long before; what is no number becomes 0.
static KInt32 ToPixel(KSingle value) {
  constexpr KSingle highest = 1 << 24;
  return std::isnan(value) ? 0 : KInt32(std::lround(std::clamp(value, -highest, highest)));
}

KResult KEAttributesSetBoundaryPointsF(HKEAttributes hAttributes, KEBoundary* pBoundary,
                                       const KPointF* arValuesF, KInt32 valueLength) {
  K_NOT_NULL(hAttributes);
  K_NOT_NULL(pBoundary);
  K_NOT_NEGATIVE(valueLength);
  K_NOT_NULL(arValuesF);
  KListOf<KPoint> points;
  K_TRY(points.SetCount(valueLength));
  std::transform(arValuesF, arValuesF + valueLength, points.begin(), [](KPointF p) {
    return KPoint{ToPixel(p.x), ToPixel(p.y)};
  });
  const bool isChange = points.count + pBoundary->points.count > 0;
  pBoundary->points = std::move(points);
  return isChange ? KObjectRaiseReset(hAttributes, &pBoundary->pointsChanged) : KResult(0);
}
