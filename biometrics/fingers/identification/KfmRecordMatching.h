// One prepared probe against one record of a gallery.
//
// What a score of 48 means, as measured with 320 real prints: of 49,920 pairs of strangers none reached it,
// and the highest scored 33 with records of KFExtractor, 44 with the engine's (KFExtractionTask). Of the
// pairs of one finger, 9.0 and 5.5 % stay below. Where a gallery is small, a lower threshold finds more.

#pragma once

#include "biometrics/fingers/identification/KfmGalleryRecord.h"
#include "biometrics/fingers/identification/KfmMinutiaeMatching.h"

// The score is 0 to 20000. Details, unless NULL, are of the main sub-records, or of all with
// `fillFullMatchingDetails`. Neighbours that came with the records (KfmConversion::keepsNeighbors) can be
// found again first, which takes long.
KResult KfmMatchTurboRecord(KfmMatchingData& data, const KFMatchingParams& params, const KfmTurboData& probe,
                            const KfmGalleryRecord& gallery, KInt32 totalFingersMatchCount,
                            KFMatchingDetails* pDetails, KInt32* pScore, bool rebuildsNeighbors = false);
