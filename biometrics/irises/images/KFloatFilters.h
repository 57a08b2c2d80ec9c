// Smooths and stretches images of numbers, and continues them beyond their edges.

#pragma once

#include "biometrics/irises/images/KFloatImage.h"
#include "biometrics/irises/images/KPlaneGeometry.h"

// From top to bottom, left to right, and back: each pixel goes by that part of the way from the one before it
// to what it was.
void KFloatExponentialSmooth(KFloatImage* pImage, KSingle alpha);
KResult KFloatImageSmoothRecursive(KFloatImage* pImage, const KRectF& rect, KSingle coefficient);

struct KFloatRange {
  KSingle least, greatest;
};
KFloatRange KFloatMinMax(const KFloatImage& image);
void KFloatNormalizeRange(KFloatImage* pImage);  // from 0 to 1; where all pixels are the same, they become 0

// Beyond its edge the image goes back the way it came.
KResult KFloatPadMirror(const KFloatImage& image, KInt32 margin, KFloatImage* pPadded);
void KFloatRefreshMirrorPadding(KFloatImage* pPadded, KInt32 margin);  // after the image in it has changed
