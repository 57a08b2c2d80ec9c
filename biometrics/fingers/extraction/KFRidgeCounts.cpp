#include "biometrics/fingers/extraction/KFRidgeCounts.h"

#include <algorithm>
#include <cstdlib>

#include "biometrics/fingers/extraction/KFRidgeTracing.h"
#include "biometrics/model/KFRecord.h"

namespace {

constexpr KInt32 maxCount = 254;

// The ridge that a step of the way touches, if any.
bool FindRidge(const KFSkeleton& skeleton, KFPixel at, KFPixel* pRidge) {
  constexpr KInt32 left = 6, above = 0, right = 2, below = 4;
  *pRidge = at;
  if (skeleton.IsRidge(at)) return true;
  const KUInt8 neighbors = skeleton.Around(at).neighbors;
  for (const KInt32 neighbor : {left, above, right, below})
    if (neighbors >> neighbor & 1) {
      *pRidge = KFNeighborOf(at, neighbor);
      return true;
    }
  return false;
}

KInt32 CountRidgesBetween(KFSkeleton& skeleton, const KFMinutia& a, const KFMinutia& b, KInt32 margin) {
  const KFBox inner = skeleton.Inside(1);
  const KFBox box{std::max(inner.left, std::min(a.x, b.x) - margin),
                  std::max(inner.top, std::min(a.y, b.y) - margin),
                  std::min(inner.right, std::max(a.x, b.x) + margin),
                  std::min(inner.bottom, std::max(a.y, b.y) + margin)};
  KFTrail trail(skeleton);
  for (const KFMinutia* m : {&a, &b})
    KFEraseLines(skeleton, {m->x, m->y}, m->type == KFMinutiaType::Bifurcation ? 3 : 1, box, trail);
  const KInt32 dx = b.x - a.x, dy = b.y - a.y, steps = std::max(std::abs(dx), std::abs(dy));
  KInt32 count = 0;
  for (KInt32 i = 0; i <= steps; i++) {
    const KFPixel at{a.x + (steps ? i * dx / steps : 0), a.y + (steps ? i * dy / steps : 0)};
    KFPixel ridge;
    if (!FindRidge(skeleton, at, &ridge) || !inner.Holds(ridge)) continue;
    KFEraseLines(skeleton, ridge, 2, box, trail);
    count++;
  }
  return count + 1;
}

}  // namespace

KResult KFComputeRidgeCounts(KFSkeleton& skeleton, HKFSubRecord hSubRecord, const KFSkeletonRules& rules) {
  K_TRY(KFSubRecordSetRidgeCountsType(hSubRecord, hSubRecord->record->ridgeCountsType));
  const KListOf<KFMinutia>& minutiae = hSubRecord->minutiae;
  for (KInt32 i = 0; i < minutiae.count; i++) {
    KFNeighbors& entry = hSubRecord->neighbors[i];
    for (KInt32 k = 0; k < entry.count; k++) {
      KFMinutiaNeighbor& slot = entry.slots[k];
      const KInt32 neighbor = KFNeighborIndex(slot.index);
      slot.ridgeCount =
          neighbor < 0
              ? 255
              : KUInt8(std::min(maxCount, CountRidgesBetween(skeleton, minutiae[i], minutiae[neighbor],
                                                             rules.countMargin)));
    }
  }
  return 0;
}
