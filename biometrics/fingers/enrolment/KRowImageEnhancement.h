// Smooths images along their ridges and sets the ridges off from what lies between them, in an area.

#pragma once

#include "biometrics/fingers/pixels/KRowImageArea.h"

enum class KFSmoothing { All, Checker };  // every pixel, or every second one like the black fields of a board

KResult KRowImageSmoothAlongRidges(KFWorkImage& image, const KFWorkImage& direction, KFSmoothing smoothing,
                                   const KRowImageArea& area);

// Finds the directions anew before each pass.
KResult KRowImageSmoothIterate(KFWorkImage& image, KFWorkImage& direction, KInt32 radius, KInt32 count,
                               KFSmoothing smoothing, const KRowImageArea& area);

// Dark images are only smoothed.
KResult KRowImageEnhance(KFWorkImage& image, const KFWorkImage& direction, KFSmoothing smoothing,
                         const KRowImageArea& area);
