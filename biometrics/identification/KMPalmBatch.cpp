#include "biometrics/identification/KMPalmBatch.h"

KResult KMMatchPalmBatch(const KFPalmMatchingParams& params, const KMPalmBatch& batch,
                         KListOf<KMBestMatch>* pMatches) {
  K_NOT_NULL(pMatches);
  const auto data = std::make_unique<KfmMatchingData>();
  const KInt32 probeCount = KInt32(batch.probes.size()), galleryCount = KInt32(batch.gallery.size());
  const auto findTrait = [&](KInt32 p, KInt32 g) -> KInt32 {
    const KFPosition probe = batch.probes[KSizeType(p)].position,
                     gallery = batch.gallery[KSizeType(g)].position;
    if (!KfmArePalmsCompatible(probe, gallery)) return kmNoTrait;
    const KFPosition known = gallery != KFPosition::UnknownPalm ? gallery : probe;
    return known != KFPosition::UnknownPalm ? KInt32(known) : kmUnknownTrait;
  };
  const auto compare = [&](KInt32 p, KInt32 g, HKFMatchingDetails hDetails, KInt32* pScore) -> KResult {
    if (batch.arScores)
      *pScore = batch.arScores[KSSizeType(p) * galleryCount + g];
    else
      K_TRY(KfmMatchPalm(*data, params, batch.probes[KSizeType(p)], batch.gallery[KSizeType(g)], hDetails,
                         pScore));
    if (params.useFinalScoreNormalization) *pScore = KMRoundScore(*pScore * params.fsnA + params.fsnB);
    if (batch.pHistogram) batch.pHistogram->Add(*pScore);
    return 0;
  };
  return KMMatchRecords(probeCount, galleryCount, findTrait, compare, batch.pDetails, pMatches);
}
