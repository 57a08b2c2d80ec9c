#include "biometrics/fingers/KFRidgeCounts.h"

#include <algorithm>
#include <cstdlib>

#include "biometrics/fingers/KFSkeleton.h"
#include "biometrics/model/KFRecord.h"

namespace {

constexpr KInt32 maxCount = 254;

// The line through a pixel, up to the next junctions, in as many directions as asked.
void EraseRidge(KFWorkImage& skeleton, KFPixel from, KInt32 branchCount, const KFBox& box, KFTrail& trail) {
  static_assert(kfMaxBranches >= 3);
  KFBranch branches[kfMaxBranches];
  const KInt32 count =
      std::min(branchCount, KFTraceBranches(skeleton, from, {KFBranch::capacity, box}, branches));
  trail.Erase(from);
  for (KInt32 i = 0; i < count; i++) {
    const bool endsAtJunction =
        branches[i].end == KFBranchEnd::Fork || branches[i].end == KFBranchEnd::Junction;
    for (KInt32 k = 0; k < branches[i].length - endsAtJunction; k++) trail.Erase(branches[i].pixels[k]);
  }
}

// The ridge that a step of the way touches, if any.
bool FindRidge(const KFWorkImage& skeleton, const KFBox& inner, KFPixel at, KFPixel* pRidge) {
  for (const KFPixel p : {at, KFPixel{at.x - 1, at.y}, KFPixel{at.x, at.y - 1}, KFPixel{at.x + 1, at.y},
                          KFPixel{at.x, at.y + 1}})
    if (inner.Holds(p) && skeleton[p.y][p.x] == kfRidge) {
      *pRidge = p;
      return true;
    }
  return false;
}

KInt32 CountRidgesBetween(KFWorkImage& skeleton, const KFMinutia& a, const KFMinutia& b, KInt32 margin) {
  const KFBox inner = KFInnerBox(skeleton);
  const KFBox box{std::max(inner.left, std::min(a.x, b.x) - margin),
                  std::max(inner.top, std::min(a.y, b.y) - margin),
                  std::min(inner.right, std::max(a.x, b.x) + margin),
                  std::min(inner.bottom, std::max(a.y, b.y) + margin)};
  KFTrail trail(skeleton);
  for (const KFMinutia* m : {&a, &b})
    EraseRidge(skeleton, {m->x, m->y}, m->type == KFMinutiaType::Bifurcation ? 3 : 1, box, trail);
  const KInt32 dx = b.x - a.x, dy = b.y - a.y, steps = std::max(std::abs(dx), std::abs(dy));
  KInt32 count = 0;
  for (KInt32 i = 0; i <= steps; i++) {
    const KFPixel at{a.x + (steps ? i * dx / steps : 0), a.y + (steps ? i * dy / steps : 0)};
    KFPixel ridge;
    if (!FindRidge(skeleton, inner, at, &ridge)) continue;
    EraseRidge(skeleton, ridge, 2, box, trail);
    count++;
  }
  return count + 1;
}

}  // namespace

KResult KFComputeRidgeCounts(KFWorkImage& skeleton, HKFSubRecord hSubRecord, const KFSkeletonRules& rules) {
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
