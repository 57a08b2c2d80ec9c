// Which part of the image counts.

#pragma once

#include "biometrics/fingers/extraction/KFSingularPoints.h"

// Marks what has few clear ridges around it as background, unless a singular point is close.
KResult KFForegroundMask(const KFWorkImage& coherence, const KFSingularPoints& points, KInt32 radius,
                         KInt32 coherenceThreshold, KInt32 singularPointMargin, KFWorkImage& orientation);
