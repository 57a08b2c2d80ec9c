// Whether a photo of a face is fit for an identity document. What is wrong with it stands in the attributes'
// IcaoWarnings, without those that the parameters filter out.

#pragma once

#include "biometrics/faces/points/KLParams.h"
#include "biometrics/samples/KFace.h"

// Makes the template of a face in the sample and, when the parameters say so, checks the photo: also one that
// gives no template.
KResult KLExtractWithIcaoCheck(HKFace hFace, HKLAttributes hAttributes, const KLIcaoParams* pParamsIcao,
                               const KLExtractionParams* pParamsExtract, KBiometricStatus* pStatus,
                               HKLTemplate* phTemplate);

// Checks a token image (KleTokenImage.h) and the photo of which it was made.
KResult KLIcaoCheckToken(const KLIcaoParams* pParams, const KLExtractionParams* pExtract,
                         HKLAttributes hTokenAttributes, HKLAttributes hAttributes);

// The steps of a check, for what has been measured. Each sets or clears its own warnings.
KResult KLIcaoQualityWarnings(const KLIcaoParams* pIcao, KBoolean isColor, HKLAttributes hAttributes,
                              KIcaoWarnings* pValue);
KResult KLIcaoPoseWarnings(const KLIcaoParams* pIcao, KImageRotateFlipType orientation,
                           HKLAttributes hAttributes, KUInt32 width, KUInt32 height, KIcaoWarnings* pValue);
// All of them. A token image is filled by its face, so that it is never too near. The colours are those of
// the photo: what was made of a grey one has none that tell anything.
KResult KLIcaoComputeWarnings(const KLIcaoParams* pIcao, KBoolean isToken, KBoolean isColor,
                              HKLAttributes hAttributes, KIcaoWarnings* pWarnings);

// Measures a token image for the attributes of the photo of which it was made.
KResult KLIcaoMeasure(HKLAttributes hTokenAttributes, HKLAttributes hAttributes);
KResult KLIcaoCopyMeasures(HKLAttributes hDst, HKLAttributes hSrc);
