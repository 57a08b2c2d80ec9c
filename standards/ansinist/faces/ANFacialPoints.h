// Points and lines in faces: those that MPEG-4 numbers, since 5.0 landmarks by their names, too.

#pragma once

#include "standards/ansinist/pictures/ANOutline.h"
#include "standards/iso/common/BdifFace.h"

K_ENUM(ANFeatureContourCode, "ANFCC", EyeTop = 1, EyeBottom = 2, UpperLipTop = 3, UpperLipBottom = 4,
       LowerLipTop = 5, LowerLipBottom = 6, RightNostril = 7, LeftNostril = 8, LeftEyebrow = 9,
       RightEyebrow = 10, Chin = 11, FaceOutline = 12);

constexpr KUInt32 AN_SKIP_IMAGE_BOUNDS = 0x00000008;  // takes points outside the picture

// "2.14" for 0x2E.
KResult ANFeaturePointCodeToString(KUInt8 value, HKString* phValue);
KResult ANFeaturePointCodeTryParse(const KText& text, KUInt8* pValue, KBoolean* pResult);

extern const ANLayout anFacialFeaturePoints, anFacialFeature3DPoints, anFeatureContours;
