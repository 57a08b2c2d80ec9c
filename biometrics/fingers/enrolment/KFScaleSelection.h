// Looks at a finger at three resolutions, to choose the one at which its minutiae are found best.

#pragma once

#include "biometrics/fingers/enrolment/KFExtractionParams.h"
#include "biometrics/fingers/enrolment/KFScale.h"
#include "media/image/KImage.h"

inline constexpr KInt32 kfScaleCount = 3;  // from the coarsest to the finest; the middle one is the usual one

struct KFScaleResolution {
  KInt32 horz, vert;
};
KFScaleResolution KFScaleResolutionOf(const KFExtractionParams& params, KInt32 index);

// Both are 8-bit grey images of the same finger; the source has the contrast that the scanner gave it.
KResult KFPrepareScale(HKImage hImage, HKImage hSourceImage, KFScaleResolution resolution,
                       const KFExtractionParams& params, KFScale* pScale);

struct KFScaleChoice {
  KUInt8 qualityEstimate = 0;  // of the record
  KInt32 processingResolution = 550;
};
KFScaleChoice KFSelectScale(const KFScale (&scales)[kfScaleCount], const KFExtractionParams& params);
