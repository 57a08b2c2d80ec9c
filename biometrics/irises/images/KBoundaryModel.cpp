#include "biometrics/irises/images/KBoundaryModel.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "biometrics/irises/images/KFourierCurve.h"

namespace {

struct Residual {  // of an edge from the present curve
  KSingle position, slope;
};
Residual ResidualOf(const KEdgeCandidate& candidate, const KBoundarySample* arSamples) {
  const KBoundarySample& sample = arSamples[candidate.column];
  return {candidate.position - sample.radius, -(candidate.slope + sample.slope)};
}

// A weighted mean of squares that doesn't fall below its floor, nor fail without weights.
struct Variance {
  KSingle sum = 0, weight = 0;

  void Add(KSingle value, KSingle w) { sum += value * value * w, weight += w; }
  KSingle Get(KSingle floor) const { return sum > weight * floor ? sum / weight : floor; }
};

struct Logistic {
  KSingle gradient = 0, curvature = 0;
};
Logistic DeriveLogistic(std::span<const KLogisticRecord> records, KSingle bias) {
  Logistic result;
  for (const KLogisticRecord& r : records) {
    const auto [success, failure] = KSoftmaxPair({bias + r.offset, 0});
    result.gradient += r.successes * failure - r.failures * success;
    result.curvature += (r.successes + r.failures) * success * failure;
  }
  return result;
}

}  // namespace

KSingle KLogAddExp(KSinglePair logs) {
  const auto [low, high] = std::minmax(logs.first, logs.second);
  return KSingle(std::log(1 + std::exp(KDouble(low - high)))) + high;
}

KSinglePair KSoftmaxPair(KSinglePair logs) {
  const auto [low, high] = std::minmax(logs.first, logs.second);
  const KSingle lesser = KSingle(std::exp(KDouble(low - high))), greater = 1 / (1 + lesser);
  return logs.second > logs.first ? KSinglePair{lesser * greater, greater}
                                  : KSinglePair{greater, lesser * greater};
}

KSingle KLogisticBiasNewtonStep(std::span<const KLogisticRecord> records, KSingle bias) {
  constexpr KInt32 maxTrialCount = 20;
  const auto [gradient, curvature] = DeriveLogistic(records, bias);
  const KSingle step = gradient / curvature, gain = step * gradient;
  if (!std::isfinite(gain) || gain < 0) return bias;
  if (std::fabs(step) < 0.25f) return bias + step;
  KSingle part = 1;
  for (KInt32 i = 0; i < maxTrialCount; i++, part /= 2) {
    const KSingle next = part * step + bias;
    if (step * DeriveLogistic(records, next).gradient >= -0.5f * gain)
      return next;  // not far beyond the best
  }
  return bias;
}

KSingle KGaussianClass::LogLikelihood(KSingle slope, KSingle curvature) const {
  constexpr KSingle turn = KSingle(2 * std::numbers::pi);
  return -0.5f * (KSingle(std::log(KDouble(slopeVariance * turn * turn * curvatureVariance))) +
                  slope * slope / slopeVariance + curvature * curvature / curvatureVariance);
}

void KBoundaryModelSetInitialVariances(std::span<const KEdgeCandidate> candidates, KBoundaryModel* pModel) {
  constexpr KSingle least = KGaussianClass::leastVariance, partOfClutter = 1 / 16.0f;
  Variance slope, curvature;
  for (const KEdgeCandidate& c : candidates) slope.Add(c.slope, 1), curvature.Add(c.curvature, 1);
  pModel->positionVariance = 4;
  pModel->clutter = {slope.Get(least), curvature.Get(least)};
  pModel->boundary = {partOfClutter, std::max(least, pModel->clutter.curvatureVariance * partOfClutter)};
}

KResult KBoundaryModelUpdate(KSingle maxPositionVariance, std::span<const KEdgeCandidate> candidates,
                             const KSingle* arColumnLogits, const KBoundarySample* arSamples,
                             KBoundaryModel* pModel) {
  constexpr KSingle least = KGaussianClass::leastVariance, maxSlopeVariance = 1 / 64.0f;
  KBoundaryModel& m = *pModel;
  KListOf<KLogisticRecord> records;
  K_TRY(m.weights.SetCount(KInt32(candidates.size())));
  K_TRY(records.SetCount(KInt32(candidates.size())));
  Variance clutterSlope, clutterCurvature, position, slope, curvature;
  for (KInt32 i = 0; i < records.count; i++) {
    const KEdgeCandidate& c = candidates[KSizeType(i)];
    const Residual residual = ResidualOf(c, arSamples);
    const KSingle logit = arColumnLogits[c.column], logPresent = logit - KLogAddExp({logit, 0});
    const KSingle logAbsent = -KLogAddExp({logit, 0});
    const KSingle near = m.bias - residual.position * residual.position * (0.5f / m.positionVariance);
    const KSingle ofBoundary = m.boundary.LogLikelihood(residual.slope, c.curvature) + near;
    const KSingle ofClutter = m.clutter.LogLikelihood(c.slope, c.curvature);
    const KSingle ofPresent = KLogAddExp({ofBoundary, ofClutter}) - KLogAddExp({near, 0});
    const KSinglePair presence = KSoftmaxPair({logPresent + ofPresent, logAbsent + ofClutter});
    const KSinglePair part = KSoftmaxPair({ofBoundary, ofClutter});
    const KSingle onBoundary = part.first * presence.first, beside = part.second * presence.first;
    const KSingle inClutter = beside + presence.second;
    m.weights[i] = onBoundary;
    records[i] = {residual.position, onBoundary, beside};
    clutterSlope.Add(c.slope, inClutter), clutterCurvature.Add(c.curvature, inClutter);
    position.Add(residual.position, onBoundary);
    slope.Add(residual.slope, onBoundary), curvature.Add(c.curvature, onBoundary);
  }
  m.positionVariance = std::min(position.Get(KBoundaryModel::leastPositionVariance), maxPositionVariance);
  m.boundary = {std::min(slope.Get(least), maxSlopeVariance), curvature.Get(least)};
  m.clutter = {std::max(clutterSlope.Get(least), 2 * m.boundary.slopeVariance),
               std::max(clutterCurvature.Get(least), 2 * m.boundary.curvatureVariance)};
  for (KLogisticRecord& r : records) r.offset = -r.offset * r.offset * (0.5f / m.positionVariance);
  m.bias = KLogisticBiasNewtonStep(records.Span(), m.bias);
  return 0;
}

void KBoundaryModelAccumulateFit(const KBoundaryModel& model, std::span<const KEdgeCandidate> candidates,
                                 KInt32 columnCount, const KBoundarySample* arSamples,
                                 KSymmetricSystem* pEquations) {
  const KDouble step = 2 * std::numbers::pi / columnCount;
  for (KSizeType i = 0; i < candidates.size(); i++) {
    KDouble radius[KSymmetricSystem::maxSize], slope[KSymmetricSystem::maxSize];
    KFourierBasis(candidates[i].column * step, pEquations->size / 2, radius, slope);
    for (KInt32 k = 0; k < pEquations->size; k++) slope[k] *= step;
    const Residual residual = ResidualOf(candidates[i], arSamples);
    const KDouble weight = model.weights[KInt32(i)];
    pEquations->Add(radius, residual.position, weight / model.positionVariance);
    pEquations->Add(slope, residual.slope, weight / model.boundary.slopeVariance);
  }
}
