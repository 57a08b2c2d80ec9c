#include "biometrics/fingers/extraction/KFRidgeCounts.h"

#include <algorithm>
#include <cstdlib>

#include "biometrics/fingers/extraction/KFRidgeTracing.h"
#include "biometrics/model/KFRecord.h"

namespace {

constexpr KInt32 maxCount = 254;
constexpr KUInt8 unknown = 255;

// The ridge that a step of the way touches, if any: in its own pixel, or in one beside it.
bool FindRidge(const KFSkeleton& skeleton, KFPixel at, KFPixel* pRidge) {
  static constexpr struct {
    KFPixel offset;
    KUInt32 bit;  // among 3 x 3 pixels
  } places[] = {{{0, 0}, 1 << 4}, {{-1, 0}, 1 << 3}, {{0, -1}, 1 << 1}, {{1, 0}, 1 << 5}, {{0, 1}, 1 << 7}};
  constexpr KUInt32 all = 0b010'111'010;
  const KUInt32 ridges = skeleton.PixelsAround(skeleton.PlaceOf(at)) & all;
  if (!ridges) return false;
  const auto* place = places;
  while (!(ridges & place->bit)) place++;
  *pRidge = {at.x + place->offset.x, at.y + place->offset.y};
  return true;
}

KInt32 CountRidgesBetween(KFSkeleton& skeleton, const KFMinutia& a, const KFMinutia& b, KInt32 margin) {
  const KFBox inner = skeleton.Inside(1);
  const KFBox box{std::max(inner.left, std::min(a.x, b.x) - margin),
                  std::max(inner.top, std::min(a.y, b.y) - margin),
                  std::min(inner.right, std::max(a.x, b.x) + margin),
                  std::min(inner.bottom, std::max(a.y, b.y) + margin)};
  for (const KFMinutia* m : {&a, &b})
    KFEraseLines(skeleton, {m->x, m->y}, m->type == KFMinutiaType::Bifurcation ? 3 : 1, box);
  const KInt32 dx = std::abs(b.x - a.x), dy = std::abs(b.y - a.y), steps = std::max(dx, dy);
  KFPixel at{a.x, a.y};
  KInt32 count = 0, restX = 0, restY = 0;  // of a pixel, in parts of the steps
  for (KInt32 i = 0; i <= steps; i++) {
    KFPixel ridge;
    if (FindRidge(skeleton, at, &ridge) && inner.Holds(ridge)) {
      KFEraseLines(skeleton, ridge, 2, box);
      count++;
    }
    const auto advance = [=](KInt32 length, KInt32 direction, KInt32& rest, KInt32& position) {
      rest += length;
      if (rest < steps) return;
      rest -= steps;
      position += direction;
    };
    advance(dx, b.x < a.x ? -1 : 1, restX, at.x);
    advance(dy, b.y < a.y ? -1 : 1, restY, at.y);
  }
  skeleton.Recall(box);
  return count + 1;
}

}  // namespace

KResult KFComputeRidgeCounts(KFSkeleton& skeleton, HKFSubRecord hSubRecord, const KFSkeletonRules& rules) {
  K_TRY(KFSubRecordSetRidgeCountsType(hSubRecord, hSubRecord->record->ridgeCountsType));
  const KListOf<KFMinutia>& minutiae = hSubRecord->minutiae;
  const KFBox whole = skeleton.Inside(0);
  const auto isInside = [&](const KFMinutia& m) { return whole.Holds({m.x, m.y}); };
  skeleton.Remember();
  for (KInt32 i = 0; i < minutiae.count; i++) {
    KFNeighbors& entry = hSubRecord->neighbors[i];
    for (KInt32 k = 0; k < entry.count; k++) {
      KFMinutiaNeighbor& slot = entry.slots[k];
      const KInt32 neighbor = KFNeighborIndex(slot.index);
      slot.ridgeCount = unknown;
      if (neighbor < 0 || !isInside(minutiae[i]) || !isInside(minutiae[neighbor])) continue;
      slot.ridgeCount = KUInt8(std::min(
          maxCount, CountRidgesBetween(skeleton, minutiae[i], minutiae[neighbor], rules.countMargin)));
    }
  }
  return 0;
}
