// Where the lids of an eye are, as curves over the region in which they were looked for.

#pragma once

#include "biometrics/irises/segmentation/KEIrisEye.h"
#include "biometrics/irises/segmentation/KEIrisParams.h"
#include "media/image/KImage.h"

// What is beyond the lids gets the value, and what the region doesn't reach when it was turned.
KResult KEIrisDrawEyelids(const KEIrisEyelids& eyelids, KUInt8 value, HKImage hMask);

// Round the box of the iris, and in an upright image: the angle is how the eye is turned, in degrees.
KResult KEIrisSegmentEyelids(HKImage hImage, const KEIrisDetectorParams& params, const KRectF& irisBox,
                             KSingle angle, KEIrisEyelids* pEyelids);
