// How good a part of an image is for recognising the face in it, as networks judge it.

#pragma once

#include "biometrics/faces/points/KLParams.h"
#include "media/image/KImage.h"

struct KleFaceQuality {
  KUInt8 quality = kbqFailed;
  KBiometricStatus status = KBiometricStatus::None;  // what is worst about it
  KSingle maskProbability = 0;
  bool isPassed = true;  // no defect by itself is too bad
};

KResult KleEstimateFaceQuality(HKImage hImageGn, KleFaceQuality* pQuality);  // 96 x 96, 8-bit grey

// In colours, and by the parameters' thresholds for each defect. Above the limit the mask is no occlusion,
// unless masks count themselves.
KResult KleEstimateFaceQualityEx(HKImage hImage, const KLExtractionParams* pParams, KSingle maskLimit,
                                 KleFaceQuality* pQuality);
