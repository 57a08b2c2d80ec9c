// Second looks at matched pairs, for those who ask for them.

#pragma once

#include "biometrics/fingers/identification/KfmPairing.h"

// Scores what is left at tighter and tighter tolerances, and gives the best of it and the score so far.
KResult KfmScoreTighter(KfmPairing& pairing, const KfmGeometryRules& rules, bool isIso, double* pScore);

// Lowers a score when the lines through the strongest pairs don't cross alike on both sides.
double KfmValidateMatchingTree(const KfmPairing& pairing, double score);

struct KfmScales {                        // in percent
  KInt32 toGallery = 100, toProbe = 100;  // of distances
  KInt32 gToProbe = 100;
};
KResult KfmPredictScales(const KfmTurboSubRecord& probe, const KfmGallerySubRecord& gallery,
                         KfmSearchRules rules, KfmPairing& pairing, KfmScales* pScales);
