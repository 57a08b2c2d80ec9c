#include <vector>

#include "biometrics/identification/KMProbe.h"
#include "biometrics/model/KLTemplate.h"

namespace {

using Stored = std::span<const KUInt8>;

struct FaceProbe final : KMProbe {
  std::vector<KLProbe> records;

  KSizeType GetSize() const override {
    KSizeType size = sizeof *this;
    for (const KLProbe& record : records) size += record.GetSize();
    return size;
  }
  KResult CreateDetails(HKMatchingDetails) const override { return 0; }
  KResult Match(const KMatchingParams& params, Stored storedTemplate, HKMatchingDetails hDetails,
                KInt32* pScore) const override;
};

// All records are of one face: the pair that is most alike tells.
KResult FaceProbe::Match(const KMatchingParams& params, Stored storedTemplate, HKMatchingDetails hDetails,
                         KInt32* pScore) const {
  KLMatchingDetails best;
  KInt32 comparedCount = 0, g = 0;
  K_TRY(KMForEachRecord(klModality, storedTemplate, [&](const void* pRecord, KSizeType size) -> KResult {
    for (KInt32 p = 0; p < KInt32(records.size()); p++) {
      KLScore score;
      K_TRY(KleMatchGalleryBuffer(records[KSizeType(p)], pRecord, size, params.faces, &score));
      if (!score.isValid) continue;
      comparedCount++;
      if (best.galleryIndex < 0 || score.rounded > best.score) best = {score.rounded, p, g};
    }
    g++;
    return 0;
  }));
  if (params.faces.normalizeScore) best.score = KMBestOfScore(comparedCount, best.score);
  if (hDetails) hDetails->faces = best;
  *pScore = best.score;
  return 0;
}

}  // namespace

KResult KMCreateFaceProbe(const KMatchingParams&, Stored storedTemplate, KMProbePtr* pProbe) {
  K_NOT_NULL(pProbe);
  const auto probe = std::make_shared<FaceProbe>();
  K_TRY(KMForEachRecord(klModality, storedTemplate, [&](const void* pRecord, KSizeType size) {
    return KleMatchContextLoadProbe(&probe->records.emplace_back(), pRecord, size);
  }));
  *pProbe = probe;
  return 0;
}
