// What extraction has made of a face so far, for its later steps. All of it is of one place in one image:
// KLAttributesCheckWorkingData drops what is of another.

#pragma once

#include "biometrics/model/KBiometricTypes.h"
#include "biometrics/model/KLTypes.h"
#include "core/services/lists/KList.h"
#include "media/image/KImage.h"

struct KLEyePosition {
  KInt32 x = 0, y = 0;
  KDouble confidence = 0;
};

struct KLFeatures {  // of one network
  KUInt16 formatVersion = 0;
  KUInt8 modelMajor = 0;
  KListOf<KSingle> values;  // empty: not made
};

struct KLWorkingData {
  KLEyePosition rightEye, leftEye;
  KUInt8 quality = kbqUnknown;
  KBoolean isQualityFailed;
  KBiometricStatus status = KBiometricStatus::None;  // that a bad quality gives
  KRef<KImage> attributeCrop, attributeSquare, smallModelInput, templateCrop, livenessCrop;
  KListOf<KSingle> smallActivations[2];  // of the hidden and the last layer
  KLFeatures smallFeatures, mediumFeatures, largeFeatures;

  bool isPlaced = false;  // the next two tell of which place it is
  KLFeaturePoint centers[4];
  KListOf<KLFeaturePoint> featurePoints;
  enum EyesSource { FeaturePoints, Middle, Eyes } eyesSource = FeaturePoints;  // or what was corrected since
};
