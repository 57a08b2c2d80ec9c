// The ring between pupil and white as a rectangle: its columns go round the eye, as its points do, and its
// rows from the pupil outwards.

#pragma once

#include "biometrics/irises/images/KFloatImage.h"
#include "biometrics/irises/segmentation/KEIrisEye.h"

inline constexpr KUInt8 kEIrisCovered = 1,
                        kEIrisOutside = 2;  // of a mask that comes out; 0: the iris is seen

KUInt8 KEIrisMaskAt(HKImage hMask, KSingle x, KSingle y);  // of one that goes in, anything but 0 covers

// Nothing gets lost that would fit into the samples. Both arrays have width x height elements; the width is
// 32 times a power of two.
KResult KEIrisNormalizeByPoints(HKImage hImage, HKImage hMask, const KEIrisEye& eye, KInt32 width,
                                KInt32 height, KUInt16* arSamples, KUInt8* arMask);

// Quick, up to the outer edge, and into an image that is there already: what lies beyond the source stays as
// it was. The mask has the source's size, and its bits come together where pixels are blended.
KResult KEIrisUnwrapByPoints(const KFloatImage& source, const KEIrisEye& eye, KFloatImage* pResult);
KResult KEIrisUnwrapWithMask(const KFloatImage& source, HKImage hMask, const KEIrisEye& eye,
                             KFloatImage* pResult, KUInt8* arMask);
