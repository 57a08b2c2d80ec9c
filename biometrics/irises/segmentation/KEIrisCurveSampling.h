// What an image shows along the curves of an eye: the ring between them as a rectangle, and the surroundings
// of each. Columns are angles.

#pragma once

#include "biometrics/irises/images/KFloatImage.h"
#include "biometrics/irises/segmentation/KEIrisBoundaryModel.h"

// The surroundings of one curve, which lies along the middle of the band. A step outwards is as long as one
// along the curve. The band has its size already.
KResult KEIrisSampleRadialProfiles(const KFloatImage& image, KPointF centre, const KFourierCurve& boundary,
                                   KFloatImage* pBand);

// As KEIrisNormalizeByPoints does it along the eye's points, but up to the outer edge and for any size.
KResult KEIrisNormalizeByCurves(HKImage hImage, HKImage hMask, const KEIrisBoundaryCurves& curves,
                                KInt32 width, KInt32 height, KUInt16* arSamples, KUInt8* arMask);
