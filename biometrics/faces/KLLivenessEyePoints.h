// The corners, the pupil and the lids of an eye, in the image that KLEyeCrop makes of it.

#pragma once

#include "biometrics/faces/KLTrackingParams.h"
#include "media/image/KImage.h"

inline constexpr KInt32 KLLivenessEyePointCount = 5;

KResult KLLivenessEyePoints(HKImage hEyeImage, KLPlace* arPoints, KSingle* pScore);  // its mean confidence
