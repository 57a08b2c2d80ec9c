#include "biometrics/identification/KFPalmGeneralization.h"

#include "biometrics/model/KFRecordStorage.h"
#include "core/base/KShortage.h"
#include "core/services/streams/KObjectSaving.h"

namespace {

using SavedRecords = KListOf<KRef<KBuffer>>;

KMatchingParams MatchingParamsOf(const KFPalmExtractionParams& params) {
  return {.palms = {.maximalRotation = params.generalizationMaximalRotation,
                    .maximalNeighborDistDiff = 16,
                    .maximalNeighborAngleDiff = 16,
                    .useCurvatures = false,
                    .useGs = false,
                    .useNeighborRidgeCounts = false,
                    .matchMinutiaeWithSameTypeOnly = true,
                    .useRegistration = true}};
}

KResult MatchOthers(KMCore& core, const KMatchingParams& params, const SavedRecords& records, KInt32 probe,
                    KInt32* pSum) {
  const std::span<const KUInt8> bytes = KBufferBytes(records[probe]);
  KRef<KMatchingDetails> details;
  K_TRY(KMCoreIdentifyStart(&core, params, bytes.data(), bytes.size(), nullptr, details.Out()));
  *pSum = 0;
  for (KInt32 i = 0; i < records.count; i++) {
    if (i == probe) continue;
    const std::span<const KUInt8> other = KBufferBytes(records[i]);
    KRef<KFMatchingDetails> palm;
    KInt32 score;
    K_TRY(KMCoreIdentifyNext(&core, params, 0, other.data(), other.size(), details, &score));
    K_TRY(KMatchingDetailsGetPalmEx(details, 0, palm.Out()));
    *pSum += palm->score;
  }
  return KMCoreIdentifyEnd(&core);
}

KResult FindBase(KMCore& core, const KMatchingParams& params, const SavedRecords& records, KInt32* pBase) {
  KInt32 best = -1;
  for (KInt32 i = 0; i < records.count; i++) {
    KInt32 sum = 0;
    if (records.count > 1) K_TRY(MatchOthers(core, params, records, i, &sum));
    if (sum <= best) continue;  // the first of equals stays
    best = sum;
    *pBase = i;
  }
  return 0;
}

}  // namespace

KResult KFPalmGeneralize(KMCore* pCore, const KFPalmExtractionParams* pParams, const HKFRecord* arhRecords,
                         KInt32 recordCount, KBiometricStatus* pStatus, KInt32* pBaseTemplateIndex,
                         HKFRecord* phRecord) {
  constexpr KInt32 maxCount = 255;
  K_NOT_NULL(arhRecords);
  K_NOT_NULL(phRecord);
  K_NOT_NULL(pBaseTemplateIndex);
  K_IN_RANGE(recordCount, 1, maxCount);
  K_NOT_NULL(pStatus);
  K_NOT_NULL(pCore);
  K_NOT_NULL(pParams);
  SavedRecords saved;
  for (const HKFRecord hRecord : std::span(arhRecords, KSizeType(recordCount))) {
    if (!hRecord) return KErrorReportW(keArgumentNull, u"One of arhRecords elements is NULL", u"arhRecords");
    if (!hRecord->IsPalm())
      return KErrorReportW(keArgument,
                           u"One of elements in arhRecords is non-palm and the specified hExtractor is palm");
    KRef<KBuffer> buffer;
    K_TRY(KObjectSaveToMemoryN(hRecord, 0, buffer.Out()));
    K_TRY(saved.Add(buffer));
  }
  K_TRY(KMCoreIdentifyEnd(pCore));
  KInt32 base = 0;
  const KResult result =
      KCatchShortage([&] { return FindBase(*pCore, MatchingParamsOf(*pParams), saved, &base); });
  if (result < 0) {
    K_TRY(KMCoreIdentifyEnd(pCore));
    return result;
  }
  KRef<KFRecord> record;
  const std::span<const KUInt8> bytes = KBufferBytes(saved[base]);
  K_TRY(KFRecordCreateFromMemory(bytes.data(), bytes.size(), 0, nullptr, record.Out()));
  if (record->subRecords[0]->minutiae.count < pParams->generalizationMinimalMinutiaCount) {
    *pStatus = KBiometricStatus::TooFewFeatures;
    *pBaseTemplateIndex = -1;
    *phRecord = nullptr;
    return 0;
  }
  *pStatus = KBiometricStatus::Ok;
  *pBaseTemplateIndex = base;
  *phRecord = record.Detach();
  return 0;
}
