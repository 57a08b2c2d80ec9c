// The way from a grey work image to minutiae: once at the full resolution, and for large templates once more
// at half of it, where noise is less and detail is lost.

#pragma once

#include "biometrics/fingers/extraction/KFMinutiaDetection.h"
#include "biometrics/fingers/extraction/KFSkeletonRules.h"
#include "biometrics/fingers/pixels/KFBinarization.h"
#include "biometrics/fingers/pixels/KFRowEdges.h"
#include "biometrics/fingers/pixels/KFWorkImage.h"
#include "biometrics/model/KFRecord.h"

struct KFLevelParams {
  KInt32 padsRowEdges;
  KInt32 meanRadius, contrastRadius;
  KInt32 orientationRadius, energyThreshold;
  KInt32 maskRadius, coherenceThreshold, singularPointMargin;
  KInt32 binarizationRadius1, binarizationRadius2;
  KInt32 edgeRadius, densityRadius;
  KFAdaptiveWindows windows;
  KInt32 resmoothingRadius, resmoothingPasses;
  KFSkeletonRules skeleton;
};

// What suits images of a scanner's model; 0 is the general one.
KFLevelParams KFFullLevelParams(KUInt32 mode);
KFLevelParams KFHalfLevelParams(KUInt32 mode);

// Fills the main sub-record, those that the record's types name, and the singular points. The work image
// becomes the binary one, or its skeleton. Positions are those in the work image.
KResult KFExtractFullLevel(KFWorkImage& image, bool returnsSkeleton, const KFLevelParams& params,
                           const KFFeatureLimits& limits, HKFRecord hRecord);

// Fills the main sub-record and its inverse.
KResult KFExtractHalfLevel(KFWorkImage& image, const KFLevelParams& params, const KFFeatureLimits& limits,
                           HKFRecord hRecord);
