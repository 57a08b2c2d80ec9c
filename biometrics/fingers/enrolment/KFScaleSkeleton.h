// The ridges of an image at one of the engine's resolutions, as lines of one pixel: mended, measured, and
// counted between minutiae.

#pragma once

#include "biometrics/fingers/extraction/KFSkeleton.h"
#include "biometrics/fingers/extraction/KFSkeletonRules.h"
#include "biometrics/fingers/pixels/KRowImageArea.h"
#include "biometrics/model/KFSubRecord.h"

// What is done with a skeleton at that many pixels per inch.
KFSkeletonRules KFSkeletonRulesAt(KInt32 resolution);

// Decides whether two ridges or two valleys hang together where their corners touch in a binary image: those
// that run in the ridges' direction do. Single pixels take the colour around them.
void KFRepairJunctions(KFWorkImage& binary, const KFWorkImage& direction);

// The ridges of a binary image, or its valleys, without what lies outside the region.
KResult KFThinSkeletonInRegion(const KFWorkImage& binary, bool showsValleys, KInt32 maxIterations,
                               const KRowImageArea& region, KFSkeleton* pSkeleton);

// Takes away short side arms, loops and bridges between ridges that only touch.
void KFRepairBifurcations(KFSkeleton& skeleton, const KFWorkImage& orientation, const KFSkeletonRules& rules);

// The length of all ridges that reach the limit. Straight ones along the axes, as scanners draw them, count
// only while the others outweigh them.
KResult KFStraightSegmentMeasure(const KFWorkImage& skeletonImage, KInt32 minLength, KInt32* pResult);

// The number of ridges between each minutia and its neighbours; the update leaves known ones alone.
KResult KFSubRecordComputeRidgeCounts(KFSkeleton& skeleton, HKFSubRecord hSubRecord,
                                      const KFSkeletonRules& rules);
KResult KFSubRecordUpdateRidgeCounts(KFSkeleton& skeleton, HKFSubRecord hSubRecord,
                                     const KFSkeletonRules& rules);
