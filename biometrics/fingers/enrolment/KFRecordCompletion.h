// What an extracted record gets beside the minutiae that a network found.

#pragma once

#include "biometrics/fingers/enrolment/KFScaleSelection.h"
#include "biometrics/model/KFRecord.h"

// The minutiae that the ridges and the valleys of one scale show, in the first two sub-records.
KResult KFExtractScaleRecord(const KFScale& scale, HKFRecord hRecord);

// Takes what such records have, of all scales, into the last sub-records, as far as it matches the others
// best. They are used up.
KResult KFMergeHybridRecords(HKFRecord hRecord, const KRef<KFRecord> (&hybridRecords)[kfScaleCount]);

// Its quality, its size and the ridge counts, which the scale at 500 pixels per inch shows.
KResult KFCompleteRecord(HKFRecord hRecord, const KFExtractionParams& params, KUInt8 qualityEstimate,
                         const KFScale& scale);
