// Minutiae from a binary image of the ridges: where they end and where they fork.

#pragma once

#include "biometrics/fingers/KFSkeleton.h"
#include "biometrics/fingers/KFSkeletonRules.h"
#include "biometrics/model/KFSubRecord.h"

struct KFMinutiaSources {  // what the minutiae are found on and described by
  const KFWorkImage& orientation;
  const KFWorkImage* pCoherence = nullptr;  // for their quality
  const KFWorkImage* pDensity = nullptr;    // for their G
  KInt32 maxCount = 255, maxX = K_INT_MAX, maxY = K_INT_MAX;
  bool showsValleys = false;  // looks at them in place of the ridges: where one ends a ridge forks
};

// Fills the sub-record's minutiae and the ridge counts to their neighbours, and gives the skeleton that they
// were found on.
KResult KFExtractSubRecordMinutiae(const KFWorkImage& binary, const KFMinutiaSources& sources,
                                   const KFSkeletonRules& rules, KFSkeleton& skeleton,
                                   HKFSubRecord hSubRecord);
