#include "biometrics/fingers/identification/KfmPairing.h"

#include <algorithm>
#include <cmath>

#include "biometrics/fingers/matching/KfmAlignment.h"
#include "biometrics/model/KFVector.h"
#include "core/base/KVectorised.h"

namespace {

constexpr KInt32 rotationTolerance = 36;  // of a pair, to what most have

template <class T>
KResult Clear(KListOf<T>& list, KSizeType count) {  // to so many new elements
  K_TRY(list.SetCount(KInt32(count)));
  std::ranges::fill(list, T());
  return 0;
}

}  // namespace

void KfmRotations::Add(KUInt8 rotation, KInt64 value) {
  for (KInt32 offset = -4; offset <= 4; offset++)
    bins[KUInt8(rotation + offset)] += KUInt32(value * (5 - std::abs(offset)));
}

void KfmRotations::HalveUpsideDown() {
  for (KInt32 i = 65; i <= 191; i++) bins[i] /= 2;
}

K_VECTORISED static KUInt32 Largest(const KUInt32 (&values)[256]) {
  KUInt32 largest = 0;
  for (const KUInt32 value : values) largest = value > largest ? value : largest;
  return largest;
}

KInt32 KfmRotations::First() const {
  const KUInt32 largest = Largest(bins);
  return largest == 0 ? -1 : KInt32(std::ranges::find(bins, largest) - bins);
}

KInt32 KfmRotations::Last() const {
  const KUInt32 largest = Largest(bins);
  KInt32 i = 255;
  while (i >= 0 && bins[i] != largest) i--;
  return largest == 0 ? -1 : i;
}

KResult KfmPairing::Start(std::span<const KfmPoint> p, std::span<const KfmPoint> g) {
  probe = p;
  gallery = g;
  K_TRY(Clear(probeCandidates, p.size()));
  K_TRY(Clear(galleryCandidates, g.size()));
  K_TRY(Clear(probeSupports, p.size()));
  K_TRY(Clear(gallerySupports, g.size()));
  K_TRY(oneSided.SetCount(0));
  K_TRY(mutual.SetCount(0));
  return output.SetCount(0);
}

// Of the pairs of which each minutia is the other's best. Upside down is less likely.
KInt32 KfmPairing::FindRotation() const {
  KfmRotations found;
  for (KInt32 g = 0; g < galleryCandidates.count; g++) {
    const KInt32 candidate = galleryCandidates[g].first, p = KfmIndexOf(candidate);
    if (candidate == 0 || probeCandidates[p].first != KfmCandidate(KfmLikenessOf(candidate), g)) continue;
    found.Add(KUInt8(probe[KSizeType(p)].angle - gallery[KSizeType(g)].angle), KfmLikenessOf(candidate));
  }
  found.HalveUpsideDown();
  const KInt32 rotation = found.First();
  return rotation < 0 ? kfmUnknownRotation : rotation;
}

// The better candidate that is turned as it should. Nobody can foresee which: no branches.
KInt32 KfmPairing::Choose(const KfmCandidates& candidates, KUInt8 angle, const KfmPoint* others) {
  const auto keep = [=](KInt32 candidate) {
    return candidate &
           -KInt32(KFCircularDistance(angle, others[KfmIndexOf(candidate)].angle) <= rotationTolerance);
  };
  return std::max(keep(candidates.first), keep(candidates.second));
}

KResult KfmPairing::Select(bool takesOneSided, KInt32* pRotation) {
  if (*pRotation == kfmUnknownRotation) *pRotation = FindRotation();
  const KUInt8 rotation = KUInt8(*pRotation);
  K_TRY(probeChoices.SetCount(probeCandidates.count));
  K_TRY(galleryChoices.SetCount(galleryCandidates.count));
  hasUnknownTypes = false;
  for (KInt32 p = 0; p < probeChoices.count; p++) {
    const KfmPoint& point = probe[KSizeType(p)];
    probeChoices[p] = Choose(probeCandidates[p], KUInt8(point.angle - rotation), gallery.data());
    hasUnknownTypes |= point.type == 0;
  }
  for (KInt32 g = 0; g < galleryChoices.count; g++) {
    const KfmPoint& point = gallery[KSizeType(g)];
    galleryChoices[g] = Choose(galleryCandidates[g], KUInt8(point.angle + rotation), probe.data());
    hasUnknownTypes |= point.type == 0;
  }
  mutualLikeness = 0;
  KInt32 mutualCount = 0;
  K_TRY(mutual.SetCount(probeChoices.count));
  for (KInt32 p = probeChoices.count - 1; p >= 0; p--) {  // without branches, too
    const KInt32 choice = probeChoices[p], g = KfmIndexOf(choice), likeness = KfmLikenessOf(choice);
    const KInt32 isMutual = (choice != 0) & (galleryChoices[g] == KfmCandidate(likeness, p));
    mutual[mutualCount] = {p, g, likeness, 0};
    mutualCount += isMutual;
    mutualLikeness += likeness * isMutual;
  }
  K_TRY(mutual.SetCount(mutualCount));
  return takesOneSided ? AddOneSided() : KResult(0);
}

// A pair that only one side wants is taken when nothing much better speaks against it.
KResult KfmPairing::AddOneSided() {
  const auto add = [this](const KListOf<KInt32>& own, const KListOf<KInt32>& others,
                          bool isProbe) -> KResult {
    for (KInt32 i = own.count - 1; i >= 0; i--) {
      if (!own[i]) continue;
      const KInt32 partner = KfmIndexOf(own[i]), likeness = KfmLikenessOf(own[i]), back = others[partner];
      if (back && KfmIndexOf(back) == i) continue;  // mutual
      if (back && KfmLikenessOf(own[KfmIndexOf(back)]) >= 2 * likeness) continue;
      K_TRY(oneSided.Add({isProbe ? i : partner, isProbe ? partner : i, likeness, 0}));
    }
    return 0;
  };
  K_TRY(add(probeChoices, galleryChoices, true));
  return add(galleryChoices, probeChoices, false);
}

KInt32 KfmPairing::Weigh(const KfmMatchedPair& pair, const KfmCouple& couple,
                         const KfmGeometryRules& rules) const {
  const KfmMatchedPair& other = mutual[couple.other];
  const KInt32 closeness = rules.distanceTolerance + 1 - couple.distance + rules.angleTolerance + 1 -
                           (couple.direction + couple.opposite) / 2;
  const KInt32 types = KfmCompareTypes(probe[KSizeType(pair.probe)], probe[KSizeType(other.probe)],
                                       gallery[KSizeType(pair.gallery)], gallery[KSizeType(other.gallery)]);
  return KfmWeighTypes(closeness * (pair.likeness + other.likeness), types);
}

void KfmPairing::Record(const KfmMatchedPair& pair) {
  if (pair.score == 0) return;
  const Support support{pair.score, pair.gallery, pair.probe, pair.likeness};
  rotations.Add(KUInt8(probe[KSizeType(pair.probe)].angle - gallery[KSizeType(pair.gallery)].angle),
                pair.score / 16);
  if (support > gallerySupports[pair.gallery]) {
    gallerySupports[pair.gallery] = support;
    best = std::max(best, support);
  }
  probeSupports[pair.probe] = std::max(probeSupports[pair.probe], support);
}

KResult KfmPairing::CompareGeometry(const KfmGeometryRules& rules, KInt32* pCoupleCount) {
  const bool isWhole = oneSided.count == 0;  // each couple counts for both of its pairs
  *pCoupleCount = 0;
  rotations.Clear();
  best = {};
  K_TRY(couples.Load(mutual.Span(), probe, gallery));
  for (KListOf<KfmMatchedPair>* pPairs : {&mutual, &oneSided})
    for (KInt32 i = 0; i < pPairs->count; i++) {
      KfmMatchedPair& pair = (*pPairs)[i];
      for (const KfmCouple& couple : couples.Find(pair, isWhole ? i + 1 : 0, rules))
        if (const KInt32 weight = Weigh(pair, couple, rules)) {
          pair.score += weight;
          if (isWhole) mutual[couple.other].score += weight;
          ++*pCoupleCount;
        }
    }
  for (const KListOf<KfmMatchedPair>* pPairs : {&mutual, &oneSided})
    for (const KfmMatchedPair& pair : *pPairs) Record(pair);
  return 0;
}

// Whether a pair lies to the best one alike on both sides.
bool KfmPairing::AreTogether(const KfmMatchedPair& pair, const KfmRegistrationRules& rules,
                             KUInt8 rotation) const {
  const auto isBetween = [](KUInt8 value, KInt32 low, KInt32 high) { return value >= low && value <= high; };
  if (pair.gallery == best.gallery) return !isBetween(rotation, 62, 108) && !isBetween(rotation, 147, 193);
  struct Vector {
    KInt32 x, y;

    Vector(const KfmPoint& from, const KfmPoint& to) : x(to.x - from.x), y(to.y - from.y) {}
    float Length() const { return std::sqrt(float(x) * float(x) + float(y) * float(y)); }
    KUInt8 Direction() const { return KFDirectionOfLong(x, y); }
  };
  const Vector p(probe[KSizeType(best.probe)], probe[KSizeType(pair.probe)]),
      g(gallery[KSizeType(best.gallery)], gallery[KSizeType(pair.gallery)]);
  float probeLength = p.Length() * float(rules.scale) / 100, galleryLength = g.Length();
  if (rules.roundsDistances) {
    probeLength = std::floor(probeLength + 0.5f);
    galleryLength = std::floor(galleryLength + 0.5f);
  }
  const float gap = std::abs(probeLength - galleryLength), sum = probeLength + galleryLength;
  if (gap > 16 && float(rules.leastRatio) * gap > sum) return false;
  if (!rules.usesDirections) return true;
  return KFCircularDistance(KUInt8(p.Direction() - g.Direction()), rotation) <= (sum > 48 ? 24 : 32);
}

KResult KfmPairing::Register(const KfmRegistrationRules& rules, KUInt8 rotation, bool putsReferenceFirst,
                             KInt64* pScore) {
  const bool hasReference = best.value > 0 && probeSupports[best.probe].gallery == best.gallery;
  *pScore = 0;
  for (KInt32 g = 0; g < gallerySupports.count; g++) {
    const Support &own = gallerySupports[g], &back = probeSupports[own.probe];
    if (own.value == 0 || back.gallery != g) continue;
    const KfmMatchedPair pair{own.probe, g, own.likeness, own.value + back.value};
    if (hasReference && rules.isUsed && !AreTogether(pair, rules, rotation)) continue;
    K_TRY(output.Add(pair));
    if (hasReference && putsReferenceFirst && g == best.gallery)
      std::rotate(output.begin(), output.end() - 1, output.end());
    *pScore += pair.score;
  }
  return 0;
}
