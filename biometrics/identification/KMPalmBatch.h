// The palms of a probe against those of a gallery that are prepared already.

#pragma once

#include "biometrics/fingers/identification/KfmPalmMatching.h"
#include "biometrics/identification/KMProbe.h"

struct KMScoreHistogram {
  KInt64 counts[256] = {};  // by score; the last one is of all higher ones, too

  void Add(KInt32 score) { counts[std::clamp(score, 0, 255)]++; }
};

struct KMPalmBatch {
  std::span<const KfmPalmData> probes;
  std::span<const KfmPalmRecord> gallery;
  const KInt32* arScores = nullptr;  // a row for each probe, when the palms have been compared before
  KMScoreHistogram* pHistogram = nullptr;
  const KListOf<KRef<KFMatchingDetails>>* pDetails = nullptr;  // for each probe
};

// Gives the best palm of the gallery for each probe.
KResult KMMatchPalmBatch(const KFPalmMatchingParams& params, const KMPalmBatch& batch,
                         KListOf<KMBestMatch>* pMatches);
