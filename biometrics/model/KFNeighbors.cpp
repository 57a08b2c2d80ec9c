#include "biometrics/model/KFNeighbors.h"

#include <algorithm>

#include "biometrics/model/KFRecord.h"
#include "biometrics/model/KFVector.h"

namespace {

constexpr KInt32 neighborDistanceLimit = 240, packedDistanceLimit = 255;
constexpr KInt32 sectorSlots = 8;  // what types with sectors use, whatever the entry's count

using Type = KFRidgeCountsType;

bool IsFree(Type type) { return type == Type::None || type == Type::Unspecified; }
bool IsPacked(const KFSubRecord& subRecord) { return subRecord.flags & KFR_PACKED_NEIGHBORS; }
KInt32 SlotsInUse(const KFNeighbors& entry) { return std::max(sectorSlots, entry.count); }

KResult EmptyTables(KFSubRecord& subRecord) {
  K_TRY(subRecord.neighbors.SetCount(subRecord.minutiae.count));
  std::ranges::fill(subRecord.neighbors, KFNeighbors{});
  subRecord.areTiesCurrent = true;
  return 0;
}

// Whether `minutia` at this distance takes the slot of a nearer or equally near neighbour. A slot without a
// distance was taken before and stays.
inline bool Takes(const KFMinutiaNeighbor& slot, KUInt32 distance, const KFMinutia& minutia,
                  const KFMinutia* minutiae) {
  const KUInt32 index = KUInt32(slot.index), slotDistance = index >> 16;  // 65535 when it is empty
  if (slotDistance != distance) return slotDistance > distance;
  const KFMinutia& neighbor = minutiae[index & 0xFFFF];
  return minutia.y != neighbor.y ? minutia.y < neighbor.y : minutia.x < neighbor.x;
}

void FindNeighbors(KFSubRecord& subRecord, KInt32 sectorCount) {
  const KInt32 shift = sectorCount == 8 ? 5 : 6;  // of an angle to its sector
  const KInt32 count = subRecord.minutiae.count;
  const KFMinutia* minutiae = subRecord.minutiae.begin();
  KFNeighbors* entries = subRecord.neighbors.begin();
  for (KInt32 i = 0; i < count; i++) entries[i].count = sectorCount;
  for (KInt32 i = 0; i < count; i++) {
    const KFMinutia& a = minutiae[i];
    for (KInt32 j = i + 1; j < count; j++) {
      const KFMinutia& b = minutiae[j];
      const KInt32 dx = b.x - a.x, dy = b.y - a.y;
      if (std::abs(dx) >= kfVectorLimit || std::abs(dy) >= kfVectorLimit) continue;
      const KFVector vector = kfVectors[std::abs(dy)][std::abs(dx)];
      const KUInt32 distance = vector.distance;
      if (distance == 0 || distance >= neighborDistanceLimit) continue;
      const KUInt8 direction = KFDirectionOf(dx, dy, vector.direction);
      // Of equally near neighbours the position of the later minutia decides, for both of them.
      KFMinutiaNeighbor& slotOfA = entries[i].slots[KUInt8(direction - a.angle) >> shift];
      if (Takes(slotOfA, distance, b, minutiae)) slotOfA.index = KInt32(distance << 16 | KUInt32(j));
      KFMinutiaNeighbor& slotOfB = entries[j].slots[KUInt8(direction - b.angle - 128) >> shift];
      if (Takes(slotOfB, distance, b, minutiae)) slotOfB.index = KInt32(distance << 16 | KUInt32(i));
    }
  }
  KFSubRecordUnpackNeighbors(&subRecord);
}

// Tables that came without neighbours, or without what packing adds to them.
KResult Complete(KFSubRecord& subRecord) {
  const Type type = subRecord.neighborsType;
  if (subRecord.record->ridgeCountsType == Type::None) {
    subRecord.areNeighborsCurrent = true;
  } else if (type == Type::FourNeighbors || type == Type::EightNeighbors) {
    K_TRY(KFSubRecordSetRidgeCountsType(&subRecord, type));
    KFSubRecordFillEmptyRidgeCounts(&subRecord);
  } else if (IsPacked(subRecord)) {
    KFSubRecordPackNeighbors(&subRecord);
    subRecord.areNeighborsCurrent = true;
  }
  return 0;
}

// Of the two neighbours that share a larger sector the nearer one stays.
void MergeEightToFour(KFSubRecord& subRecord) {
  if (!IsPacked(subRecord)) KFSubRecordPackNeighbors(&subRecord);
  const auto rank = [](const KFMinutiaNeighbor& slot) {
    return KFNeighborDistance(slot.index) << 16 | (slot.index & 0xFFFF);
  };
  for (KFNeighbors& entry : subRecord.neighbors) {
    for (KInt32 i = 0; i < 4; i++) {
      const KFMinutiaNeighbor &first = entry.slots[2 * i], &second = entry.slots[2 * i + 1];
      entry.slots[i] = rank(second) < rank(first) ? second : first;
    }
    std::fill(entry.slots + 4, entry.slots + 8, KFMinutiaNeighbor{});
    entry.count = 4;
  }
  subRecord.areTiesCurrent = false;
  if (!IsPacked(subRecord)) KFSubRecordUnpackNeighbors(&subRecord);
}

KResult Convert(KFSubRecord& subRecord, Type from, Type to) {
  const auto is = [=](Type f, Type t) { return from == f && to == t; };
  if (to == Type::None) return EmptyTables(subRecord);
  if (to == Type::Unspecified)
    return from == Type::None || subRecord.minutiae.count == 0 ? KResult(0) : KErrorReportW(keFailed);
  if (is(Type::FourNeighbors, Type::FourNeighborsWithIndexes) ||
      is(Type::EightNeighbors, Type::EightNeighborsWithIndexes))
    return 0;
  if (is(Type::EightNeighbors, Type::FourNeighbors) ||
      is(Type::EightNeighbors, Type::FourNeighborsWithIndexes) ||
      is(Type::EightNeighborsWithIndexes, Type::FourNeighborsWithIndexes)) {
    MergeEightToFour(subRecord);
    return 0;
  }
  return KFSubRecordResetMinutiaNeighbors(&subRecord, from == Type::None);
}

}  // namespace

KInt32 KFNeighborPack(const KFMinutia& minutia, const KFMinutia& neighbor, KInt32 index) {
  const KInt32 dx = std::abs(neighbor.x - minutia.x), dy = std::abs(neighbor.y - minutia.y);
  if (dx >= kfVectorLimit || dy >= kfVectorLimit) return -1;
  const KUInt32 distance = kfVectors[dy][dx].distance;
  if (distance >= packedDistanceLimit) return -1;
  return KInt32(KUInt32(KUInt8(neighbor.angle - minutia.angle)) << 24 | distance << 16 | KUInt32(index));
}

KInt32 KFRidgeCountsTypeGetSectorCount(KFRidgeCountsType value) {
  switch (value) {
    case Type::FourNeighbors:
    case Type::FourNeighborsWithIndexes:
      return 4;
    case Type::EightNeighbors:
    case Type::EightNeighborsWithIndexes:
      return 8;
    default:
      return 0;
  }
}

KResult KFSubRecordSetRidgeCountsType(HKFSubRecord hSubRecord, KFRidgeCountsType ridgeCountsType) {
  K_SUB_RECORD(hSubRecord);
  const KInt32 sectorCount = KFRidgeCountsTypeGetSectorCount(ridgeCountsType);
  K_ARGUMENT(sectorCount > 0, ridgeCountsType, keArgumentOutOfRange, "is out of range");
  if (hSubRecord->neighbors.count != hSubRecord->minutiae.count) return KErrorReportW(keInvalidOperation);
  if (IsPacked(*hSubRecord)) KFSubRecordUnpackNeighbors(hSubRecord);
  FindNeighbors(*hSubRecord, sectorCount);
  if (IsPacked(*hSubRecord)) KFSubRecordPackNeighbors(hSubRecord);
  hSubRecord->areNeighborsCurrent = true;
  hSubRecord->neighborsType = ridgeCountsType;
  return 0;
}

KResult KFSubRecordResetMinutiaNeighbors(HKFSubRecord hSubRecord, KBoolean discardRidgeCounts) {
  K_SUB_RECORD(hSubRecord);
  KListOf<KFNeighbors> old;
  if (!discardRidgeCounts) old = std::move(hSubRecord->neighbors);
  K_TRY(EmptyTables(*hSubRecord));
  const Type type = hSubRecord->record->ridgeCountsType;
  if (IsFree(type)) return 0;
  K_TRY(KFSubRecordSetRidgeCountsType(hSubRecord, type));
  for (KInt32 i = 0; i < old.count; i++)
    for (KFMinutiaNeighbor& slot : hSubRecord->neighbors[i].slots)
      for (KInt32 k = 0; k < old[i].count && slot.index != -1; k++)
        if (KFNeighborIndex(old[i].slots[k].index) == KFNeighborIndex(slot.index)) {
          slot.ridgeCount = old[i].slots[k].ridgeCount;
          break;
        }
  return 0;
}

KResult KFSubRecordUpdate(HKFSubRecord hSubRecord) {
  K_SUB_RECORD(hSubRecord);
  if (!hSubRecord->isDecoded) K_TRY(KFSubRecordDecode(hSubRecord));
  if (!hSubRecord->areNeighborsCurrent) K_TRY(Complete(*hSubRecord));
  const Type type = hSubRecord->record->ridgeCountsType;
  if (hSubRecord->neighborsType == type) return 0;
  K_TRY(Convert(*hSubRecord, hSubRecord->neighborsType, type));
  hSubRecord->neighborsType = type;
  return 0;
}

void KFSubRecordPackNeighbors(KFSubRecord* pSubRecord) {
  const KFMinutia* minutiae = pSubRecord->minutiae.begin();
  for (KInt32 i = 0; i < pSubRecord->neighbors.count; i++) {
    KFNeighbors& entry = pSubRecord->neighbors[i];
    for (KInt32 k = 0; k < SlotsInUse(entry); k++)
      if (KInt32& index = entry.slots[k].index; index != -1)
        index = KFNeighborPack(minutiae[i], minutiae[index], index);
  }
}

void KFSubRecordUnpackNeighbors(KFSubRecord* pSubRecord) {
  for (KFNeighbors& entry : pSubRecord->neighbors)
    for (KFMinutiaNeighbor& slot : entry.slots) slot.index = KFNeighborIndex(slot.index);
}

void KFSubRecordFillEmptyRidgeCounts(KFSubRecord* pSubRecord) {
  for (KFNeighbors& entry : pSubRecord->neighbors)
    for (KInt32 k = 0; k < sectorSlots; k++)
      if (entry.slots[k].index == -1) entry.slots[k].ridgeCount = 255;
}
