// How irises are found and encoded. The fields have the names of the settings of a biometric engine, without
// "Irises." before them. Those marked "without effect" are kept for callers that set them.

#pragma once

#include <vector>

#include "biometrics/irises/images/KPlaneGeometry.h"
#include "biometrics/model/KBiometricTypes.h"

K_ENUM(KEFpBBoxDetector, "KEB", NN = 3, NNv2 = 4);
K_ENUM(KEFpPointsDetector, "KEP", Fp64pNN = 2);

struct KEIrisDetectorParams {
  KEFpBBoxDetector bBoxDetector = KEFpBBoxDetector::NN;
  KInt32 bBoxInitCount = 11;  // without effect
  KEFpPointsDetector contourDetector = KEFpPointsDetector::Fp64pNN;
  KInt32 contourInitCount = 15;  // without effect
  KInt32 contourMinimalIterationCount = 3, contourMaximalIterationCount = 3;
  KInt32 eyelidsInitCount = 9;
};

struct KEIrisSegmentParams {
  bool deinterlace = false;
  // Without effect: the models need neither the radii that an iris can have nor how much care is taken.
  KInt32 innerBoundaryFrom = 20, innerBoundaryTo = 80;
  KInt32 outerBoundaryFrom = 70, outerBoundaryTo = 170;
  KSingle pibLeavePercent = 0.33f;
  bool fastExtraction = false;

  bool detectAngle = true;
  bool useSnakes = false, useFullSnakes = true;  // curves to the points, and then to the image
  KEIrisDetectorParams detectors;
  bool calculateDetectionConfidence = true, useRotationInvariantDetectionConfidence = true;
  bool detectCosmeticLenses = false;
  // Set a quality of 40 where a false match does harm: strangers in soft pictures look alike.
  KUInt8 qualityThreshold = 10, confidenceThreshold = 25, noCosmeticLensesConfidenceThreshold = 50;
};

struct KEIrisExtractParams {
  KInt32 width = 256, height = 32;                     // samples round the eye and outwards; no others work
  KTemplateSize templateSize = KTemplateSize::Medium;  // all but Compact are the same
  bool useExternalBoundaries = false;                  // the caller's, of 32 points each
  KInt32 extractionScenario = 0;                       // without effect
  std::vector<KPointF> innerBoundary, outerBoundary;
};

struct KEIrisCreateParams {  // of images that others read
  KSingle horizontalMargin = 0.6f, verticalMargin = 0.2f;
  KUInt8 upperEyelidMaskValue = 128, scleraMaskValue = 0, lowerEyelidMaskValue = 128;  // lids the same
};
