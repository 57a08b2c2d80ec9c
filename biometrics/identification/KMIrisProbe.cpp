#include <vector>

#include "biometrics/identification/KMProbe.h"
#include "biometrics/irises/matching/KemMatching.h"
#include "biometrics/model/KETemplate.h"

namespace {

using Stored = std::span<const KUInt8>;

// The records hold their codes in the template.
template <class Use>
KResult LoadRecords(Stored storedTemplate, Use use) {
  return KMForEachRecord(keModality, storedTemplate, [&](const void* pRecord, KSizeType size) -> KResult {
    KRef<KERecord> record;
    K_TRY(KERecordCreateFromMemory(pRecord, size, KER_SHARES_BUFFER, nullptr, record.Out()));
    return use(record);
  });
}

struct IrisProbe final : KMProbe {
  std::vector<KemMatcherData> records;

  KSizeType GetSize() const override {
    KSizeType size = sizeof *this;
    for (const KemMatcherData& record : records)
      size += sizeof record +
              KSizeType(record.fullTurns.count + record.smallTurns.count + record.compactTurns.count);
    return size;
  }
  KResult CreateDetails(HKMatchingDetails hDetails) const override {
    return KMAddDetails(records.size(), &hDetails->irisDetails);
  }
  KResult Match(const KMatchingParams& params, Stored storedTemplate, HKMatchingDetails hDetails,
                KInt32* pScore) const override;
};

KResult IrisProbe::Match(const KMatchingParams& params, Stored storedTemplate, HKMatchingDetails hDetails,
                         KInt32* pScore) const {
  std::vector<KRef<KERecord>> gallery;
  K_TRY(LoadRecords(storedTemplate, [&](HKERecord hRecord) -> KResult {
    gallery.emplace_back(hRecord);
    return 0;
  }));
  const auto findTrait = [&](KInt32 p, KInt32 g) {
    return KMCommonTrait(KInt32(records[KSizeType(p)].position), KInt32(gallery[KSizeType(g)]->position));
  };
  const auto compare = [&](KInt32 p, KInt32 g, HKEMatchingDetails hRecordDetails,
                           KInt32* pRecordScore) -> KResult {
    KemScore score;
    K_TRY(KemMatchRecords(records[KSizeType(p)], *gallery[KSizeType(g)], params.irises, &score));
    if (hRecordDetails) hRecordDetails->score = score.final;
    *pRecordScore = score.final;
    return 0;
  };
  KListOf<KMBestMatch> matches;
  K_TRY(KMMatchRecords(KInt32(records.size()), KInt32(gallery.size()), findTrait, compare,
                       hDetails ? &hDetails->irisDetails : nullptr, &matches));
  constexpr KSizeType eyesOfAPerson = 2;
  *pScore = KMFuseMatches(matches, params.irises.normalizeScore, eyesOfAPerson);
  return 0;
}

}  // namespace

KResult KMCreateIrisProbe(const KMatchingParams& params, Stored storedTemplate, KMProbePtr* pProbe) {
  K_NOT_NULL(pProbe);
  const auto probe = std::make_shared<IrisProbe>();
  K_TRY(LoadRecords(storedTemplate, [&](HKERecord hRecord) {
    return KemPrepareProbe(&probe->records.emplace_back(), *hRecord, params.irises);
  }));
  *pProbe = probe;
  return 0;
}
