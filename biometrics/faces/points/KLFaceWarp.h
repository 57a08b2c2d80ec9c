// Faces and eyes as they would look straight ahead, at one size: what the measures of liveness compare.

#pragma once

#include "biometrics/faces/points/KLTrackingParams.h"
#include "media/image/KImage.h"

struct KLAffine {  // to (m0 x + m1 y + m2, m3 x + m4 y + m5)
  KSingle m[6] = {};

  KLPlace Apply(KLPlace p) const { return {m[0] * p.x + m[1] * p.y + m[2], m[3] * p.x + m[4] * p.y + m[5]}; }
};

// Takes three points to three others; they may not lie on one line.
KResult KLAffineFromPoints(const KLPlace (&arScr)[3], const KLPlace (&arDst)[3], KLAffine* arTrans);

// Fills an image of the same format with what the transform finds for each of its pixels. Outside the input
// it is black.
KResult KLImageWarpAffine(HKImage hInputImage, const KLAffine& transform, HKImage pTransformedImage);

// 200 x 200 pixels, with the brows and the nose of any face at the same places, by the centres of the groups
// of feature points. The points are taken there, too.
KResult KLFaceNormalize(HKImage hImage, const KLPlace* arCentres, std::span<const KLPlace> inputPoints,
                        KLPlace* arOutputPoints, HKImage* phNormalized);

// 100 x 50 pixels with the corners of an eye at the same places, by the six points of its contour.
KResult KLEyeCrop(HKImage hImage, const KLPlace* arInputEyePoints, HKImage* phEyeImage);
