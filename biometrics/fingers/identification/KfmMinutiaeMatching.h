// How alike the minutiae of two sub-records are.
//
//   std::unique_ptr<KfmTurboData> probe;
//   K_TRY(KfmTurboDataPrepare(params, hProbe, {}, &probe));
//   KfmMatchingData data;  // large: not on the stack
//   data.gallery.Load(other.Minutiae(0), other.subRecords[0].quality);
//   KfmComparison comparison{.probe = probe->subRecords[0], .gallery = data.gallery};
//   K_TRY(KfmMatchMinutiae(data, params, &comparison));

#pragma once

#include "biometrics/fingers/identification/KfmPairing.h"
#include "biometrics/fingers/matching/KFMatchingDetails.h"

struct KfmMatchingData {  // the tables of a comparison, used again for the next; each thread has its own
  KfmGallerySubRecord gallery;
  KfmPairing pairing;
};

struct KfmComparison {
  const KfmTurboSubRecord& probe;
  const KfmGallerySubRecord& gallery;
  KInt32 subRecordIndex = 0;
  KUInt8 probeQuality = 100, galleryQuality = 100;  // of the records
  KInt32 maximalRotation = 128;
  bool isIso = false;  // without curvatures, G and ridge counts, and with a formula of its own
  bool usesRidgeCounts = true;
  bool usesRecordQualities = false;  // instead of those of the sub-records
  bool areSynthetic = false;         // both
  bool reportsRotation = false;
  bool takesNoShortCuts = false;
  KInt32 fingerCount = 1;  // that are compared in all
  KFMatchingDetails::Part* pDetails = nullptr;

  KInt32 rotation = kfmUnknownRotation;  // of the gallery side onto the probe side: given, or reported
  KInt32 coupleCount = 0;                // pairs that bear each other out
  double score = 0;                      // 0 to 20000
};

KResult KfmMatchMinutiae(KfmMatchingData& data, const KFMatchingParams& params, KfmComparison* pComparison);

// What a record's quality, in percent, says of a print with so many minutiae.
double KfmQualityForCount(double quality, KInt32 minutiaCount);

// The score of two records as it is told: 0 to 20000. Details, unless NULL, get it in both precisions.
KInt32 KfmRoundScore(double score, KFMatchingDetails* pDetails);
