#include <vector>

#include "biometrics/identification/KMProbe.h"
#include "biometrics/model/KSTemplate.h"
#include "biometrics/voices/KSMatching.h"

namespace {

using Stored = std::span<const KUInt8>;
using Records = std::vector<KRef<KSRecord>>;

KResult LoadRecords(Stored storedTemplate, Records* pRecords) {
  return KMForEachRecord(ksModality, storedTemplate, [&](const void* pRecord, KSizeType size) {
    return KSRecordCreateFromMemory(pRecord, size, 0, nullptr, pRecords->emplace_back().Out());
  });
}

bool TellsTheSpeaker(const KSRecord& record) {
  return std::ranges::any_of(record.embeddings, [](const KSEmbedding& e) { return e.count > 0; });
}

// One phrase can't be held against another one, but who speaks can be heard from any.
KInt32 CommonTrait(const KSRecord& probe, const KSRecord& gallery) {
  const KInt32 phrase = KMCommonTrait(probe.phraseId, gallery.phraseId);
  return phrase == kmNoTrait && TellsTheSpeaker(probe) && TellsTheSpeaker(gallery) ? kmUnknownTrait : phrase;
}

struct VoiceProbe final : KMProbe {
  Records records;

  KSizeType GetSize() const override {
    KSizeType size = sizeof *this;
    for (const KRef<KSRecord>& record : records) {
      size += sizeof *record + KSizeType(record->binary.elements.count) * sizeof(KUInt64);
      for (const KSEmbedding& e : record->embeddings) size += KSizeType(e.values.count) * sizeof(KSingle);
    }
    return size;
  }
  KResult CreateDetails(HKMatchingDetails hDetails) const override {
    return KMAddDetails(records.size(), &hDetails->voiceDetails);
  }
  KResult Match(const KMatchingParams& params, Stored storedTemplate, HKMatchingDetails hDetails,
                KInt32* pScore) const override;
};

KResult VoiceProbe::Match(const KMatchingParams&, Stored storedTemplate, HKMatchingDetails hDetails,
                          KInt32* pScore) const {
  Records gallery;
  K_TRY(LoadRecords(storedTemplate, &gallery));
  KListOf<KInt32> scratch;
  const auto findTrait = [&](KInt32 p, KInt32 g) {
    return CommonTrait(*records[KSizeType(p)], *gallery[KSizeType(g)]);
  };
  const auto compare = [&](KInt32 p, KInt32 g, HKSMatchingDetails hRecordDetails,
                           KInt32* pRecordScore) -> KResult {
    K_TRY(KSMatchRecords(gallery[KSizeType(g)], records[KSizeType(p)], &scratch, pRecordScore));
    if (hRecordDetails) hRecordDetails->score = *pRecordScore;
    return 0;
  };
  KListOf<KMBestMatch> matches;
  K_TRY(KMMatchRecords(KInt32(records.size()), KInt32(gallery.size()), findTrait, compare,
                       hDetails ? &hDetails->voiceDetails : nullptr, &matches));
  *pScore = KMFuseMatches(matches, true);
  return 0;
}

}  // namespace

KResult KMCreateVoiceProbe(const KMatchingParams&, Stored storedTemplate, KMProbePtr* pProbe) {
  K_NOT_NULL(pProbe);
  const auto probe = std::make_shared<VoiceProbe>();
  K_TRY(LoadRecords(storedTemplate, &probe->records));
  *pProbe = probe;
  return 0;
}
