#include "biometrics/fingers/identification/KfmPairChecks.h"

#include <algorithm>
#include <cmath>
#include <vector>

namespace {

constexpr KInt32 maxLevelCount = 8;

double ShrinkFactor(KInt32 level, const KfmGeometryRules& rules, bool isIso) {
  const double a = rules.angleTolerance, d = rules.distanceTolerance, k = level;
  const double both = std::max(8.0, a + d - (isIso ? 2 : 1.5) * k) / (a + d);
  const double single = isIso ? k - 1 : 0.75 * k;
  return both * std::max(4.0, d - single) / d * std::max(4.0, a - single) / a;
}

struct Point {
  KInt64 x, y;
};

KInt64 SquaredDistance(Point a, Point b) { return (a.x - b.x) * (a.x - b.x) + (a.y - b.y) * (a.y - b.y); }

using CrossLengths = std::array<KInt64, 6>;

// How the lines through the first two and the last two points cross; all zero for parallel ones.
CrossLengths Cross(const std::array<Point, 4>& p) {
  const Point s{p[0].x - p[1].x, p[0].y - p[1].y}, t{p[2].x - p[3].x, p[2].y - p[3].y};
  const KInt64 divisor = s.x * t.y - s.y * t.x;
  if (divisor == 0) return {};
  const KInt64 first = p[0].x * p[1].y - p[0].y * p[1].x, second = p[2].x * p[3].y - p[2].y * p[3].x;
  const Point crossing{(first * t.x - s.x * second) / divisor, (first * t.y - s.y * second) / divisor};
  return {SquaredDistance(crossing, p[0]), SquaredDistance(crossing, p[2]), SquaredDistance(p[0], p[2]),
          SquaredDistance(p[0], p[3]),     SquaredDistance(p[1], p[3]),     SquaredDistance(p[1], p[2])};
}

double CompareCrossings(const KfmPairing& pairing, std::span<const KfmMatchedPair> pairs) {  // 0 to 1
  constexpr KInt64 full = 16384;
  KInt64 sum = 0, count = 0;
  const auto compare = [&](const std::array<KSizeType, 4>& indexes) {
    std::array<Point, 4> p, g;
    for (KSizeType i = 0; i < 4; i++) {
      const KfmPoint &probe = pairing.probe[KSizeType(pairs[indexes[i]].probe)],
                     &gallery = pairing.gallery[KSizeType(pairs[indexes[i]].gallery)];
      p[i] = {probe.x, probe.y};
      g[i] = {gallery.x, gallery.y};
    }
    const CrossLengths ofProbe = Cross(p), ofGallery = Cross(g);
    for (KSizeType i = 0; i < ofProbe.size(); i++)
      sum += std::max<KInt64>(0, full - std::abs(ofGallery[i] - ofProbe[i]));
    count += KInt64(ofProbe.size());
  };
  const KSizeType n = pairs.size();
  for (KSizeType a = 0; a < n; a++)
    for (KSizeType b = a + 1; b < n; b++)
      for (KSizeType c = a + 1; c < n; c++)
        for (KSizeType d = c + 1; d < n; d++)
          if (c != b && d != b) compare({a, b, c, d});
  return count == 0 ? 0 : double(sum) / double(count) / double(full);
}

KInt32 FindScale(std::span<const KInt64> bins) {  // in percent, of bins for tenths; the first is for none
  KInt64 most = 0;
  KSizeType best = 0;
  for (KSizeType i = 1; i + 2 < bins.size(); i++) {
    const KInt64 sum = bins[i] + bins[i + 1] + bins[i + 2];
    if (sum <= most) continue;
    most = sum;
    best = i;
  }
  if (most == 0) return 100;
  const KInt64 weighted = bins[best + 1] + 2 * bins[best + 2];
  return KInt32(10 * (KInt64(best) * most + weighted) / most);
}

KSizeType Tenths(KInt32 a, KInt32 b, KInt32 limit) {  // a / b
  return KSizeType(std::clamp((20 * a + b) / (2 * b), 1, limit));
}

}  // namespace

KResult KfmScoreTighter(KfmPairing& pairing, const KfmGeometryRules& rules, bool isIso, double* pScore) {
  const KInt32 smaller = std::min(rules.distanceTolerance, rules.angleTolerance);
  const KInt32 levelCount = smaller >= 16 ? maxLevelCount : smaller / 2;
  KInt64 totals[maxLevelCount + 1] = {};
  const KListOf<KfmMatchedPair>& pairs = pairing.output;
  KfmCouples& couples = pairing.couples;
  K_TRY(couples.Load(pairs.Span(), pairing.probe, pairing.gallery));
  const KfmGeometryRules tighter{rules.distanceTolerance - 1, rules.angleTolerance - 1, rules.scale};
  for (KInt32 i = 0; i < pairs.count; i++) {
    for (const KfmCouple& couple : couples.Find(pairs[i], i + 1, tighter)) {
      const KfmMatchedPair& other = pairs[couple.other];
      const KfmPoint &p1 = pairing.probe[KSizeType(pairs[i].probe)],
                     &p2 = pairing.probe[KSizeType(other.probe)],
                     &g1 = pairing.gallery[KSizeType(pairs[i].gallery)],
                     &g2 = pairing.gallery[KSizeType(other.gallery)];
      const bool areTypesKnown = !pairing.hasUnknownTypes || (p1.type && p2.type && g1.type && g2.type);
      const KInt32 types = areTypesKnown ? KfmCompareTypes(p1, p2, g1, g2) : 0;
      const KInt32 closeness = rules.angleTolerance + 1 + rules.distanceTolerance + 1 - couple.distance -
                               (couple.direction + couple.opposite) / 2;
      for (KInt32 k = 1; k <= levelCount; k++) {
        if (!couple.IsWithin(rules.distanceTolerance - k, rules.angleTolerance - k)) break;
        totals[k] += KfmWeighTypes((closeness - 2 * k) * (pairs[i].likeness + other.likeness), types);
      }
    }
  }
  const double tolerances =
      std::max(4, rules.angleTolerance) / 16.0 * (std::max(4, rules.distanceTolerance) / 16.0);
  for (KInt32 k = 1; k <= levelCount; k++)
    *pScore = std::max(*pScore, 4 * double(totals[k]) / tolerances / ShrinkFactor(k, rules, isIso));
  return 0;
}

double KfmValidateMatchingTree(const KfmPairing& pairing, double score) {
  constexpr KSizeType setSize = 5;
  std::vector<KfmMatchedPair> pairs(pairing.output.begin(), pairing.output.end());
  std::ranges::stable_sort(pairs, std::greater(), &KfmMatchedPair::score);
  const KSizeType n = std::min(setSize, pairs.size()), next = std::min(n, pairs.size() - n);
  const std::span<const KfmMatchedPair> all(pairs);
  const double strongest = CompareCrossings(pairing, all.first(n)),
               others = CompareCrossings(pairing, all.subspan(next, std::min(2 * n, all.size()) - next));
  return std::max(1.0, (strongest + others) * score / 2);
}

KResult KfmPredictScales(const KfmTurboSubRecord& probe, const KfmGallerySubRecord& gallery,
                         KfmSearchRules rules, KfmPairing& pairing, KfmScales* pScales) {
  constexpr KInt32 leastDistance = 10, maxTenths = 30, maxGTenths = 20;
  rules.predictsScale = true;
  KfmFindCandidates(probe, gallery, rules, pairing.ProbeCandidates(), pairing.GalleryCandidates());
  KInt32 rotation = kfmUnknownRotation;
  K_TRY(pairing.Select(false, &rotation));
  KInt64 toGallery[maxTenths + 1] = {}, toProbe[maxTenths + 1] = {}, gToProbe[maxGTenths + 1] = {};
  for (const KfmMatchedPair& pair : pairing.mutual) {
    const KInt32 p = pair.probe, g = pair.gallery;
    const KUInt32 agreeing = KfmCompareSurroundings(probe, p, gallery, g, rules).agreeing;
    for (KInt32 k = 0; k < kfmNeighborCount; k++) {
      const KInt32 ofProbe = probe.distances[k][p], ofGallery = gallery.neighbors[g][k].distance;
      if (!(agreeing >> k & 1) || std::min(ofProbe, ofGallery) < leastDistance) continue;
      toGallery[Tenths(ofGallery, ofProbe, maxTenths)] += pair.likeness;
      toProbe[Tenths(ofProbe, ofGallery, maxTenths)] += pair.likeness;
    }
    if (probe.gs[p] != 255 && gallery.gs[g] != 255 && gallery.gs[g] != 0)
      gToProbe[Tenths(probe.gs[p], gallery.gs[g], maxGTenths)] += pair.likeness;
  }
  const KInt32 a = FindScale(toGallery), b = FindScale(toProbe);
  *pScales =
      a >= b ? KfmScales{a, 10000 / a, FindScale(gToProbe)} : KfmScales{10000 / b, b, FindScale(gToProbe)};
  return 0;
}
