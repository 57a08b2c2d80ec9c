// Minutiae where the ridges of a skeleton end and fork, at one of the engine's resolutions.

#pragma once

#include "biometrics/fingers/extraction/KFSkeleton.h"
#include "biometrics/fingers/extraction/KFSkeletonRules.h"
#include "biometrics/fingers/pixels/KRowImageArea.h"
#include "biometrics/model/KFSubRecord.h"

// What describes the minutiae of a scale.
struct KFScaleImages {
  const KFWorkImage& orientation;  // background has none
  const KFWorkImage* coherence;    // or NULL: qualities tell only how long the ridges are
  const KFWorkImage* g = nullptr;  // or NULL: unknown
  bool findsCurvatures = true;
};

// Replaces the minutiae. The highest bit of a quality tells that the ridge could be followed a long way.
KResult KFDetectSkeletonMinutiae(KFSkeleton& skeleton, const KFScaleImages& images,
                                 const KFSkeletonRules& rules, HKFSubRecord hSubRecord);

// Takes away minutiae that point along the border beside them.
KResult KFRemoveBorderMinutiae(KInt32 width, KInt32 height, HKFSubRecord hSubRecord);

struct KFCleaning {
  KInt32 maximalCount = 255;
  bool showsValleys = false;  // their forks are where ridges end
  const KRowImageArea* region = nullptr;
};
// Takes away those that crowd together, face each other, or lie where the image shows an edge or nothing.
// The minutiae stand row by row.
KResult KFCleanMinutiae(const KFWorkImage& image, const KFWorkImage& orientation, const KFCleaning& cleaning,
                        HKFSubRecord hSubRecord);

// Gives each of two sub-records, of the ridges and of the valleys, also the ridge ends of the other one.
KResult KFExchangeMinutiae(HKFSubRecord hSubRecord, HKFSubRecord hInvertedSubRecord);

// Finds for each minutia the like one of the other sub-record that lies ahead; -1: none.
KResult KFPairMinutiae(HKFSubRecord hSubRecord, HKFSubRecord hSubRecordInverted, KListOf<KInt32>* pPartners,
                       KListOf<KInt32>* pInvertedPartners);
