// The image of a person, with the faces that were found in it.

#pragma once

#include "biometrics/samples/KLAttributes.h"

struct KFace final : KBiometric {
  KSharedRef<KImage> image;
  KBoolean isTokenImage;  // cut out for a document: the face fills it

  KFace() { biometricType = KBiometricType::Face; }

  KResult DropContent() override;
};
using HKFace = KFace*;
K_DECLARE_TYPE(KFace);

KResult KFaceCreate(HKFace* phFace);

// A new image is no token image until it is called one.
KResult KFaceGetImage(HKFace hFace, HKImage* phValue);
KResult KFaceSetImage(HKFace hFace, HKImage hImage);
KResult KFaceGetIsTokenImage(HKFace hFace, KBoolean* pValue);
KResult KFaceSetIsTokenImage(HKFace hFace, KBoolean value);

K_DECLARE_SAMPLE_OBJECTS(KFace, hFace, KLAttributes);
