// One prepared probe against one record of a gallery.
//
// What a score of 48 means, as measured with 320 real prints: of 49,920 pairs of strangers none reached it.
// The highest scored 33 with records of KFExtractor, and 46 with the engine's (KFExtractionTask). Of the
// pairs of one finger, 9.0 and 4.6 % stay below. Where a gallery is small, a lower threshold finds more.

#pragma once

#include <functional>

#include "biometrics/fingers/identification/KfmGalleryRecord.h"
#include "biometrics/fingers/identification/KfmMinutiaeMatching.h"

struct KfmGallerySide {  // a comparison asks for the sub-records that it needs
  const KfmTurboHeader& header;
  std::function<void(KInt32 subRecord, KfmGallerySubRecord* pSubRecord)> expand;

  KfmGallerySide(const KfmGalleryRecord& record)
      : header(record.header), expand([&record](KInt32 i, KfmGallerySubRecord* p) { record.Expand(i, p); }) {}
  explicit KfmGallerySide(KfmTurboConverter& record)  // scores as if it came from a gallery
      : header(record.turbo), expand([&record](KInt32 i, KfmGallerySubRecord* p) {
          p->Load(record.Convert(i), record.turbo.subRecords[i].quality,
                  KfmKeepsRidgeCounts(record.params, record.turbo, i));
        }) {}
};

// The score is 0 to 20000. Details, unless NULL, are of the main sub-records, or of all with
// `fillFullMatchingDetails`. Neighbours that came with the records (KfmConversion::keepsNeighbors) can be
// found again first, which takes long.
KResult KfmMatchTurboRecord(KfmMatchingData& data, const KFMatchingParams& params, const KfmTurboData& probe,
                            const KfmGallerySide& gallery, KInt32 totalFingersMatchCount,
                            KFMatchingDetails* pDetails, KInt32* pScore, bool rebuildsNeighbors = false);
