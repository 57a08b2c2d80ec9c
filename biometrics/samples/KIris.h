// The image of an eye, or of both, with what was found in it.

#pragma once

#include "biometrics/samples/KEAttributes.h"
#include "media/image/KImage.h"

struct KIris final : KBiometric {
  KSharedRef<KImage> image;
  KEImageType imageType = KEImageType::Uncropped;
  KEPosition position = KEPosition::Unknown;

  KIris() { biometricType = KBiometricType::Iris; }
  KResult DropContent() override;
};
using HKIris = KIris*;
K_DECLARE_TYPE(KIris);

KResult KIrisCreate(HKIris* phIris);

// What was found in the old image goes, unless more samples follow or the sample is updating.
KResult KIrisGetImage(HKIris hIris, HKImage* phValue);
KResult KIrisSetImage(HKIris hIris, HKImage hImage);
KResult KIrisGetImageType(HKIris hIris, KEImageType* pValue);
KResult KIrisSetImageType(HKIris hIris, KEImageType value);

// The objects follow, the right eye first, or go when there are more or fewer eyes than before.
KResult KIrisGetPosition(HKIris hIris, KEPosition* pValue);
KResult KIrisSetPosition(HKIris hIris, KEPosition value);

K_DECLARE_SAMPLE_OBJECTS(KIris, hIris, KEAttributes);
