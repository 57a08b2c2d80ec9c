// Takes away the minutiae that no finger would have.

#pragma once

#include "biometrics/fingers/extraction/KFSkeletonRules.h"
#include "biometrics/fingers/pixels/KFWorkImage.h"
#include "biometrics/model/KFSubRecord.h"

struct KFFeatureLimits {
  KInt32 maxMinutiaCount = 255;
  KInt32 maxCoreCount = 15, maxDeltaCount = 15, maxDoubleCoreCount = 15;
  KInt32 maxX = K_INT_MAX, maxY = K_INT_MAX;  // in the work image
};

// Those that crowd together, face each other over a flaw or lie near the background, and those beyond the
// limits. The minutiae stand row by row.
KResult KFFilterMinutiae(const KFWorkImage& orientation, const KFFeatureLimits& limits,
                         const KFSkeletonRules& rules, KFSubRecord& subRecord);
