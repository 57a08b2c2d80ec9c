// From a grey image to black ridges on white, and what the ridges tell of their own density.

#pragma once

#include "biometrics/fingers/pixels/KFWorkImage.h"

// White where a pixel reaches the mean of its two window means.
KResult KFBinarizeTwoMeans(const KFWorkImage& image, KInt32 radius1, KInt32 radius2, KFWorkImage& result);

// The share of pixels at a ridge's edge in the window around each pixel, 0 to 255, corrected for the
// direction of the ridges; replaces the binary image.
KResult KFEdgeDensity(KFWorkImage& image, const KFWorkImage& orientation, KInt32 radius);
KUInt8 KFRidgeEdgeShare(const KFWorkImage& image, const KFWorkImage& orientation);  // in the whole foreground

// White where a pixel reaches the mean of a window that is the smaller the denser the ridges.
struct KFAdaptiveWindows {
  KInt32 highDensity, lowDensity, smallRadius, mediumRadius, largeRadius;
};
KResult KFBinarizeAdaptive(KFWorkImage& image, const KFWorkImage& density, const KFAdaptiveWindows& windows);

KResult KFMajority3x3(KFWorkImage& image);
void KFWeightedMajority3x3(const KFWorkImage& source, KFWorkImage& target);
