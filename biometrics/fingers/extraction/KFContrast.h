// Smoothing, and an even contrast all over the image.

#pragma once

#include "biometrics/fingers/pixels/KFWorkImage.h"

// Means over a window clipped to the image, rounded down.
KResult KFBoxMean(KFWorkImage& image, KInt32 radius);
KResult KFMean3x3(KFWorkImage& image);

// Stretches each pixel between its local mean less and plus the mean deviation in the wide window around it.
KResult KFNormalizeContrast(const KFWorkImage& image, KFWorkImage& mean, KInt32 radius);  // result in `mean`

void KFWeightedSmooth3x3(const KFWorkImage& source, KFWorkImage& target);
