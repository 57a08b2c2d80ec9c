// Smoothing along the ridges: each pixel becomes the mean under a thin line that runs in their direction.

#pragma once

#include "biometrics/fingers/pixels/KFLineWeights.h"
#include "biometrics/fingers/pixels/KFWorkImage.h"

KResult KFSmoothAlongRidges(KFWorkImage& image, const KFWorkImage& orientation, const KFLineWeights& weights);

// Each pass finds the directions anew, in the image itself.
KResult KFResmoothBinary(KFWorkImage& image, KInt32 radius, KInt32 passes, const KFLineWeights& weights);

// Smooths each pixel as often as KFRefineOrientation wrote into the density image, and counts that down to 0.
KResult KFSmoothByCode(KFWorkImage& image, const KFWorkImage& orientation, KFWorkImage& density);
