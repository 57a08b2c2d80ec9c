// How good the image of an eye is, as its attributes tell it.

#pragma once

#include "biometrics/irises/segmentation/KEIrisEye.h"
#include "biometrics/samples/KEAttributes.h"
#include "media/image/KImage.h"

// Of an eye whose edges the caller gave: everything is measured here.
KResult KEIrisQualityFromPoints(HKImage hImage, HKImage hMask, const KEIrisEye& eye,
                                HKEAttributes hAttributes);
// Of an eye that was found, with the qualities that it was found with.
KResult KEIrisQualityToAttributes(HKImage hImage, HKImage hMask, const KEIrisEye& eye,
                                  const KEIrisQualityAttributes& quality, HKEAttributes hAttributes);

KUInt8 KQualityByte(KSingle value, KUInt8 low, KUInt8 high);  // 255 for a NaN
KUInt8 KQualityByteOrUnset(KSingle value, KUInt8 low, KUInt8 high);
KSingle KEIrisMarginAdequacy(KSize imageSize, const KRectF& irisBox);                 // 0 to 1
KResult KEIrisSharpness(HKImage hImage, const KRectF& irisBox, KSingle* pSharpness);  // 0 to 100
