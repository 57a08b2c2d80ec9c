#include "biometrics/identification/KMProbe.h"

#include <algorithm>
#include <functional>
#include <map>
#include <ranges>
#include <vector>

namespace {

using BestMatches = std::map<KInt32, KMBestMatch>;

// The best of those that have the same key counts for all of them.
BestMatches KeepBest(const auto& matches, KInt32 KMBestMatch::*key) {
  BestMatches bests;
  for (const KMBestMatch& match : matches) {
    if (match.comparedCount == 0) continue;
    KMBestMatch& best = bests[match.*key];
    const KInt32 comparedCount = best.comparedCount + match.comparedCount;
    if (match.score > best.score) best = match;
    best.comparedCount = comparedCount;
  }
  return bests;
}

// Records without a position may seem to show more than a person has. The best count, chosen from all.
void KeepBestTraits(std::vector<KMBestMatch>& bests, KSizeType traitLimit) {
  if (bests.size() <= traitLimit) return;
  KInt32 comparedCount = 0;
  for (const KMBestMatch& best : bests) comparedCount += best.comparedCount;
  std::ranges::sort(bests, std::greater(), &KMBestMatch::score);
  bests.resize(traitLimit);
  for (KMBestMatch& best : bests) best.comparedCount = comparedCount / KInt32(traitLimit);
}

}  // namespace

// Other impressions tell little new: whoever repeats a record often enough would be like everybody.
KInt32 KMFuseMatches(const KListOf<KMBestMatch>& matches, bool normalizesScore, KSizeType traitLimit) {
  const BestMatches traits = KeepBest(matches, &KMBestMatch::trait);
  // A stored record without a position may be alike to several traits, but is of one.
  const BestMatches records = KeepBest(std::views::values(traits), &KMBestMatch::galleryIndex);
  const auto values = std::views::values(records);
  std::vector<KMBestMatch> bests(values.begin(), values.end());
  KeepBestTraits(bests, traitLimit);
  KInt64 sum = 0;
  for (const KMBestMatch& best : bests)
    sum += normalizesScore ? KMBestOfScore(best.comparedCount, best.score) : best.score;
  const KInt32 total = KInt32(std::min<KInt64>(sum, K_INT_MAX));
  return normalizesScore ? KMNormalizeCountScore(KInt32(bests.size()), total) : total;
}
