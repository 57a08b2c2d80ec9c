// The corners, the pupil and the lids of an eye: corner, pupil, corner, two lids.

#pragma once

#include "biometrics/faces/points/KLTrackingParams.h"
#include "media/image/KImage.h"

inline constexpr KInt32 KLLivenessEyePointCount = 5;

// In the image that KLEyeCrop makes of it.
KResult KLLivenessEyePoints(HKImage hEyeImage, KLPlace* arPoints, KSingle* pScore);  // its mean confidence

// In a box of an 8-bit grey image.
KResult KleDetectEyePoints(HKImage hImage, KSingle x, KSingle y, KSingle width, KSingle height,
                           KLPlace* arPoints, KSingle* pScore);
