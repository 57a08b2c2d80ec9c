/*
 * Puts each neighbour of a minutia into the slot that its direction calls for, by the rules of the
 * holder's standard and edition. Arrangement turns positions and angles into slot numbers and
 * distances, and FmrArrangeNeighbors empties each row and fills it again by them. Where two
 * neighbours want one slot, the edition, the strictness and the distance decide.
 */
#include "standards/iso/minutiae/FmrNeighborSlots.h"

#include <algorithm>
#include <vector>

#include "biometrics/model/KFVector.h"
#include "core/base/KFormat.h"

namespace {

struct Point {
  KInt32 x, y;
};

// Points are computed once on construction, and holder and minutiae are kept by reference, so both
// must outlive this object and positions must not change meanwhile.
class Arrangement {
 public:
  Arrangement(const FmrHolder& h, const FmrMinutiae& m, KInt32 c) : holder(h), minutiae(m), slotCount(c) {
    const KInt32 resolution = std::min(holder.horzResolution, holder.vertResolution);
    const auto scale = [=](KInt64 value, KInt32 own) {
      // Brings both axes to the lower resolution, rounded to nearest. At 200 by 100, x = 51
      // becomes (200 + 2 * 100 * 51) / 400 = 26.
      return own == resolution || resolution == 0 ? KInt32(value)
                                                  : KInt32((own + 2 * resolution * value) / (2 * own));
    };
    for (const FmrMinutia& minutia : minutiae)
      points.push_back({scale(minutia.x, holder.horzResolution), scale(minutia.y, holder.vertResolution)});
  }

  KInt32 SlotOf(KInt32 minutia, KInt32 neighbor) const {
    // The mask wraps negative differences into a turn: -10 becomes 246.
    const KInt32 fromOwn = (DirectionTo(minutia, neighbor) - ReferenceOf(minutia)) & 0xFF;
    if (slotCount == 8) return 7 - fromOwn / 32;
    // For 70, the first edition gives 3 - 1 = 2, the later ones recentSlots[1] = 1.
    constexpr KInt32 recentSlots[] = {2, 1, 0, 3};
    return holder.edition.version == fmr20 ? 3 - fromOwn / 64 : recentSlots[fromOwn / 64];
  }

  KInt64 DistanceTo(KInt32 minutia, KInt32 neighbor) const {  // squared
    const auto [dx, dy] = VectorTo(minutia, neighbor);
    // Widened first, since the square of a 16-bit distance can exceed 32 bits.
    return KInt64(dx) * dx + KInt64(dy) * dy;
  }

 private:
  Point VectorTo(KInt32 minutia, KInt32 neighbor) const {
    const Point a = points[KSizeType(minutia)], b = points[KSizeType(neighbor)];
    return {b.x - a.x, b.y - a.y};
  }
  KInt32 DirectionTo(KInt32 minutia, KInt32 neighbor) const {
    const auto [dx, dy] = VectorTo(minutia, neighbor);
    return FmrDirectionOf(dx, dy);
  }
  KInt32 ReferenceOf(KInt32 minutia) const {  // 1/256 turns, clockwise
    const KInt32 angle = minutiae[minutia].angle;
    // Both give 256 minus the angle in 1/256 turns, rounded. A quarter turn, 64 or 45, gives 192
    // either way.
    const KInt32 own = holder.edition.standard == BdifStandard::Iso ? (65664 - 256 * angle) / 256
                                                                    : (46170 - 256 * angle) / 180;
    // Half of a 32-wide sector, so that slot 0 reaches from 16 before the minutia's own direction
    // to 15 past it.
    return own + (slotCount == 8 && holder.edition.version != fmr20 ? 16 : 0);
  }

  const FmrHolder& holder;
  const FmrMinutiae& minutiae;
  KInt32 slotCount;
  std::vector<Point> points;
};

}  // namespace

KUInt8 FmrDirectionOf(KInt32 dx, KInt32 dy) {
  KInt32 h = std::abs(dx), v = std::abs(dy);
  // The table ends at kfVectorLimit, so longer vectors are shrunk until the longer side equals it,
  // which nearly keeps the direction.
  if (const KInt32 longer = std::max(h, v); longer > kfVectorLimit) {
    h = (2 * kfVectorLimit * h + longer) / (2 * longer);
    v = (2 * kfVectorLimit * v + longer) / (2 * longer);
  }
  return KFDirectionOf(dx, dy, kfVectors[KSizeType(v)][KSizeType(h)].direction);
}

static KResult RefuseFormat(const FmrHolder& holder, const FmrNeighbors& neighbors) {
  KRef<KString> message;
  K_TRY(KStringFormatW(message.Out(), u"{S} {S} neighbor ridge count format is invalid", holder.name,
                       neighbors.slotCount == 4 ? u"four" : u"eight"));
  return KErrorReportN(keFormat, message);
}

KResult FmrArrangeNeighbors(const FmrHolder& holder, FmrMinutiae& minutiae, FmrNeighbors& neighbors,
                            bool isStrict) {
  if (!neighbors.isPresent) return 0;
  const Arrangement arrangement(holder, minutiae, neighbors.slotCount);
  const bool isFirstEdition = holder.edition.version == fmr20;
  const bool keepsExtras = !isFirstEdition && minutiae.curvatures.isPresent && minutiae.gs.isPresent;
  constexpr BdifFPMinutiaNeighbor none;
  for (KInt32 i = 0; i < minutiae.count; i++) {
    const auto slots = neighbors.Of(i);
    // A copy is needed because the row is emptied and then refilled.
    const std::vector<BdifFPMinutiaNeighbor> found(slots.begin(), slots.end());
    std::ranges::fill(slots, none);
    for (BdifFPMinutiaNeighbor neighbor : found) {
      if (neighbor.index < 0) continue;
      BdifFPMinutiaNeighbor& slot = slots[KSizeType(arrangement.SlotOf(i, neighbor.index))];
      if (slot.index >= 0) {
        if (isStrict && !isFirstEdition) return RefuseFormat(holder, neighbors);
        // The nearer neighbour gets the slot, and on a tie the one already there stays. After the
        // swap, neighbor is the loser, which becomes an extra or is dropped.
        if (arrangement.DistanceTo(i, neighbor.index) < arrangement.DistanceTo(i, slot.index))
          std::swap(slot, neighbor);
        if (keepsExtras) K_TRY(neighbors.extras.Add({i, neighbor.index, neighbor.ridgeCount}));
      } else {
        slot = neighbor;
      }
    }
  }
  if (!isFirstEdition) return 0;

  for (const FmrExtraNeighbor& extra :
       neighbors.extras) {  // this edition has no place for them but free slots
    if (extra.minutia >= minutiae.count || extra.neighbor >= minutiae.count) continue;
    BdifFPMinutiaNeighbor& slot =
        neighbors.Of(extra.minutia)[KSizeType(arrangement.SlotOf(extra.minutia, extra.neighbor))];
    // An extra never displaces another neighbour. It may only fill a free slot or supply the count
    // where the same neighbour has none; the rest are dropped by Clear.
    if (slot.index < 0 || (slot.index == extra.neighbor && slot.ridgeCount == none.ridgeCount))
      slot = {{extra.neighbor, extra.ridgeCount}};
  }
  return neighbors.extras.Clear();
}

KResult FmrArrangeAllNeighbors(const FmrHolder& holder, FmrMinutiae& minutiae, bool isStrict) {
  K_TRY(FmrArrangeNeighbors(holder, minutiae, minutiae.fourNeighbors, isStrict));
  return FmrArrangeNeighbors(holder, minutiae, minutiae.eightNeighbors, isStrict);
}

KResult FmrArrangeAllNeighbors(FmrFingerView& view, const FMRecord* hRecord, bool isStrict) {
  FmrHolder holder;
  K_TRY(FmrFingerViewGetHolder(view, hRecord, &holder));
  return FmrArrangeAllNeighbors(holder, view.minutiae, isStrict);
}
