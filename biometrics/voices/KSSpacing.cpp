/*
 * Picks a rival for the best spacing, from peaks among the scores or else by octave.
 */
#include "biometrics/voices/KSSpacing.h"

KInt32 KSGetSecondary(const KSingle* arScores, KInt32 low, KInt32 high, KInt32 best) {
  KInt32 secondary = 0;
  KSingle score = 0;
  for (KInt32 v = high - 1; v > low; v--) {
    const bool isFar = 2 * v <= best || v >= 2 * best;
    if (isFar && arScores[v] > score && arScores[v] >= arScores[v - 1] && arScores[v] > arScores[v + 1]) {
      secondary = v;
      score = arScores[v];
    }
  }
  if (secondary != 0) return secondary;
  // For a best of 20 between 8 and 50, the choice is 40 or 10; equal scores give 10.
  const KInt32 above = std::min(2 * best, high), below = best / 2;
  if (best < 2 * low) return above;
  return 2 * best <= high && arScores[below] < arScores[above] ? above : below;
}
