#include "biometrics/fingers/enrolment/KFSkeletonMinutiae.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "biometrics/fingers/extraction/KFMinutiaDetection.h"
#include "biometrics/fingers/extraction/KFRidgeTracing.h"
#include "biometrics/fingers/extraction/KFSkeletonRepair.h"
#include "biometrics/model/KFMinutiaOrder.h"
#include "biometrics/model/KFRecord.h"
#include "biometrics/model/KFVector.h"

namespace {

constexpr KUInt8 longMark = 0x80;  // in a quality

struct Trace {
  KInt32 direction = -1;  // -1: too short
  KInt32 length = 0;
};

KInt32 DirectionTo(KFPixel from, KFPixel to) {
  const KInt32 dx = to.x - from.x, dy = to.y - from.y;
  return KFDirectionOf(dx, dy, kfVectors[KSizeType(std::abs(dy))][KSizeType(std::abs(dx))].direction);
}

// Follows the one ridge that leaves an end, or the three that leave a fork.
Trace FollowRidges(KFSkeleton& skeleton, KFPixel at, KInt32 lineCount, KInt32 length, KInt32 minLength) {
  constexpr KInt32 crowdedSteps = 3;
  KFBranch branches[kfMaxBranches];
  const KFTraceLimits limits{std::min(length, KFBranch::capacity), skeleton.Inside(1),
                             lineCount == 1 ? 0 : crowdedSteps};
  Trace trace;
  if (KFTraceBranches(skeleton, at, limits, branches) != lineCount) return trace;
  KInt32 directions[3], shortest = length;
  for (KInt32 i = 0; i < lineCount; i++) {
    trace.length += branches[i].length;
    shortest = std::min(shortest, branches[i].length);
    if (branches[i].length > 0) directions[i] = DirectionTo(at, branches[i].Last());
  }
  trace.length /= lineCount;
  if (shortest >= std::max(1, std::min(minLength, KFBranch::capacity)))
    trace.direction = lineCount == 1 ? directions[0] : KFForkDirection(directions, false);
  return trace;
}

// From how far the ridge could be followed, marked when it was far enough, and how clear it is.
KUInt8 MergeQualities(KUInt8 length, KUInt8 clarity) {
  const KInt32 sum = length + clarity;
  return length & longMark ? KUInt8(std::clamp(sum - 16, 128, 227)) : KUInt8(std::clamp(sum - 16, 1, 100));
}

template <class IsKept>
KResult Keep(KFSubRecord& subRecord, IsKept isKept) {
  KInt32 kept = 0;
  for (KInt32 i = 0; i < subRecord.minutiae.count; i++) {
    if (!isKept(i)) continue;
    subRecord.neighbors[kept] = subRecord.neighbors[i];
    subRecord.minutiae[kept++] = subRecord.minutiae[i];
  }
  K_TRY(subRecord.neighbors.SetCount(kept));
  return subRecord.minutiae.SetCount(kept);
}

KInt32 SquaredDistance(const KFMinutia& a, const KFMinutia& b) {
  return (a.x - b.x) * (a.x - b.x) + (a.y - b.y) * (a.y - b.y);
}

// Calls visit(k) for the other minutiae of the rows around one.
template <class Visit>
void ForRowsAround(const KListOf<KFMinutia>& minutiae, KInt32 i, KInt32 distance, Visit visit) {
  for (KInt32 k = i - 1; k >= 0 && minutiae[i].y - minutiae[k].y <= distance; k--) visit(k);
  for (KInt32 k = i + 1; k < minutiae.count && minutiae[k].y - minutiae[i].y <= distance; k++) visit(k);
}

void MarkClutter(const KListOf<KFMinutia>& minutiae, KListOf<KUInt8>& areMarked) {
  constexpr KInt32 crowdRadius = 15, crowdLimit = 5, twinWeight = 6;
  for (KInt32 i = 0; i < minutiae.count; i++) {
    const KFMinutia& m = minutiae[i];
    bool isFlaw = false;
    KInt32 crowd = 0;
    ForRowsAround(minutiae, i, crowdRadius, [&](KInt32 k) {
      const KFMinutia& other = minutiae[k];
      const KInt32 squared = SquaredDistance(m, other), turn = KFCircularDistance(m.angle, other.angle);
      const bool areForks = m.type == KFMinutiaType::Bifurcation && other.type == KFMinutiaType::Bifurcation;
      isFlaw |= squared <= 36 && (areForks || squared < 9) && (turn > 128 - 21 || squared < 3);
      if (areMarked[k] || squared > crowdRadius * crowdRadius) return;
      crowd += squared <= 8 && m.type == other.type && turn < 16 ? twinWeight : 1;
    });
    areMarked[i] = isFlaw || crowd > crowdLimit;
  }
}

// Whether the way along a minutia's ridge, from a little behind it on, leaves the foreground.
bool LeavesForeground(const KFWorkImage& orientation, const KFMinutia& m, bool isLong) {
  const KInt32 steps = isLong ? 16 : 8, behind = isLong ? 5 : 2;
  const double angle = m.angle * M_PI / 128;
  const KInt32 dx = KInt32(std::lround(64 * std::cos(angle))), dy = KInt32(std::lround(64 * std::sin(angle)));
  const KFBox inside{0, 0, orientation.Width() - 1, orientation.Height() - 1};
  for (KInt32 i = -behind; i < steps - behind; i++) {
    const KFPixel p{(64 * m.x + i * dx + 32) >> 6, (64 * m.y + i * dy + 32) >> 6};
    if (!inside.Holds(p) || orientation[p.y][p.x] & kfBackground) return true;
  }
  return false;
}

struct Greys {
  KInt32 count = 0, sum = 0, squares = 0;

  void Add(KInt32 value) { Add({1, value, value * value}); }
  void Add(const Greys& other) {
    count += other.count;
    sum += other.sum;
    squares += other.squares;
  }
  double Mean() const { return double(sum) / count; }
  double Variance() const { return std::max(0.0, double(squares) / count - Mean() * Mean()); }
  double Deviation() const { return std::sqrt(Variance()); }
};

// The surroundings of a minutia in three rings of four quarters each.
struct Surroundings {
  static constexpr KInt32 reach = 16;

  Greys middle, sectors[3][4];

  Surroundings(const KFWorkImage& image, const KFMinutia& m) {
    for (KInt32 dy = -reach; dy <= reach; dy++)
      for (KInt32 dx = -reach; dx <= reach; dx++) {
        const KInt32 squared = dx * dx + dy * dy, value = image[m.y + dy][m.x + dx];
        if (squared <= 64) middle.Add(value);
        const KInt32 ring = squared <= 36 ? 0 : squared <= 121 ? 1 : 2;
        sectors[ring][(dx > 0) + 2 * (dy > 0)].Add(value);
      }
  }
  bool IsBlank() const { return middle.Variance() < 1 && middle.Mean() > 128; }

  // How much brighter one half is than the other, by the deviation within them.
  double FindContrast() const {
    double greatest = 0;
    for (const KInt32 side : {1, 2}) {
      Greys halves[2];
      for (const auto& ring : sectors)
        for (KInt32 quarter = 0; quarter < 4; quarter++) halves[(quarter & side) != 0].Add(ring[quarter]);
      const double deviation = std::min(halves[0].Deviation(), halves[1].Deviation());
      greatest =
          std::max(greatest, std::fabs(halves[0].Mean() - halves[1].Mean()) / std::max(1.0, deviation));
    }
    return greatest;
  }
  double FindLeastDeviation() const {
    double least = 255;
    for (const auto& ring : sectors)
      for (const Greys& sector : ring) least = std::min(least, sector.Deviation());
    return least;
  }
};

struct Strictness {  // the more minutiae there are, the less each has to show
  double contrast, deviation;

  explicit Strictness(KInt32 count) {
    const double share = std::clamp((count - 50) / 100.0, 0.0, 1.0);
    contrast = 3 - share;
    deviation = 4 + 2 * share;
  }
  bool Refuses(const Surroundings& around) const {
    const double o = around.FindContrast(), u = around.FindLeastDeviation();
    return around.IsBlank() || o > 1.5 * contrast || u < deviation / 1.5 ||
           (o > contrast && u < 2 * deviation) || (u < deviation && o > contrast / 2);
  }
};

// At the top and the bottom of a finger ridges end where the region does, beside its curved border.
bool FollowsBorder(const KRowImageArea& region, const KFMinutia& m) {
  constexpr KInt32 capHeight = 48, nearby = 24, step = 2, tolerance = 20;
  const KFBand& band = region.band;
  const KInt32 y = m.y;
  if (y >= band.first + capHeight && y < band.end - capHeight) return false;
  if (y < band.first + step || y >= band.end - step) return false;
  const KFColumns above = band.columns[y - step], here = band.columns[y], below = band.columns[y + step];
  const auto runsAlong = [&](KInt32 distance, KInt32 dx) {
    const KInt32 border = KFStrokeDirection({0, 0}, {dx, 2 * step}) & 127;
    const KInt32 turn = std::abs((m.angle & 127) - border);
    return distance < nearby && std::min(turn, 128 - turn) < tolerance;
  };
  return runsAlong(m.x - here.first, below.first - above.first) ||
         runsAlong(here.end - m.x, below.end - above.end);
}

// How far apart two minutiae are that may be the same, by place and by direction; -1: they can't be.
KInt32 Compare(const KFMinutia& m, const KFMinutia& other) {
  constexpr KInt32 mostTurn = 16, mostDifference = 256;
  const KInt32 turn = KFCircularDistance(m.angle, other.angle), dx = other.x - m.x, dy = other.y - m.y;
  const KInt32 difference = SquaredDistance(m, other) + turn * turn;
  if (m.type != other.type || turn > mostTurn || difference > mostDifference) return -1;
  const double angle = m.angle * M_PI / 128;
  return dx * std::cos(angle) + dy * std::sin(angle) > 1e-9 ? difference : -1;
}

}  // namespace

KResult KFDetectSkeletonMinutiae(KFSkeleton& skeleton, const KFScaleImages& images,
                                 const KFSkeletonRules& rules, HKFSubRecord hSubRecord) {
  K_SUB_RECORD(hSubRecord);
  K_TRY(hSubRecord->minutiae.Clear());
  K_TRY(hSubRecord->neighbors.Clear());
  KResult result = 0;
  const KInt32 longTrace = rules.endTrace + rules.minEndTrace + rules.minForkTrace;
  KFForEachNode(skeleton, images.orientation, 2, [&](KFPixel p, KInt32 lineCount) {
    if (result < 0 || (lineCount != 1 && lineCount != 3)) return;
    const KInt32 minLength = lineCount == 1 ? rules.minEndTrace : rules.minForkTrace;
    const Trace trace = FollowRidges(skeleton, p, lineCount, rules.endTrace, minLength);
    if (trace.direction < 0) return;
    const Trace onwards = FollowRidges(skeleton, p, lineCount, longTrace, longTrace);
    KFMinutia m{.x = KUInt16(p.x),
                .y = KUInt16(p.y),
                .type = lineCount == 1 ? KFMinutiaType::End : KFMinutiaType::Bifurcation,
                .angle = KUInt8(trace.direction),
                .quality = KUInt8(onwards.length + (onwards.direction >= 0 ? 127 : 0)),
                .g = 0};
    if (images.coherence)
      m.quality = MergeQualities(m.quality, KFMinutiaQuality(*images.coherence, m, rules.qualityRadius));
    if (images.findsCurvatures)
      m.curvature = KFMinutiaCurvature(images.orientation, m, rules.curvatureRadius);
    if (images.g) m.g = (*images.g)[p.y][p.x];
    result = hSubRecord->Add(m);
  });
  return result;
}

KResult KFRemoveBorderMinutiae(KInt32 width, KInt32 height, HKFSubRecord hSubRecord) {
  K_SUB_RECORD(hSubRecord);
  constexpr KInt32 margin = 8;
  return Keep(*hSubRecord, [&](KInt32 i) {
    const KFMinutia& m = hSubRecord->minutiae[i];
    const KInt32 orientation = m.angle & 127;
    const bool isFlat = orientation < 16 || orientation > 112,
               isUpright = orientation >= 49 && orientation <= 79;
    return !(isFlat && (m.y < margin || m.y > height - margin)) &&
           !(isUpright && (m.x < margin || m.x > width - margin));
  });
}

KResult KFCleanMinutiae(const KFWorkImage& image, const KFWorkImage& orientation, const KFCleaning& cleaning,
                        HKFSubRecord hSubRecord) {
  K_SUB_RECORD(hSubRecord);
  const KListOf<KFMinutia>& minutiae = hSubRecord->minutiae;
  KListOf<KUInt8> areMarked;
  K_TRY(areMarked.SetCount(minutiae.count));
  MarkClutter(minutiae, areMarked);
  K_TRY(Keep(*hSubRecord, [&](KInt32 i) { return !areMarked[i]; }));

  const Strictness strictness(minutiae.count);
  constexpr KInt32 reach = Surroundings::reach;
  const KFBox inner{reach, reach, image.Width() - 1 - reach, image.Height() - 1 - reach};
  const KFMinutiaType ridgeEnd = cleaning.showsValleys ? KFMinutiaType::Bifurcation : KFMinutiaType::End;
  K_TRY(Keep(*hSubRecord, [&](KInt32 i) {
    const KFMinutia& m = minutiae[i];
    if (cleaning.region && FollowsBorder(*cleaning.region, m)) return false;
    if (!inner.Holds({m.x, m.y})) return !LeavesForeground(orientation, m, m.type == ridgeEnd);
    return m.quality & longMark || !strictness.Refuses(Surroundings(image, m));
  }));
  constexpr KInt32 bestQuality = 100;
  K_TRY(KFSubRecordRemoveLowQualityMinutiae(hSubRecord, bestQuality, cleaning.maximalCount));
  return KFSubRecordTruncateConvexHull(hSubRecord, cleaning.maximalCount);
}

KResult KFExchangeMinutiae(HKFSubRecord hSubRecord, HKFSubRecord hInvertedSubRecord) {
  K_SUB_RECORD(hSubRecord);
  K_SUB_RECORD(hInvertedSubRecord);
  const KInt32 count = hSubRecord->minutiae.count, invertedCount = hInvertedSubRecord->minutiae.count;
  for (KFMinutia& m : hInvertedSubRecord->minutiae)
    m.type = m.type == KFMinutiaType::End ? KFMinutiaType::Bifurcation : KFMinutiaType::End;
  const auto addEnds = [](const KFSubRecord& from, KInt32 fromCount, KFSubRecord& to) -> KResult {
    for (KInt32 i = 0; i < fromCount; i++)
      if (from.minutiae[i].type != KFMinutiaType::Bifurcation) K_TRY(to.Add(from.minutiae[i]));
    return 0;
  };
  K_TRY(addEnds(*hSubRecord, count, *hInvertedSubRecord));
  return addEnds(*hInvertedSubRecord, invertedCount, *hSubRecord);
}

KResult KFPairMinutiae(HKFSubRecord hSubRecord, HKFSubRecord hSubRecordInverted, KListOf<KInt32>* pPartners,
                       KListOf<KInt32>* pInvertedPartners) {
  K_SUB_RECORD(hSubRecord);
  K_SUB_RECORD(hSubRecordInverted);
  K_NOT_NULL(pPartners);
  K_NOT_NULL(pInvertedPartners);
  const KListOf<KFMinutia>&minutiae = hSubRecord->minutiae, &others = hSubRecordInverted->minutiae;
  KListOf<KInt32> least, invertedLeast;  // differences
  const auto init = [](KInt32 count, KListOf<KInt32>& partners, KListOf<KInt32>& differences) -> KResult {
    for (KListOf<KInt32>* list : {&partners, &differences}) K_TRY(list->SetCount(count));
    std::fill(partners.begin(), partners.end(), -1);
    std::fill(differences.begin(), differences.end(), K_INT_MAX);
    return 0;
  };
  K_TRY(init(minutiae.count, *pPartners, least));
  K_TRY(init(others.count, *pInvertedPartners, invertedLeast));
  const auto offer = [](KInt32 partner, KInt32 difference, KInt32& best, KInt32& leastDifference) {
    if (difference >= leastDifference) return;
    best = partner;
    leastDifference = difference;
  };
  for (KInt32 i = 0; i < minutiae.count; i++)
    for (KInt32 k = 0; k < others.count; k++) {
      const KInt32 difference = Compare(minutiae[i], others[k]);
      if (difference < 0) continue;
      offer(k, difference, (*pPartners)[i], least[i]);
      offer(i, difference, (*pInvertedPartners)[k], invertedLeast[k]);
    }
  return 0;
}
