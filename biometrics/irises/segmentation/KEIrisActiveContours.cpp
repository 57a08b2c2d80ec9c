#include "biometrics/irises/segmentation/KEIrisActiveContours.h"

#include <cfloat>
#include <cmath>
#include <limits>
#include <numbers>

#include "biometrics/irises/images/KBoundaryModel.h"
#include "biometrics/irises/segmentation/KEIrisCurveSampling.h"

namespace {

constexpr KInt32 rowCount = 16;  // of an unwrapped boundary
constexpr KInt32 valueCount = 1 + 2 * KEIrisBoundaryModel::harmonicCount;
constexpr KDouble turn = 2 * std::numbers::pi;

struct Sector {  // where a lid may hide the boundary, in sixteenths of the turn
  KInt32 first, last;
  KSingle logit, laterLogit;  // of how likely it is seen there
};
constexpr Sector upperLid{10, 14, -4, -2}, lowerLid{3, 5, -2, -1};

// One of the two boundaries, in columns of its unwrapped image: a step outwards is as long as one along it.
struct Contour {
  KInt32 columnCount;
  std::span<const Sector> lids;
  KFourierCurve base, displacement;  // the curve that the image was unwrapped round, and how far it has moved
  KBoundaryModel model;
  KListOf<KEdgeCandidate> candidates;
  KListOf<KSingle> logits;
  KListOf<KBoundarySample> samples;

  KResult Unwrap(const KFloatImage& image, const KEIrisBoundaryModel& eye, const KFourierCurve& curve);
  KResult ExpectLids(bool isLater);
  void Sample();
  KResult Weigh(KSingle maxPositionVariance, KSymmetricSystem* pEquations);
  KDouble Scale(const KFourierCurve& curve) const { return columnCount / (turn * curve.values[0]); }
  KDouble ValueAt(KInt32 index) const { return KDouble(base.values[index]) + displacement.values[index]; }
  bool IsLost() const {
    return !displacement.IsFinite() || std::fabs(displacement.values[0]) >= 4 * rowCount || ValueAt(0) <= 0;
  }
};

KResult Contour::Unwrap(const KFloatImage& image, const KEIrisBoundaryModel& eye,
                        const KFourierCurve& curve) {
  KFloatImage band;
  K_TRY(KFloatImageCreate(columnCount, rowCount, &band));
  K_TRY(KEIrisSampleRadialProfiles(image, {eye.x, eye.y}, curve, &band));
  K_TRY(KEdgeCandidatesFind(band, &candidates));
  base = curve.Scaled(Scale(curve));
  displacement = {.harmonicCount = KEIrisBoundaryModel::harmonicCount};
  return samples.SetCount(columnCount);
}

KResult Contour::ExpectLids(bool isLater) {
  K_TRY(logits.SetCount(columnCount));
  std::fill(logits.begin(), logits.end(), FLT_MAX);
  for (const Sector& lid : lids)
    for (KInt32 i = lid.first * columnCount / 16; i <= lid.last * columnCount / 16; i++)
      logits[i] = isLater ? lid.laterLogit : lid.logit;
  return 0;
}

void Contour::Sample() {
  const KDouble step = turn / columnCount;
  for (KInt32 i = 0; i < columnCount; i++) {
    const auto [radius, slope] = displacement.At(i * step);
    samples[i] = {KSingle(radius), KSingle(slope * step)};
  }
}

KResult Contour::Weigh(KSingle maxPositionVariance, KSymmetricSystem* pEquations) {
  Sample();
  K_TRY(
      KBoundaryModelUpdate(maxPositionVariance, candidates.Span(), logits.begin(), samples.begin(), &model));
  KBoundaryModelAccumulateFit(model, candidates.Span(), columnCount, samples.begin(), pEquations);
  return 0;
}

// Both curves are rather round, with much the same middle and oval.
void AddPrior(const Contour& inner, const Contour& outer, KDouble weight, KSymmetricSystem* pEquations) {
  constexpr KInt32 likeCount = 1 + 2 * 2;  // values of the harmonics that both share
  for (KInt32 i = 1; i < valueCount; i++) {
    KDouble basis[2 * valueCount] = {};
    const KInt32 harmonic = (i + 1) / 2;
    if (i < likeCount) {
      basis[i] = 0.5, basis[valueCount + i] = -0.5;
      pEquations->Add(basis, (outer.ValueAt(i) - inner.ValueAt(i)) / 2, weight);
      continue;
    }
    basis[i] = 1;
    pEquations->Add(basis, -inner.ValueAt(i), weight * harmonic * harmonic);
    basis[i] = 0, basis[valueCount + i] = 1;
    pEquations->Add(basis, -outer.ValueAt(i), weight * harmonic * harmonic);
  }
}

// With each step the curves leave out more of the edges that are far from them, and keep more to their shape.
KResult Iterate(Contour& inner, Contour& outer, bool isFirst, bool* pHasConverged) {
  const KInt32 stepCount = isFirst ? 16 : 8;
  KSingle maxPositionVariance = std::numeric_limits<KSingle>::infinity();
  *pHasConverged = false;
  for (Contour* pContour : {&inner, &outer}) K_TRY(pContour->ExpectLids(!isFirst));
  for (KInt32 i = 0; i < stepCount; i++) {
    KSymmetricSystem equations(2 * valueCount);
    for (Contour* pContour : {&inner, &outer}) {
      KSymmetricSystem ofContour(valueCount);
      K_TRY(pContour->Weigh(maxPositionVariance, &ofContour));
      equations.Place(ofContour, pContour == &inner ? 0 : valueCount, 1.0 / pContour->columnCount);
    }
    AddPrior(inner, outer, isFirst ? (i + 1) * 0.875 / stepCount + 0.125 : 1, &equations);
    if (!KSymmetricSolveLdl(&equations)) return 0;
    inner.displacement.Add(equations.vector);
    outer.displacement.Add(equations.vector + valueCount);
    if (inner.IsLost() || outer.IsLost()) return 0;
    if (isFirst && i == stepCount / 4) maxPositionVariance = 4;
    if (i == (isFirst ? stepCount / 2 : 0)) maxPositionVariance = 1;
    if (isFirst && i + 1 == stepCount / 2)
      for (Contour* pContour : {&inner, &outer}) K_TRY(pContour->ExpectLids(true));
  }
  *pHasConverged = true;
  return 0;
}

KFourierCurve Result(const Contour& contour, KDouble scale) {
  KFourierCurve curve = contour.displacement;
  for (KInt32 i = 0; i < valueCount; i++) curve.values[i] = KSingle(contour.ValueAt(i) / scale);
  return curve;
}

bool AreApart(const KEIrisBoundaryModel& model) {  // all round the eye
  constexpr KInt32 angleCount = 256;
  constexpr KDouble highestRatio = 0.9, leastWidth = 16;
  for (KInt32 i = 0; i < angleCount; i++) {
    const KDouble angle = turn * i / angleCount;
    const KDouble inner = model.inner.RadiusAt(angle), outer = model.outer.RadiusAt(angle);
    if (!(inner > 0 && inner < highestRatio * outer && outer - inner > leastWidth)) return false;
  }
  return true;
}

}  // namespace

KResult KEIrisActiveContours(const KFloatImage& image, KEIrisBoundaryModel* pModel, bool* pHasConverged) {
  constexpr Sector lidsOfIris[] = {upperLid, lowerLid};
  Contour inner{.columnCount = 96, .lids = {&upperLid, 1}}, outer{.columnCount = 128, .lids = lidsOfIris};
  KEIrisBoundaryModel& eye = *pModel;
  for (KFourierCurve* pCurve : {&eye.inner, &eye.outer})
    pCurve->SetHarmonicCount(KEIrisBoundaryModel::harmonicCount);
  for (const bool isFirst : {true, false}) {
    K_TRY(inner.Unwrap(image, eye, eye.inner));
    K_TRY(outer.Unwrap(image, eye, eye.outer));
    if (isFirst)
      for (Contour* pContour : {&inner, &outer})
        KBoundaryModelSetInitialVariances(pContour->candidates.Span(), &pContour->model);
    K_TRY(Iterate(inner, outer, isFirst, pHasConverged));
    if (!*pHasConverged) return 0;
    eye.inner = Result(inner, inner.Scale(eye.inner));
    eye.outer = Result(outer, outer.Scale(eye.outer));
    eye.MoveCentre();
  }
  return 0;
}

KResult KEIrisRefineCurvesOnImage(const KFloatImage& image, KEIrisBoundaryCurves* pCurves) {
  KEIrisBoundaryModel model;
  KEIrisReadBoundaryCurves(*pCurves, &model);
  bool hasConverged;
  K_TRY(KEIrisActiveContours(image, &model, &hasConverged));
  if (hasConverged && model.IsSound() && AreApart(model)) KEIrisStoreBoundaryCurves(model, pCurves);
  return 0;
}

KResult KEIrisRefineBoundaryCurves(HKImage hImage, KEIrisBoundaryCurves* pCurves) {
  K_NOT_NULL(hImage);
  K_NOT_NULL(pCurves);
  if (!pCurves->isPresent) return KErrorReportW(keArgument);
  KFloatImage image;
  K_TRY(KFloatImageFromBytes(hImage, &image));
  return KEIrisRefineCurvesOnImage(image, pCurves);
}
