// Smoothing, and an even contrast all over the image.

#pragma once

#include "biometrics/fingers/pixels/KFWindowRows.h"

// Means over a window clipped to the image.
KResult KFBoxMean(KFPart image, KInt32 radius, KFMeans means = KFMeans::Exact);
KResult KFMean3x3(KFPart image);

// Stretches each pixel between its local mean less and plus the mean deviation in the wide window around it.
// The result replaces the local means.
KResult KFNormalizeContrast(KFConstPart image, KFPart mean, KInt32 radius, KFMeans means = KFMeans::Exact);

void KFWeightedSmooth3x3(const KFWorkImage& source, KFWorkImage& target);
