// One prepared probe against one record of a gallery.

#pragma once

#include "biometrics/fingers/identification/KfmGalleryRecord.h"
#include "biometrics/fingers/identification/KfmMinutiaeMatching.h"

// The score is 0 to 20000. Details, unless NULL, are of the main sub-records, or of all with
// `fillFullMatchingDetails`. Neighbours that came with the records (KfmConversion::keepsNeighbors) can be
// found again first, which takes long.
KResult KfmMatchTurboRecord(KfmMatchingData& data, const KFMatchingParams& params, const KfmTurboData& probe,
                            const KfmGalleryRecord& gallery, KInt32 totalFingersMatchCount,
                            KFMatchingDetails* pDetails, KInt32* pScore, bool rebuildsNeighbors = false);
