// Minutiae from a binary image of the ridges: where they end and where they fork.

#pragma once

#include "biometrics/fingers/extraction/KFMinutiaFilter.h"
#include "biometrics/fingers/extraction/KFSkeleton.h"

struct KFMinutiaSources {  // what the minutiae are found on and described by
  const KFWorkImage &orientation, &coherence, &density;
  KFFeatureLimits limits = {};
  bool showsValleys = false;  // looks at them in place of the ridges: where one ends a ridge forks
};

// The direction between the two branches that lie closest. The strict rule gives -1 when these run side by
// side, or when all three leave to one side.
KInt32 KFForkDirection(const KInt32 (&directions)[3], bool isStrict);

// How clear the ridges around a minutia are, 1 to 100, and how much they bend.
KUInt8 KFMinutiaQuality(const KFWorkImage& coherence, const KFMinutia& m, KInt32 radius);
KUInt8 KFMinutiaCurvature(const KFWorkImage& orientation, const KFMinutia& m, KInt32 radius);

// Fills the sub-record's minutiae and the ridge counts to their neighbours, and gives the skeleton that they
// were found on.
KResult KFExtractSubRecordMinutiae(const KFWorkImage& binary, const KFMinutiaSources& sources,
                                   const KFSkeletonRules& rules, KFSkeleton& skeleton,
                                   HKFSubRecord hSubRecord);
