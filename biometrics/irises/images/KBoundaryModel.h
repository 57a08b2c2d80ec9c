// Which edges of an unwrapped image lie on the boundary that is looked for, as probabilities that get better
// with each step of the curve towards them. The others are clutter: lashes, lids, reflections.

#pragma once

#include "biometrics/irises/images/KEdgeCandidates.h"
#include "biometrics/irises/images/KSymmetricSystem.h"

struct KBoundarySample {  // of the present curve at a column
  KSingle radius, slope;  // from the middle row; by how much it grows from column to column
};

struct KGaussianClass {  // of edges that look alike
  static constexpr KSingle leastVariance = 1 / 16384.0f;

  KSingle slopeVariance = leastVariance, curvatureVariance = leastVariance;

  KSingle LogLikelihood(KSingle slope, KSingle curvature) const;
};

struct KBoundaryModel {
  static constexpr KSingle leastPositionVariance = 0.25f;

  KGaussianClass boundary, clutter;
  KSingle positionVariance = leastPositionVariance;  // of the boundary's edges round the curve
  KSingle bias = 0;                                  // how likely an edge at the curve is the boundary's
  KListOf<KSingle> weights;                          // of each edge in the fit: that it lies on the boundary
};

void KBoundaryModelSetInitialVariances(std::span<const KEdgeCandidate> candidates, KBoundaryModel* pModel);

// One step. arColumnLogits tells for each column how likely the boundary is seen there.
KResult KBoundaryModelUpdate(KSingle maxPositionVariance, std::span<const KEdgeCandidate> candidates,
                             const KSingle* arColumnLogits, const KBoundarySample* arSamples,
                             KBoundaryModel* pModel);

// What the edges ask of the curve's values, by their weights.
void KBoundaryModelAccumulateFit(const KBoundaryModel& model, std::span<const KEdgeCandidate> candidates,
                                 KInt32 columnCount, const KBoundarySample* arSamples,
                                 KSymmetricSystem* pEquations);

struct KSinglePair {
  KSingle first, second;
};
KSingle KLogAddExp(KSinglePair logs);        // the logarithm of the sum
KSinglePair KSoftmaxPair(KSinglePair logs);  // their parts of the sum

struct KLogisticRecord {  // so many successes and failures where the logit is the bias and this offset
  KSingle offset, successes, failures;
};
// A bias that explains them better, or the same one.
KSingle KLogisticBiasNewtonStep(std::span<const KLogisticRecord> records, KSingle bias);
