// Scores tell how unlikely a false match is: -10 log10 of its probability. These functions keep that meaning
// when several comparisons make one score.

#pragma once

#include "core/base/KResult.h"

struct KMScoreCurve {  // from raw scores to those of the scale: a line, an arc, and lines again
  double knots[4], values[4];
  double bend;

  double Map(double value) const;
};

KInt32 KMRoundScore(double value);                            // below 0.5: 0
double KMNormalizeCountScoreExact(KInt32 count, double sum);  // not rounded
KInt32 KMNormalizeCountScore(KInt32 count, KInt32 sum);       // of the sum of so many scores
KInt32 KMBestOfScore(KInt32 count, KInt32 score);             // of the best of so many
KInt32 KMNormalizeBestOfScore(KInt32 count, KInt32 score);    // the same, also where scores are small
KInt32 KMCombineScores(KInt32 count, KInt32 best, KInt32 sum);

// Of all scores between several records of one person and several of another, a row for each probe record;
// negative ones were not compared.
KResult KMNormalizeScoreMatrix(KInt32 probeCount, KInt32 galleryCount, const KInt32* arScores,
                               KInt32* pNormalizedScore);
