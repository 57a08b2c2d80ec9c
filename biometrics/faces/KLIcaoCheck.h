// Whether a photo of a face is fit for an identity document.

#pragma once

#include "biometrics/faces/KLParams.h"
#include "biometrics/samples/KFace.h"

// Makes the template of a face in the sample and, when the parameters say so, checks the photo.
KResult KLExtractWithIcaoCheck(HKFace hFace, HKLAttributes hAttributes, const KLIcaoParams* pParamsIcao,
                               const KLExtractionParams* pParamsExtract, KBiometricStatus* pStatus,
                               HKLTemplate* phTemplate);
