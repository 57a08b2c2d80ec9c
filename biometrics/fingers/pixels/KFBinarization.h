// From a grey image to black ridges on white, and what the ridges tell of their own density.

#pragma once

#include "biometrics/fingers/pixels/KFWindowRows.h"
#include "biometrics/fingers/pixels/KRowImageArea.h"

// White where a pixel reaches the mean of its window, or that of two windows' means.
KResult KFBinarize(KFPart image, KInt32 radius, KFMeans means);
KResult KFBinarizeTwoMeans(const KFWorkImage& image, KInt32 radius1, KInt32 radius2, KFWorkImage& result);

// The share of pixels at a ridge's edge in the window around each pixel, 0 to 255, corrected for the
// direction of the ridges; replaces the binary image.
enum class KFRim {
  Skipped,
  Counted
};  // the outermost pixels: never at an edge, but in the foreground or not
KResult KFEdgeDensity(KFPart image, KFConstPart orientation, KInt32 radius, KFRim rim = KFRim::Skipped);

// In the whole foreground, or what of it lies in the area.
KUInt8 KFRidgeEdgeShare(const KFWorkImage& image, const KFWorkImage& orientation);
KUInt8 KRowImageEdgeShare(const KFWorkImage& image, const KFWorkImage& direction, const KRowImageArea& area);

// White where a pixel reaches the mean of a window that is the smaller the denser the ridges.
struct KFAdaptiveWindows {
  KInt32 highDensity, lowDensity, smallRadius, mediumRadius, largeRadius;
};
KResult KFBinarizeAdaptive(KFPart image, KFConstPart density, const KFAdaptiveWindows& windows,
                           KFMeans means = KFMeans::Exact);

// The rim becomes white.
KResult KFMajority3x3(KFWorkImage& image);
KResult KRowImageMajority3x3(KFWorkImage& image, const KRowImageArea& area);
void KFWeightedMajority3x3(const KFWorkImage& source, KFWorkImage& target);
