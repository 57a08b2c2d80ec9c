// Finds the iris in the image of an eye: its edges, the lids before it, and how good all that is.

#pragma once

#include "biometrics/irises/images/KFloatImage.h"
#include "biometrics/irises/segmentation/KEIrisEye.h"
#include "biometrics/irises/segmentation/KEIrisParams.h"
#include "media/image/KImage.h"

// The status says why there is no iris, or none that is good enough. phOcclusionMask may be NULL; what covers
// the iris isn't 0 in it.
KResult KEIrisSegmentImage(const KEIrisSegmentParams* pSegment, HKImage hImage, KBiometricStatus* pStatus,
                           KEIrisEye* pEye, HKImage* phOcclusionMask,
                           KEIrisQualityAttributes* pQualityAttributes);

// In floats, without the noise of the camera round the eye: what its detection is judged by.
KResult KEIrisPrepareFloatImage(HKImage hImage, const KRectF& box, KFloatImage* pImage);
