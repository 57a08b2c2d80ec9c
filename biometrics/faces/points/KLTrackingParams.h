// What a stream of images remembers of a face from one image to the next.

#pragma once

#include "biometrics/model/FpHead.h"
#include "biometrics/samples/KLAttributes.h"

struct KLPlace {
  KSingle x = 0, y = 0;
};

enum KLLandmarkGroup : KInt32 {  // of the 68 points
  klgJaw,
  klgRightBrow,
  klgLeftBrow,
  klgNoseBridge,
  klgNoseBottom,
  klgRightEye,
  klgLeftEye,
  klgMouth,
  klgCount,
};

struct KLTrackedFace {
  KRect square;  // its side follows the eyes only when their distance changes by a tenth
  KSingle yaw = 0, pitch = 0, roll = 0;
  KSingle tx = 0, ty = 0, tz = 0, centerX = 0, centerY = 0;
  bool isTracked = false;
};

struct KLTrackingParams {
  static constexpr KInt32 pointCount = FpHead::pointCount;

  KLTrackingParams();

  KLTrackedFace face;
  KLFeaturePoint rightEye, leftEye;
  KLFeaturePoint points[pointCount];
  KLPlace rawPoints[pointCount], smoothedPoints[pointCount];  // as they are, and without their jitter
  KLPlace rawGroups[klgCount], smoothedGroups[klgCount];      // the centres
  KLPlace rawMean, smoothedMean;
  KRect eyeSquare;
  KSingle eyeDistance = 0;
  KInt32 meanConfidence = 0;
  bool hasSmoothedPoints = false;
};

// Takes the face from the attributes, and with `takePoints` its feature points as well.
KResult KLTrackingUpdate(KLTrackingParams* pParams, HKLAttributes hAttributes, KBoolean takePoints,
                         KUInt8 confidenceThreshold);
KResult KLTrackingGetFace(const KLTrackingParams* pParams, KLTrackedFace* pFace);  // for the next image
KResult KLTrackingSetFace(const KLTrackedFace* pFace, HKLAttributes hAttributes);  // of the image before

KResult KLLandmarkGroupPoints(const KLPlace* arInputPoints, KInt32 landmarkID, KLPlace* arOutputPoints);
KResult KLLandmarkGroupCentres(const KLPlace* arInputPoints, KLPlace* arOutputPoints);  // of all groups
