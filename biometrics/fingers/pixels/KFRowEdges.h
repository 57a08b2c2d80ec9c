// For scanners whose rows begin and end with white where the finger does not reach.

#pragma once

#include "biometrics/fingers/pixels/KFWorkImage.h"

struct KFRowPadding {
  KInt32 threshold = 230, radius = 5, percentile = 30, fillRadius = 2;
};

// Continues the image beyond the ends of its rows, so that they are no edges to later stages.
KResult KFPadRowEdges(KFWorkImage& image, const KFRowPadding& padding);
