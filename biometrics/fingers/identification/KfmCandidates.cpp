#include "biometrics/fingers/identification/KfmCandidates.h"

#include <algorithm>

#include "biometrics/model/KFVector.h"

KfmAngleWindow::KfmAngleWindow(const KfmTurboSubRecord& probe, KUInt8 angle, const KfmSearchRules& rules) {
  constexpr KInt32 knownRotationWindow = 36;
  const bool isKnown = rules.rotation != kfmUnknownRotation;
  const KInt32 width = isKnown ? knownRotationWindow : rules.maximalRotation;
  if (width < 1 || width > 127) {
    ranges[0] = {0, probe.count};
    ranges[1] = {0, 0};
    return;
  }
  const KUInt8 center = isKnown ? KUInt8(angle + rules.rotation) : angle;
  const KUInt8 first = KUInt8(center - width), end = KUInt8(center + width + 1);
  const bool wraps = first > end;
  ranges[0] = {probe.firstOfAngle[first], wraps ? probe.count : probe.firstOfAngle[end]};
  ranges[1] = {0, wraps ? probe.firstOfAngle[end] : 0};
}

KfmSurroundings KfmCompareSurroundings(const KfmTurboSubRecord& probe, KInt32 p,
                                       const KfmGallerySubRecord& gallery, KInt32 g,
                                       const KfmSearchRules& rules) {
  const KfmNeighbor* neighbors = gallery.neighbors[g];
  const KInt32 full = rules.distanceTolerance + rules.angleTolerance + 2;
  const KInt32 ridgeTolerance = probe.types[p] != gallery.points[g].type;
  KfmSurroundings s;
  for (KInt32 k = 0; k < kfmNeighborCount; k++) {
    if (neighbors[k].distance == 0 || probe.distances[k][p] == 0) continue;
    s.presentCount++;
    KInt32 distanceGap = KFCircularDistance(neighbors[k].distance, probe.distances[k][p]);
    if (rules.predictsScale) distanceGap = std::min(distanceGap, 15);
    const KInt32 gap1 = KFCircularDistance(neighbors[k].opposite, probe.opposites[k][p]),
                 gap2 = KFCircularDistance(neighbors[k].direction, probe.directions[k][p]);
    if (distanceGap > rules.distanceTolerance || std::max(gap1, gap2) > rules.angleTolerance) continue;
    const KInt32 likeness = full - (gap1 + gap2 + 1) / 2 - distanceGap;
    s.likeness += likeness;
    s.agreeingCount++;
    s.agreeing |= 1u << k;
    if (k >= kfmSectorCount) continue;
    const KInt32 ridges1 = neighbors[k].ridgeCount, ridges2 = probe.ridgeCounts[k][p];
    if (!ridges1 || !ridges2 || std::abs(ridges1 - ridges2) <= ridgeTolerance)
      s.likenessWithRidges += likeness;
  }
  return s;
}

static KInt32 Compare(const KfmTurboSubRecord& probe, KInt32 p, const KfmGallerySubRecord& gallery, KInt32 g,
                      const KfmSearchRules& rules) {
  if (rules.predictsScale && probe.types[p] != gallery.points[g].type) return 0;
  const KfmSurroundings s = KfmCompareSurroundings(probe, p, gallery, g, rules);
  if (s.likeness <= rules.minimum) return 0;
  KInt32 likeness = s.agreeingCount * s.likeness / s.presentCount + s.likeness / 2;
  if (!rules.usesCurvatures) return likeness;
  const KInt32 scaledG = std::min(254, gallery.gs[g] * rules.gScale / 100);
  const auto closeness = [](KInt32 tolerance, KInt32 a, KInt32 b, bool isKnown) {
    return isKnown ? tolerance - std::abs(a - b) : tolerance;
  };
  const KInt32 curvature = closeness(rules.curvatureTolerance, gallery.curvatures[g], probe.curvatures[p],
                                     gallery.curvatures[g] != 255 && probe.curvatures[p] != 255),
               density = closeness(rules.gTolerance, scaledG, probe.gs[p],
                                   gallery.gs[g] != 255 && probe.gs[p] != 255);
  if (curvature <= 0 || density <= 0) return 0;
  const KInt32 weight = curvature * density, fullWeight = rules.curvatureTolerance * rules.gTolerance;
  if (2 * likeness * weight <= rules.minimum * fullWeight) return 0;
  if (rules.usesRidgeCounts) likeness = (likeness + 2 * s.likenessWithRidges) / 2;
  return likeness * weight / fullWeight;
}

void KfmFindCandidates(const KfmTurboSubRecord& probe, const KfmGallerySubRecord& gallery,
                       const KfmSearchRules& rules, KfmCandidates* arProbe, KfmCandidates* arGallery) {
  for (KInt32 g = 0; g < gallery.count; g++)
    for (const auto [begin, end] : KfmAngleWindow(probe, gallery.points[g].angle, rules).ranges)
      for (KInt32 p = begin; p < end; p++)
        if (const KInt32 likeness = Compare(probe, p, gallery, g, rules)) {
          arProbe[p].Offer(KfmCandidate(likeness, g));
          arGallery[g].Offer(KfmCandidate(likeness, p));
        }
}
