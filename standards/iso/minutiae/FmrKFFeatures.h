// Minutiae, cores and deltas between interchange records and those that this system extracts and matches.
// There, a turn has as many units as the standard says and goes the other way, and places count by the
// resolution, not 1/500 inch.

#pragma once

#include "biometrics/model/KFRecord.h"
#include "standards/iso/minutiae/FmrMinutiae.h"

struct FmrScale {
  KInt32 horzResolution, vertResolution;  // units of places in an inch
  KInt32 maxX, maxY;                      // what lies beyond these has no place where it goes
};

// Minutiae get the values of this system's own for which there are lists already.
KResult FmrFeaturesFromKFRecord(const KFRecord& source, const BdifEdition& edition, const FmrScale& scale,
                                bool isAngleReversedFirst, FmrFeatures* pFeatures);

struct FmrImport {
  KFMinutiaType other = KFMinutiaType::Unknown;  // what minutiae of another kind become
  bool hasQuality = true;
};
KResult FmrFeaturesToKFRecord(const FmrFeatures& source, const BdifEdition& edition, const FmrScale& scale,
                              const FmrImport& import, HKFRecord hRecord);
