// What is found of an eye in an image: the edges of pupil and iris, the lids, and how well all that is seen.

#pragma once

#include <algorithm>

#include "biometrics/irises/images/KPlaneGeometry.h"
#include "biometrics/model/KERecord.h"

inline constexpr KInt32 kEIrisPointCount = 32;  // of an edge

struct KEIrisEyelids {  // curves within the region: y = a0 + a1 x + a2 x^2 + a3 x^3, with its sides as units
  KRectF region;
  KPoint points[10];
  KSingle upper[4] = {}, lower[4] = {};
  KPointF irisCentre;
  KSingle rotation = 0;  // of the image that the region lies in, in degrees
};

struct KEIrisEye {
  KPointF inner[kEIrisPointCount], outer[kEIrisPointCount];  // from the right over the top, as seen
  KUInt8 detectionConfidence = kbqUnknown;
  KSingle angle = 0;  // in degrees
  KUInt8 noCosmeticLensConfidence = kbqUnknown;
  KEIrisEyelids eyelids;
  KEIrisBoundaryCurves curves;
};

struct KEIrisQualityAttributes {
  static constexpr KInt32 count = 26;
  static constexpr KSingle notMeasured = -1;

  KSingle values[count];
  KUInt8 overall = kbqUnknown;

  KEIrisQualityAttributes() { std::ranges::fill(values, notMeasured); }
};

struct KEIrisDetails {
  KBiometricStatus status = KBiometricStatus::None;
  KEIrisEye eye;
  KEIrisQualityAttributes quality;
};

KCircleF KEIrisInnerCircle(const KEIrisEye& eye);
KCircleF KEIrisOuterCircle(const KEIrisEye& eye);
KRectF KEIrisOuterBox(const KEIrisEye& eye);  // round that circle
KRect KEIrisBoundsFromPoints(std::span<const KPointF, kEIrisPointCount> points);
