// Lenses with a pattern hide the iris: a network looks for them between the edges of an eye.

#pragma once

#include "biometrics/irises/segmentation/KEIrisEye.h"
#include "media/image/KImage.h"

// How likely the eye wears none, from 0 to 100.
KResult KEIrisContactLensConfidence(HKImage hImage, HKImage hMask, const KEIrisEye& eye, KUInt8* pConfidence);
// The unrolled iris, from 0 to 1; what is covered is 0.5. Rows follow each other without gaps.
KResult KEIrisContactLensInput(HKImage hImage, HKImage hMask, const KEIrisEye& eye, KSingle* arValues,
                               KInt32 width, KInt32 height);
