#include "biometrics/fingers/enrolment/KFSubRecordScores.h"

#include <cmath>

#include "biometrics/fingers/identification/KfmMinutiaeMatching.h"

KResult KFCompareSubRecords(HKFRecord hRecord, HKFRecord hOtherRecord, KFSubRecordScores* pScores) {
  K_NOT_NULL(hRecord);
  K_NOT_NULL(hOtherRecord);
  K_NOT_NULL(pScores);
  // Both were made of one image: their minutiae lie close together.
  constexpr KUInt8 tolerance = 8;
  const KFMatchingParams params{.maximalNeighborDistDiff = tolerance,
                                .maximalDistDiff = tolerance,
                                .maximalNeighborAngleDiff = tolerance,
                                .maximalAngleDiff = tolerance,
                                .qualityEnhancementFactor = 1000,
                                .useRegistrationByAngle = false,
                                .useAdaptiveThresholds = false};
  std::unique_ptr<KfmTurboData> probe;
  KfmTurboRecord other;
  K_TRY(KfmTurboDataPrepare(params, hRecord, {}, &probe));
  K_TRY(KfmTurboRecordFromRecord(params, hOtherRecord, {}, &other));
  const auto data = std::make_unique<KfmMatchingData>();
  for (KInt32 k = 0; k < KFRecord::subRecordCount; k++) {
    data->gallery.Load(other.Minutiae(k), other.subRecords[k].quality);
    for (KInt32 i = 0; i < KFRecord::subRecordCount; i++) {
      KfmComparison comparison{.probe = probe->subRecords[i], .gallery = data->gallery, .subRecordIndex = i};
      K_TRY(KfmMatchMinutiae(*data, params, &comparison));
      pScores->of[i][k] = std::sqrt(comparison.score);
    }
  }
  return 0;
}
