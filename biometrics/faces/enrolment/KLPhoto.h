// From a photo to the template of the person whom it shows:
//
//   KRef<KFace> photo;
//   K_TRY(KFaceCreate(photo.Out()));
//   K_TRY(KFaceSetImage(photo, hImage));
//   K_TRY(KLCreateTemplateFromPhoto(photo, &params, &status));
//   if (status == KBiometricStatus::Ok) ...  // the photo's first object has the template

#pragma once

#include "biometrics/faces/points/KLParams.h"
#include "biometrics/samples/KFace.h"

// Finds the face, its points and its looks, and makes the template. A caller who knows better adds an object
// before, with the rectangle of the face or its eyes and mouth. Of several faces the best one counts.
//
// The status, which the photo gets as well, says why there is no template. A face that is there, but too
// small, too large or leaning too far, is TooFar, TooClose or BadPose.
KResult KLCreateTemplateFromPhoto(HKFace hFace, const KLParams* pParams, KBiometricStatus* pStatus);
