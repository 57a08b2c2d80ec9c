#include "biometrics/fingers/extraction/KFMinutiaDetection.h"

#include <algorithm>
#include <cstdlib>

#include "biometrics/fingers/extraction/KFMinutiaFilter.h"
#include "biometrics/fingers/extraction/KFRidgeCounts.h"
#include "biometrics/fingers/extraction/KFRidgeTracing.h"
#include "biometrics/fingers/extraction/KFSkeletonRepair.h"
#include "biometrics/model/KFRecord.h"
#include "biometrics/model/KFVector.h"

namespace {

constexpr KInt32 sharpestWidestAngle = 63;  // a fork whose branches all leave to one side is none

KInt32 ForkDirection(KFSkeleton& skeleton, KFPixel at, const KFSkeletonRules& rules) {
  constexpr KInt32 crowdedSteps = 3;
  KFBranch branches[kfMaxBranches];
  const KFTraceLimits limits{rules.endTrace, skeleton.Inside(1), crowdedSteps};
  if (KFTraceBranches(skeleton, at, limits, branches) != 3) return -1;
  KInt32 directions[3];
  for (KInt32 i = 0; i < 3; i++) {
    if (branches[i].length < rules.minForkTrace) return -1;
    directions[i] = KFStrokeDirection(at, branches[i].Last());
  }
  return KFForkDirection(directions, true);
}

// Calls visit(value) for the pixels of the window around a minutia that lie in the image; gives their number.
template <class Visit>
KInt32 ForWindow(const KFWorkImage& image, const KFMinutia& m, KInt32 radius, Visit visit) {
  const KInt32 left = std::max(0, m.x - radius), right = std::min(image.Width() - 1, m.x + radius),
               top = std::max(0, m.y - radius), bottom = std::min(image.Height() - 1, m.y + radius);
  for (KInt32 y = top; y <= bottom; y++) {
    const KUInt8* row = image[y];
    for (KInt32 x = left; x <= right; x++) visit(row[x]);
  }
  return std::max(0, right - left + 1) * std::max(0, bottom - top + 1);
}

KResult DetectMinutiae(KFSkeleton& skeleton, const KFMinutiaSources& sources, KFSubRecord& subRecord,
                       const KFSkeletonRules& rules) {
  K_TRY(subRecord.minutiae.Clear());
  K_TRY(subRecord.neighbors.Clear());
  KResult result = 0;
  KFForEachNode(skeleton, sources.orientation, 2, [&](KFPixel p, KInt32 lineCount) {
    if (result < 0 || (lineCount != 1 && lineCount != 3)) return;
    const bool isEnding = lineCount == 1;
    const KInt32 direction = isEnding ? KFEndingDirection(skeleton, p, rules.endTrace, rules.minEndTrace)
                                      : ForkDirection(skeleton, p, rules);
    if (direction < 0) return;
    const auto type = isEnding ? KFMinutiaType::End : KFMinutiaType::Bifurcation;
    result = subRecord.Add({.x = KUInt16(p.x), .y = KUInt16(p.y), .type = type, .angle = KUInt8(direction)});
  });
  return result;
}

void DescribeMinutiae(const KFMinutiaSources& sources, KFSubRecord& subRecord, const KFSkeletonRules& rules) {
  const KFMinutiaFormat format = subRecord.record->minutiaFormat;
  for (KFMinutia& m : subRecord.minutiae) {
    if (KHas(format, KFMinutiaFormat::HasQuality))
      m.quality = KFMinutiaQuality(sources.coherence, m, rules.qualityRadius);
    if (KHas(format, KFMinutiaFormat::HasCurvature))
      m.curvature = KFMinutiaCurvature(sources.orientation, m, rules.curvatureRadius);
    if (KHas(format, KFMinutiaFormat::HasG)) m.g = sources.density[m.y][m.x];
  }
}

}  // namespace

KInt32 KFForkDirection(const KInt32 (&directions)[3], bool isStrict) {
  struct Couple {
    KInt32 a, b, distance;
  };
  Couple couples[] = {{0, 1, 0}, {1, 2, 0}, {0, 2, 0}};
  for (Couple& c : couples) c.distance = KFCircularDistance(directions[c.a], directions[c.b]);
  Couple closest = couples[0].distance < couples[1].distance ? couples[0] : couples[1];
  if (couples[2].distance < closest.distance) closest = couples[2];
  const KInt32 widest = std::max({couples[0].distance, couples[1].distance, couples[2].distance});
  if (isStrict && (closest.distance == 0 || widest <= sharpestWidestAngle)) return -1;
  const KInt32 a = directions[closest.a], b = directions[closest.b], gap = std::abs(a - b);
  return gap <= 128 ? (a + b) / 2 : (std::max(a, b) + (256 - gap) / 2) % 256;
}

KUInt8 KFMinutiaQuality(const KFWorkImage& coherence, const KFMinutia& m, KInt32 radius) {
  KInt32 sum = 0;
  const KInt32 count = ForWindow(coherence, m, radius, [&](KUInt8 value) { sum += value; });
  const KInt32 quality = count ? (sum * 200 + count * 255) / (count * 510) : 0;
  return KUInt8(std::max(1, quality));
}

KUInt8 KFMinutiaCurvature(const KFWorkImage& orientation, const KFMinutia& m, KInt32 radius) {
  const KInt32 own = orientation[m.y][m.x] & 0x7F;
  KInt32 sum = 0;
  const KInt32 count = ForWindow(orientation, m, radius, [&](KUInt8 value) {
    const KInt32 distance = std::abs((value & 0x7F) - own);
    sum += std::min(distance, 128 - distance);
  });
  return KUInt8(count ? sum * 255 / (count * 64) : 0);
}

KResult KFExtractSubRecordMinutiae(const KFWorkImage& binary, const KFMinutiaSources& sources,
                                   const KFSkeletonRules& rules, KFSkeleton& skeleton,
                                   HKFSubRecord hSubRecord) {
  K_SUB_RECORD(hSubRecord);
  K_TRY(skeleton.Load(binary, sources.showsValleys));
  skeleton.Thin(rules.thinningIterations);
  KFBridgeRidgeGaps(skeleton, sources.orientation, rules);
  KFCleanSkeleton(skeleton, sources.orientation, rules);
  K_TRY(DetectMinutiae(skeleton, sources, *hSubRecord, rules));
  K_TRY(KFFilterMinutiae(sources.orientation, sources.limits, rules, *hSubRecord));
  DescribeMinutiae(sources, *hSubRecord, rules);
  if (KFRidgeCountsTypeGetSectorCount(hSubRecord->record->ridgeCountsType) > 0)
    K_TRY(KFComputeRidgeCounts(skeleton, hSubRecord, rules));
  if (sources.showsValleys)
    for (KFMinutia& m : hSubRecord->minutiae)
      m.type = m.type == KFMinutiaType::End ? KFMinutiaType::Bifurcation : KFMinutiaType::End;
  return 0;
}
