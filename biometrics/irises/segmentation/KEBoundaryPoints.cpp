#include "biometrics/irises/segmentation/KEBoundaryPoints.h"

#include <algorithm>

KResult KEAttributesSetBoundaryPointsF(HKEAttributes hAttributes, KEBoundary* pBoundary,
                                       const KPointF* arValuesF, KInt32 valueLength) {
  K_NOT_NULL(hAttributes);
  K_NOT_NULL(pBoundary);
  K_NOT_NEGATIVE(valueLength);
  K_NOT_NULL(arValuesF);
  KListOf<KPoint> points;
  K_TRY(points.SetCount(valueLength));
  std::transform(arValuesF, arValuesF + valueLength, points.begin(), [](KPointF p) {
    return KPoint{KToPixel(p.x), KToPixel(p.y)};
  });
  const bool isChange = points.count + pBoundary->points.count > 0;
  pBoundary->points = std::move(points);
  return isChange ? KObjectRaiseReset(hAttributes, &pBoundary->pointsChanged) : KResult(0);
}
