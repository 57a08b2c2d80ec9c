// Mends what noise and binarisation did to the ridges: gaps, loops, and bridges between ridges that only
// touch.

#pragma once

#include "biometrics/fingers/KFSkeleton.h"
#include "biometrics/fingers/KFSkeletonRules.h"

// The direction in which a ridge goes on from its end; -1 when it is too short to tell.
KInt32 KFEndingDirection(KFWorkImage& skeleton, KFPixel end, KInt32 trace, KInt32 minTrace);

void KFBridgeRidgeGaps(KFWorkImage& skeleton, const KFWorkImage& orientation, const KFSkeletonRules& rules);
void KFCleanSkeleton(KFWorkImage& skeleton, const KFWorkImage& orientation, const KFSkeletonRules& rules);

// Calls visit(pixel) for ridge pixels in the foreground, at least `margin` from each border, row by row.
template <class Visit>
void KFForEachRidgePixel(const KFWorkImage& skeleton, const KFWorkImage& orientation, KInt32 margin,
                         Visit visit) {
  for (KInt32 y = margin; y < skeleton.Height() - margin; y++)
    for (KInt32 x = margin; x < skeleton.Width() - margin; x++)
      if (skeleton[y][x] == kfRidge && !(orientation[y][x] & kfBackground)) visit(KFPixel{x, y});
}
