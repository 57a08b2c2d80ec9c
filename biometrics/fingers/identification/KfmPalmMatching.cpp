#include "biometrics/fingers/identification/KfmPalmMatching.h"

#include <algorithm>
#include <cmath>

#include "biometrics/model/KMScores.h"
#include "core/base/KVectorised.h"

namespace {

constexpr KUInt16 palmFeatures = 256;  // the version of such a block

constexpr KMScoreCurve curve{{7, 101, 216, 245},
                             {0.0018461169674992561, 19.66347312927246, 68.09741973876953, 80.56896209716797},
                             -0.0025597894564270973};

KUInt8 AdjustQuality(KInt32 quality, KInt32 neighborCount) {
  constexpr KInt32 usualCount = 6, maxQuality = 100;
  return KUInt8(std::min(maxQuality, (quality + quality * neighborCount / usualCount) / 2));
}

KfmPalmMinutia Convert(const KFSubRecord& subRecord, KInt32 i) {
  const KFMinutia& minutia = subRecord.minutiae[i];
  const auto pointOf = [](const KFMinutia& m) { return KfmPoint{m.x, m.y, KUInt8(m.type), m.angle}; };
  KfmPalmMinutia m{};
  m.x = minutia.x;
  m.y = minutia.y;
  m.type = KUInt32(minutia.type);
  m.g = minutia.g;
  m.curvature = minutia.curvature;
  m.angle = minutia.angle;
  KInt32 neighborCount = 0;
  for (KInt32 k = 0; k < kfmSectorCount; k++) {
    const KInt32 neighbor = KFNeighborIndex(subRecord.neighbors[i].slots[k].index);
    if (neighbor < 0 || neighbor >= subRecord.minutiae.count) continue;
    const KfmRelation relation = KfmRelate(pointOf(minutia), pointOf(subRecord.minutiae[neighbor]));
    if (!relation.AreNeighbors()) continue;
    m.distances[k] = relation.distance;
    m.opposites[k] = relation.opposite;
    neighborCount++;
  }
  m.quality = AdjustQuality(minutia.quality, neighborCount);
  return m;
}

KInt32 TypeGroup(bool separatesTypes, KUInt32 type) {
  return separatesTypes && KFMinutiaType(type) == KFMinutiaType::Bifurcation;
}

// ---- Candidates ----

struct Rules {
  KInt32 distanceTolerance, angleTolerance, minimum, curvatureTolerance, gTolerance, maximalRotation;
};

// Adds what one sector says of the minutiae of a column.
K_VECTORISED void AddLikenesses(const KUInt8* distances, const KUInt8* opposites, KInt32 count,
                                KUInt8 distance, KUInt8 opposite, KInt32 distanceTolerance,
                                KInt32 angleTolerance, KInt16* arSums) {
  for (KInt32 i = 0; i < count; i++) {
    const KInt16 distanceGap = KInt16(std::abs(distances[i] - distance));
    const KInt16 turn = KInt16((opposites[i] - opposite) & 255), gap = turn < 128 ? turn : KInt16(256 - turn);
    const KInt16 value = KInt16(distanceTolerance + angleTolerance + 2 - distanceGap - gap);
    arSums[i] = KInt16(
        arSums[i] +
        (distances[i] != 0 && distanceGap <= distanceTolerance && gap <= angleTolerance ? value : KInt16(0)));
  }
}

KInt32 Closeness(KUInt8 a, KUInt8 b, KInt32 tolerance) {
  return a == 255 || b == 255 ? tolerance : tolerance - std::abs(a - b);
}

KResult FindCandidates(const KfmPalmData& probe, const KfmPalmRecord& gallery, const Rules& rules,
                       const KfmPairing& pairing) {
  const KInt32 fullWeight = rules.curvatureTolerance * rules.gTolerance;
  KListOf<KInt16> sums;
  K_TRY(sums.SetCount(probe.points.count));
  const auto compare = [&](KInt32 g, KInt32 begin, KInt32 end) {
    const KfmPalmMinutia& m = gallery.minutiae[g];
    std::fill(sums.begin() + begin, sums.begin() + end, KInt16(0));
    for (KInt32 k = 0; k < kfmSectorCount; k++)
      if (const KInt32 column = k * probe.points.count + begin; m.distances[k] != 0)
        AddLikenesses(probe.distances.begin() + column, probe.opposites.begin() + column, end - begin,
                      m.distances[k], m.opposites[k], rules.distanceTolerance, rules.angleTolerance,
                      sums.begin() + begin);
    for (KInt32 p = begin; p < end; p++) {
      if (sums[p] <= rules.minimum) continue;
      const KInt32 curvature = Closeness(m.curvature, probe.curvatures[p], rules.curvatureTolerance),
                   density = Closeness(m.g, probe.gs[p], rules.gTolerance), weight = curvature * density;
      if (curvature <= 0 || density <= 0 || 2 * sums[p] * weight <= rules.minimum * fullWeight) continue;
      const KInt32 likeness = 3 * sums[p] / 2 * weight / fullWeight;
      pairing.ProbeCandidates()[p].Offer(KfmCandidate(likeness, g));
      pairing.GalleryCandidates()[g].Offer(KfmCandidate(likeness, p));
    }
  };
  for (KInt32 g = 0; g < gallery.minutiae.count; g++) {
    const KfmPalmMinutia& m = gallery.minutiae[g];
    const KInt32* first = probe.firstOfAngle[TypeGroup(probe.separatesTypes, m.type)];
    const KInt32 width = rules.maximalRotation;
    if (width < 1 || width > 127) {
      compare(g, first[0], first[256]);
      continue;
    }
    const KUInt8 begin = KUInt8(m.angle - width), end = KUInt8(m.angle + width + 1);
    if (begin <= end) {
      compare(g, first[begin], first[end]);
    } else {
      compare(g, first[begin], first[256]);
      compare(g, first[0], first[end]);
    }
  }
  return 0;
}

KResult Describe(const KfmPalmData& probe, const KfmPairing& pairing, KInt32 coupleCount,
                 KFMatchingDetails::Part& details) {
  KListOf<KfmMatchedPoint> points;
  for (const KfmMatchedPair& pair : pairing.output) {
    const KfmPoint &p = probe.points[pair.probe], &g = pairing.gallery[KSizeType(pair.gallery)];
    K_TRY(points.Add({p.x, p.y, g.x, g.y, KUInt8(p.angle - g.angle)}));
    K_TRY(details.pairs.Add({probe.originalIndex[pair.probe], pair.gallery}));
  }
  static_cast<KfmAlignment&>(details) = KfmAlign(points.Span());
  details.score = coupleCount;
  return 0;
}

double ScoreOf(const KFPalmMatchingParams& params, const KfmPalmData& probe, const KfmPalmRecord& gallery,
               double sum) {
  const auto countOf = [&](KInt32 count, KInt32 quality) {
    return std::max(10.0, params.useQuality ? count * std::max(0.5, quality / 100.0) : count);
  };
  const double a = countOf(gallery.minutiae.count, gallery.quality),
               b = countOf(probe.points.count, probe.quality);
  double score = std::sqrt(std::sqrt(10 / std::max(a, b)) * (10 / std::min(a, b)) * sum);
  if (params.useQuality && params.useAdditiveBoostingByQuality)
    score += 1.5 * (100 - std::sqrt(double(gallery.quality) * probe.quality));
  return params.normalizeScore ? curve.Map(score) : score;
}

// ---- Positions ----

constexpr KInt32 firstPalm = 20;

consteval KUInt32 Parts(std::initializer_list<KInt32> positions) {
  KUInt32 mask = 1;  // an unknown palm goes with all
  for (const KInt32 position : positions) mask |= 1u << (position - firstPalm);
  return mask;
}

constexpr KUInt32 compatibleParts[] = {  // by position
    ~0u,
    Parts({21, 25, 26, 29, 31, 32, 33}),
    Parts({22}),
    Parts({23, 27, 28, 30, 34, 35, 36}),
    Parts({24}),
    Parts({21, 25, 32, 33}),
    Parts({21, 26, 31, 33}),
    Parts({23, 27, 35, 36}),
    Parts({23, 28, 34, 36}),
    Parts({21, 29}),
    Parts({23, 30}),
    Parts({21, 26, 31}),
    Parts({21, 25, 32}),
    Parts({21, 25, 26, 33}),
    Parts({23, 28, 34}),
    Parts({23, 27, 35}),
    Parts({23, 27, 28, 36})};

}  // namespace

bool KfmArePalmsCompatible(KFPosition a, KFPosition b) {
  return KFPositionIsPalm(a) && KFPositionIsPalm(b) &&
         (compatibleParts[KInt32(a) - firstPalm] >> (KInt32(b) - firstPalm) & 1);
}

KResult KfmPalmRecordFromRecord(HKFRecord hRecord, KfmPalmRecord* pPalmRecord) {
  K_NOT_NULL(pPalmRecord);
  if (!hRecord || !hRecord->subRecords[0]) return KErrorReportW(keNullReference);
  if (!hRecord->IsPalm())
    return KErrorReportW(keArgument, u"Passed finger KFRecord to palm KFMatcher or vice versa");
  const KRef<KFSubRecord>& subRecord = hRecord->subRecords[0];
  K_TRY(KFSubRecordDecode(subRecord));
  const KInt32 minutiaCount = subRecord->minutiae.count;
  K_IN_RANGE(minutiaCount, 0, kfmMaxPalmMinutiaCount);
  K_TRY(KFRecordSetRidgeCountsType(hRecord, KFRidgeCountsType::EightNeighborsWithIndexes));
  K_TRY(KFSubRecordUpdate(subRecord));
  pPalmRecord->position = hRecord->position;
  K_TRY(pPalmRecord->Load(*hRecord, palmFeatures));
  K_TRY(pPalmRecord->minutiae.SetCount(minutiaCount));
  for (KInt32 i = 0; i < minutiaCount; i++) pPalmRecord->minutiae[i] = Convert(*subRecord, i);
  return 0;
}

KResult KfmPalmDataPrepare(const KFPalmMatchingParams& params, const KfmPalmRecord& record,
                           KfmPalmData* pPalmData) {
  K_NOT_NULL(pPalmData);
  KfmPalmData& data = *pPalmData;
  data.quality = record.quality;
  data.position = record.position;
  data.separatesTypes = params.matchMinutiaeWithSameTypeOnly;
  const KInt32 count = record.minutiae.count;
  const auto keyOf = [&](KInt32 i) {
    const KfmPalmMinutia& m = record.minutiae[i];
    return TypeGroup(data.separatesTypes, m.type) * 256 + m.angle;
  };
  K_TRY(data.originalIndex.SetCount(count));
  for (KInt32 i = 0; i < count; i++) data.originalIndex[i] = i;
  std::ranges::stable_sort(data.originalIndex, {}, keyOf);
  for (KInt32 group = 0; group < 2; group++)
    for (KInt32 angle = 0; angle <= 256; angle++)
      data.firstOfAngle[group][angle] =
          KInt32(std::ranges::lower_bound(data.originalIndex, group * 256 + angle, {}, keyOf) -
                 data.originalIndex.begin());
  K_TRY(data.points.SetCount(count));
  for (KListOf<KUInt8>* pColumn : {&data.curvatures, &data.gs}) K_TRY(pColumn->SetCount(count));
  for (KListOf<KUInt8>* pColumn : {&data.distances, &data.opposites})
    K_TRY(pColumn->SetCount(count * kfmSectorCount));
  for (KInt32 i = 0; i < count; i++) {
    const KfmPalmMinutia& m = record.minutiae[data.originalIndex[i]];
    data.points[i] = m.Point();
    data.curvatures[i] = m.curvature;
    data.gs[i] = m.g;
    for (KInt32 k = 0; k < kfmSectorCount; k++) {
      data.distances[k * count + i] = m.distances[k];
      data.opposites[k * count + i] = m.opposites[k];
    }
  }
  return 0;
}

KResult KfmMatchPalm(KfmMatchingData& data, const KFPalmMatchingParams& params, const KfmPalmData& probe,
                     const KfmPalmRecord& gallery, KFMatchingDetails* pDetails, KInt32* pScore) {
  K_NOT_NULL(pScore);
  *pScore = 0;
  if (pDetails) K_TRY(pDetails->Reset());
  if (std::min(probe.points.count, gallery.minutiae.count) < 2) return 0;
  KListOf<KfmPoint> galleryPoints;
  K_TRY(galleryPoints.SetCount(gallery.minutiae.count));
  std::ranges::transform(gallery.minutiae, galleryPoints.begin(), &KfmPalmMinutia::Point);
  KfmPairing& pairing = data.pairing;
  K_TRY(pairing.Start(probe.points.Span(), galleryPoints.Span()));
  K_TRY(FindCandidates(probe, gallery,
                       {params.maximalNeighborDistDiff, params.maximalNeighborAngleDiff,
                        params.maximalDistDiff + params.maximalAngleDiff + 2, params.minutiaCurvatureDiffMax,
                        params.minutiaGDiffMax, params.maximalRotation},
                       pairing));
  KInt32 rotation = kfmUnknownRotation;
  K_TRY(pairing.Select(false, &rotation));
  KInt32 coupleCount;
  K_TRY(pairing.CompareGeometry({params.maximalDistDiff, params.maximalAngleDiff}, &coupleCount));
  KInt64 sum;
  K_TRY(pairing.Register({.isUsed = params.useRegistration, .roundsDistances = true, .leastRatio = 16},
                         KUInt8(rotation), false, &sum));
  if (pDetails) K_TRY(Describe(probe, pairing, coupleCount, pDetails->parts[0]));
  *pScore = KfmRoundScore(ScoreOf(params, probe, gallery, double(sum)), pDetails);
  return 0;
}
