// Minutiae from a binary image of the ridges: where they end and where they fork.

#pragma once

#include "biometrics/fingers/extraction/KFMinutiaFilter.h"
#include "biometrics/fingers/extraction/KFSkeleton.h"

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
