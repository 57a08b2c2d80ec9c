// Minutiae from a binary image of the ridges: where they end and where they fork.

#pragma once

#include "biometrics/fingers/extraction/KFSkeleton.h"
#include "biometrics/fingers/extraction/KFSkeletonRules.h"
#include "biometrics/model/KFSubRecord.h"

struct KFFeatureLimits {
  KInt32 maxMinutiaCount = 255;
  KInt32 maxCoreCount = 15, maxDeltaCount = 15, maxDoubleCoreCount = 15;
  KInt32 maxX = K_INT_MAX, maxY = K_INT_MAX;  // in the work image
};

struct KFMinutiaSources {  // what the minutiae are found on and described by
  const KFWorkImage &orientation, &coherence, &density;
  KFFeatureLimits limits = {};
  bool showsValleys = false;  // looks at them in place of the ridges: where one ends a ridge forks
};

// Fills the sub-record's minutiae and the ridge counts to their neighbours, and gives the skeleton that they
// were found on.
KResult KFExtractSubRecordMinutiae(const KFWorkImage& binary, const KFMinutiaSources& sources,
                                   const KFSkeletonRules& rules, KFSkeleton& skeleton,
                                   HKFSubRecord hSubRecord);
