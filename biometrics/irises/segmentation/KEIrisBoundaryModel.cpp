#include "biometrics/irises/segmentation/KEIrisBoundaryModel.h"

#include <cmath>

#include "biometrics/irises/images/KSymmetricSystem.h"

namespace {

constexpr KInt32 valueCount = 1 + 2 * KEIrisBoundaryModel::harmonicCount;

KFourierCurve Read(const KSingle* arStored) {
  constexpr KInt32 highest = KEIrisBoundaryCurves::harmonicCount;
  KFourierCurve curve;
  curve.values[0] = arStored[0];
  for (KInt32 k = 1; k <= highest; k++) {
    curve.Cosine(k) = arStored[highest + k];
    curve.Sine(k) = -arStored[k];
    if (arStored[highest + k] != 0 || arStored[k] != 0) curve.harmonicCount = k;
  }
  return curve;
}

void Store(const KFourierCurve& curve, KSingle* arStored) {
  constexpr KInt32 highest = KEIrisBoundaryCurves::harmonicCount;
  arStored[0] = curve.values[0];
  for (KInt32 k = 1; k <= highest; k++) {
    arStored[highest + k] = curve.Cosine(k);
    arStored[k] = -curve.Sine(k);
  }
}

KSingle MeanDistance(std::span<const KPointF> points, const KEIrisBoundaryModel& model) {
  KDouble sum = 0;
  for (const KPointF& p : points) sum += std::hypot(p.x - model.x, p.y - model.y);
  return KSingle(sum / KDouble(points.size()));
}

KSymmetricSystem NormalEquations(std::span<const KPointF> points, const KFourierCurve& curve,
                                 const KEIrisBoundaryModel& model) {
  KSymmetricSystem system(valueCount);
  for (const KPointF& p : points) {
    const KDouble angle = std::atan2(p.y - model.y, p.x - model.x);
    KDouble radius[valueCount], slope[valueCount];
    KFourierBasis(angle, curve.harmonicCount, radius, slope);
    system.Add(radius, std::hypot(p.x - model.x, p.y - model.y) - curve.RadiusAt(angle), 1);
  }
  return system;
}

bool Approach(std::span<const KPointF> points, const KEIrisBoundaryModel& model, KFourierCurve* pCurve) {
  KSymmetricSystem system = NormalEquations(points, *pCurve, model);
  if (!KSymmetricSolveLdl(&system)) return false;
  pCurve->Add(system.vector);
  return true;
}

}  // namespace

bool KEIrisBoundaryModel::IsSound() const {
  return inner.IsFinite() && outer.IsFinite() && std::isfinite(x) && std::isfinite(y) &&
         inner.values[0] > 0 && outer.values[0] > inner.values[0];
}

void KEIrisBoundaryModel::MoveCentre() {
  x += inner.Cosine(1), y += inner.Sine(1);
  outer.Cosine(1) -= inner.Cosine(1), outer.Sine(1) -= inner.Sine(1);
  inner.Cosine(1) = inner.Sine(1) = 0;
}

void KEIrisReadBoundaryCurves(const KEIrisBoundaryCurves& curves, KEIrisBoundaryModel* pModel) {
  *pModel = {Read(curves.inner), Read(curves.outer), curves.x, curves.y};
}

void KEIrisStoreBoundaryCurves(const KEIrisBoundaryModel& model, KEIrisBoundaryCurves* pCurves) {
  pCurves->isPresent = true;
  pCurves->x = model.x, pCurves->y = model.y;
  Store(model.inner, pCurves->inner);
  Store(model.outer, pCurves->outer);
}

bool KEIrisFitCurvePair(std::span<const KPointF> innerPoints, std::span<const KPointF> outerPoints,
                        KEIrisBoundaryModel* pModel) {
  constexpr KInt32 stepCount = 16;  // the centre moves with each
  KDouble x = 0, y = 0;
  for (const KPointF& p : innerPoints) x += p.x, y += p.y;
  KEIrisBoundaryModel& m = *pModel = {};
  m.x = KSingle(x / KDouble(innerPoints.size())), m.y = KSingle(y / KDouble(innerPoints.size()));
  m.inner.harmonicCount = m.outer.harmonicCount = KEIrisBoundaryModel::harmonicCount;
  m.inner.values[0] = MeanDistance(innerPoints, m);
  m.outer.values[0] = MeanDistance(outerPoints, m);
  for (KInt32 i = 0; i < stepCount; i++) {
    if (!Approach(innerPoints, m, &m.inner) || !Approach(outerPoints, m, &m.outer)) return false;
    m.MoveCentre();
  }
  return m.IsSound();
}

KResult KEIrisFitBoundaryCurves(KEIrisEye* pEye) {
  K_NOT_NULL(pEye);
  pEye->curves = {};
  KEIrisBoundaryModel model;
  if (KEIrisFitCurvePair(pEye->inner, pEye->outer, &model)) KEIrisStoreBoundaryCurves(model, &pEye->curves);
  return 0;
}
