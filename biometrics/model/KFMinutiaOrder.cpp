#include "biometrics/model/KFMinutiaOrder.h"

#include <algorithm>

#include "core/object/KType.h"

namespace {

using Order = KFMinutiaOrder;
using Keys = std::pair<KInt32, KInt32>;

constexpr Order directions = Order::Ascending | Order::Descending;
constexpr Order kinds[] = {Order::CartesianXY, Order::CartesianYX, Order::Angle,
                           Order::Polar,       Order::Quality,     Order::Matching};

struct SortInfo {
  KInt32 first, second, index;

  auto operator<=>(const SortInfo&) const = default;
};
using SortInfos = KListOf<SortInfo>;

struct Center {  // of mass, of minutiae that come and go
  KInt64 count = 0, sumX = 0, sumY = 0;

  explicit Center(const KListOf<KFMinutia>& minutiae) : count(minutiae.count) {
    for (const KFMinutia& minutia : minutiae) sumX += minutia.x, sumY += minutia.y;
  }
  void Leave(const KFMinutia& minutia) { count--, sumX -= minutia.x, sumY -= minutia.y; }
  KInt32 X() const { return KInt32((count + 2 * sumX) / (2 * count)); }
  KInt32 Y() const { return KInt32((count + 2 * sumY) / (2 * count)); }
};

KInt32 SquaredDistance(const KFMinutia& minutia, KInt32 x, KInt32 y) {
  return (minutia.x - x) * (minutia.x - x) + (minutia.y - y) * (minutia.y - y);
}

// Sorts by two keys, which `keysOf` gives for a minutia and its squared distance from the centre.
template <class F>
KResult GetSortInfos(const KFSubRecord& subRecord, F keysOf, SortInfos* pInfos) {
  const KListOf<KFMinutia>& minutiae = subRecord.minutiae;
  K_TRY(pInfos->SetCount(minutiae.count));
  if (minutiae.count == 0) return 0;
  const Center center(minutiae);
  const KInt32 x = center.X(), y = center.Y();
  for (KInt32 i = 0; i < minutiae.count; i++) {
    const auto [first, second] = keysOf(minutiae[i], SquaredDistance(minutiae[i], x, y));
    (*pInfos)[i] = {first, second, i};
  }
  std::ranges::sort(*pInfos);
  return 0;
}

Keys KeysOf(Order kind, bool isDescending, const KFMinutia& minutia, KInt32 distance) {
  const auto directed = [=](KInt32 value, KInt32 last) { return isDescending ? last - value : value; };
  const KInt32 x = directed(minutia.x, K_INT_MAX), y = directed(minutia.y, K_INT_MAX);
  const KInt32 angle = directed(minutia.angle, 255);
  switch (kind) {
    case Order::CartesianXY:
      return {x, y};
    case Order::CartesianYX:
      return {y, x};
    case Order::Angle:
      return {angle, 0};
    case Order::Polar:
      return {directed(distance, K_INT_MAX), angle};
    case Order::Quality:
      return {directed(minutia.quality & 0x7F, 255), 0};
    default:
      return {KInt32(minutia.type), minutia.angle};
  }
}
Keys WorstAndFarthestFirst(const KFMinutia& minutia, KInt32 distance) {
  return {minutia.quality, K_INT_MAX - distance};
}

KResult Reorder(KFSubRecord& subRecord, const SortInfos& infos, KInt32* arIndices) {
  KListOf<KFMinutia> minutiae;
  KListOf<KFNeighbors> neighbors;
  KListOf<KInt32> newIndexes;
  K_TRY(minutiae.SetCount(infos.count));
  K_TRY(neighbors.SetCount(infos.count));
  K_TRY(newIndexes.SetCount(infos.count));
  for (KInt32 i = 0; i < infos.count; i++) {
    const KInt32 old = infos[i].index;
    minutiae[i] = subRecord.minutiae[old];
    neighbors[i] = subRecord.neighbors[old];
    newIndexes[old] = i;
    if (arIndices) arIndices[i] = old;
  }
  subRecord.minutiae = std::move(minutiae);
  subRecord.neighbors = std::move(neighbors);
  KFSubRecordRenumberNeighbors(subRecord, [&](KInt32 old) { return newIndexes[old]; });
  subRecord.areTiesCurrent = false;
  return 0;
}

KResult RemoveFirst(HKFSubRecord hSubRecord, const SortInfos& infos, KInt32 count) {
  KListOf<KInt32> areRemoved;
  K_TRY(areRemoved.SetCount(infos.count));
  for (KInt32 i = 0; i < count; i++) areRemoved[infos[i].index] = true;
  return KFSubRecordRemoveMinutiae(hSubRecord, areRemoved.begin());
}

#define K_TRUNCATION(hSubRecord, maximalCount) \
  K_SUB_RECORD(hSubRecord);                    \
  K_NOT_NEGATIVE(maximalCount);                \
  if (hSubRecord->minutiae.count <= maximalCount) return 0

}  // namespace

K_ENUM_TYPE(KFMinutiaOrder, .enumAlternativeOf = KFMinutiaOrder_AlternativeTypeOf)
K_ENUM_TYPE(KFMinutiaOrder_Alternative, .upperName = u"KFMinutiaOrder")
K_ENUM_TYPE(KFMinutiaTruncationAlgorithm, .upperName = u"KF_Minutia_Truncation_Algorithm")

bool KFMinutiaOrderIsValid(KFMinutiaOrder value) {
  if (value == Order::None || value == Order::Matching) return true;
  const Order direction = value & directions, kind = value & ~directions;
  return (direction == Order::Ascending || direction == Order::Descending) && kind != Order::Matching &&
         std::ranges::find(kinds, kind) != std::end(kinds);
}

KResult KFSubRecordGetMinutiaIndices(HKFSubRecord hSubRecord, KFMinutiaOrder order, KInt32* arIndices) {
  K_SUB_RECORD(hSubRecord);
  if (order == Order::None) return 0;
  const Order kind = order & ~directions;
  if (std::ranges::find(kinds, kind) == std::end(kinds)) return KErrorReportW(keNotImplemented);
  const auto keysOf = [=, isDescending = KHas(order, Order::Descending)](const KFMinutia& minutia,
                                                                         KInt32 distance) {
    return KeysOf(kind, isDescending, minutia, distance);
  };
  SortInfos infos;
  K_TRY(GetSortInfos(*hSubRecord, keysOf, &infos));
  return Reorder(*hSubRecord, infos, arIndices);
}

// One after the other the farthest goes, and the centre moves away from it.
KResult KFSubRecordTruncateConvexHull(HKFSubRecord hSubRecord, KInt32 maximalCount) {
  K_TRUNCATION(hSubRecord, maximalCount);
  const KListOf<KFMinutia>& minutiae = hSubRecord->minutiae;
  KListOf<KInt32> areRemoved;
  K_TRY(areRemoved.SetCount(minutiae.count));
  for (Center center(minutiae); center.count > maximalCount;) {
    const KInt32 x = center.X(), y = center.Y();
    KInt32 farthest = -1, farthestDistance = -1;
    for (KInt32 i = 0; i < minutiae.count; i++) {
      const KInt32 distance = SquaredDistance(minutiae[i], x, y);
      if (areRemoved[i] || distance <= farthestDistance) continue;
      farthest = i;
      farthestDistance = distance;
    }
    areRemoved[farthest] = true;
    center.Leave(minutiae[farthest]);
  }
  return KFSubRecordRemoveMinutiae(hSubRecord, areRemoved.begin());
}

KResult KFSubRecordTruncateCenterOfMass(HKFSubRecord hSubRecord, KInt32 maximalCount) {
  K_TRUNCATION(hSubRecord, maximalCount);
  SortInfos infos;
  const auto farthestFirst = [](const KFMinutia&, KInt32 distance) { return Keys{0, K_INT_MAX - distance}; };
  K_TRY(GetSortInfos(*hSubRecord, farthestFirst, &infos));
  return RemoveFirst(hSubRecord, infos, infos.count - maximalCount);
}

KResult KFSubRecordTruncateQualityAndCenterOfMass(HKFSubRecord hSubRecord, KInt32 maximalCount) {
  K_TRUNCATION(hSubRecord, maximalCount);
  SortInfos infos;
  K_TRY(GetSortInfos(*hSubRecord, WorstAndFarthestFirst, &infos));
  const KInt32 removedCount = infos.count - maximalCount;
  if (maximalCount > 0) {  // the cut may go through equals: type and angle decide between them
    const auto rank = [](const SortInfo& info) { return std::pair(info.first, info.second); };
    const auto equals = std::ranges::equal_range(infos, rank(infos[removedCount]), {}, rank);
    std::ranges::sort(equals, {}, [&](const SortInfo& info) {
      const KFMinutia& minutia = hSubRecord->minutiae[info.index];
      return SortInfo{KInt32(minutia.type), 255 - minutia.angle, info.index};
    });
  }
  return RemoveFirst(hSubRecord, infos, removedCount);
}

KResult KFSubRecordRemoveLowQualityMinutiae(HKFSubRecord hSubRecord, KInt32 minQuality, KInt32 minimalCount) {
  K_TRUNCATION(hSubRecord, minimalCount);
  SortInfos infos;
  const auto worstFirst = [](const KFMinutia& minutia, KInt32) { return Keys{minutia.quality & 0x7F, 0}; };
  K_TRY(GetSortInfos(*hSubRecord, worstFirst, &infos));
  const auto firstGood = std::ranges::lower_bound(infos, minQuality, {}, &SortInfo::first);
  const KInt32 badCount = KInt32(firstGood - infos.begin());
  return RemoveFirst(hSubRecord, infos, std::min(badCount, infos.count - minimalCount));
}
