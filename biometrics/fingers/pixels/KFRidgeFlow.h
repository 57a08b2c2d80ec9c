// The direction of the ridges, and how clearly they have one, from the gradients around each pixel.

#pragma once

#include "biometrics/fingers/pixels/KFPixel.h"
#include "biometrics/fingers/pixels/KRowImageArea.h"

// For each whole block, from the blocks around it. Both images have a pixel for each block.
KResult KFBlockOrientation(const KFWorkImage& image, KInt32 energyThreshold, KFWorkImage& orientation,
                           KFWorkImage& coherence);

// For each pixel; windows have a radius of at most 14. The coherence, 0 to 255, replaces the image.
KResult KFPixelOrientation(KFWorkImage& image, KInt32 radius, KInt32 energyThreshold,
                           KFWorkImage& orientation);
KResult KFOrientationOnly(const KFWorkImage& image, KInt32 radius, KFWorkImage& orientation);

// The same in the box of an area. Background stays what it is.
KResult KRowImageOrientation(const KFWorkImage& image, KInt32 radius, const KRowImageArea& area,
                             KFWorkImage& direction);

// With the smaller window where the guide is strong. The coherence in that window replaces the image.
KResult KRowImageOrientationTwoWindows(KFWorkImage& image, const KFWorkImage& guide, KInt32 smallRadius,
                                       KInt32 largeRadius, KInt32 minEnergy, const KRowImageArea& area,
                                       KFWorkImage& direction);
