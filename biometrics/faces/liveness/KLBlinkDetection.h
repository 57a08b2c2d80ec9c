// Blinks, covered eyes and movement, seen from one image of a face to the next.

#pragma once

#include "biometrics/faces/liveness/KLActiveLiveness.h"
#include "biometrics/faces/liveness/KLEvenSampler.h"
#include "biometrics/faces/liveness/KLHistory.h"
#include "biometrics/faces/points/KLTrackingParams.h"

struct KLHysteresis {  // on above the threshold, off again at `width` below it
  KSingle threshold = 0, width = 0;
  bool isOn = false;

  KLBlinkEvent Step(KSingle value);
};

struct KLBlinkState {
  struct Measure {  // of the face, over the last moments
    KLEvenSampler sampler{0.03f};
    KLHistory<KSingle, 5> values;
  };

  bool usesNetwork =
      true;  // else the eyes have to change more than the rest of the face, and to get narrower
  KLHysteresis hysteresis;
  KSingle occlusionLimit = 0;
  KRef<KImage> previousFace;
  KSingle previousRatio = 0;
  Measure rightOpening, leftOpening, faceHeight, eyeDistance;
};

struct KLBlinkFrame {
  HKImage hImage = nullptr;
  const KLPlace* arPoints = nullptr;  // the 68, in the image
  HKImage hNormalizedFace = nullptr;  // as KLFaceNormalize makes it
  const KLPlace* arNormalizedPoints = nullptr;
  KSingle seconds = 0;  // since the frame before
};

void KLBlinkSetThresholds(KLBlinkState* pState, KSingle threshold, KSingle width, KSingle occlusionLimit);
KResult KLBlinkStep(KLBlinkState* pState, const KLBlinkFrame& frame, KLBlinkEvent* pResult,
                    KUInt8* pFrameDifference);  // how much the face has changed

// The eyes as the network wants them, upright.
KResult KLBlinkEyeCrops(HKImage hImage, const KLPlace* arPoints, KUInt32 width, KUInt32 height,
                        HKImage* phFirstEye, HKImage* phSecondEye);
// Mostly from 0 to 1: whether they are closed, and covered.
KResult KLBlinkNetScore(HKImage hFirstEye, HKImage hSecondEye, KSingle* pScore, KSingle* pOcclusionScore);
