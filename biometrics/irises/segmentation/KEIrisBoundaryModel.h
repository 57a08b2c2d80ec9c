// The edges of pupil and iris as two smooth curves round one centre.

#pragma once

#include "biometrics/irises/images/KFourierCurve.h"
#include "biometrics/irises/segmentation/KEIrisEye.h"
#include "biometrics/model/KERecord.h"

struct KEIrisBoundaryModel {
  static constexpr KInt32 harmonicCount = 3;  // of curves that are found here

  KFourierCurve inner, outer;
  KSingle x = 0, y = 0;

  bool IsSound() const;  // one round the other
  void MoveCentre();     // to where the inner curve has it
};

// As eyes and records keep them.
void KEIrisReadBoundaryCurves(const KEIrisBoundaryCurves& curves, KEIrisBoundaryModel* pModel);
void KEIrisStoreBoundaryCurves(const KEIrisBoundaryModel& model, KEIrisBoundaryCurves* pCurves);

// The closest curves to the points. False: the points give no sound pair, such as when they coincide.
[[nodiscard]] bool KEIrisFitCurvePair(std::span<const KPointF> innerPoints,
                                      std::span<const KPointF> outerPoints, KEIrisBoundaryModel* pModel);
KResult KEIrisFitBoundaryCurves(KEIrisEye* pEye);  // no curves where the points don't give any
