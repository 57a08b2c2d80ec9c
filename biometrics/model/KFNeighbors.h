// The neighbours of a minutia: the nearest other minutia in each of 4 or 8 sectors around it, counted from
// its own direction. Records without indexes store only the ridge counts and find the neighbours again when
// they are loaded, so that every tie and limit of the rule is part of the stored format.

#pragma once

#include "biometrics/model/KFTypes.h"

struct KFSubRecord;
using HKFSubRecord = KFSubRecord*;

struct KFNeighbors {
  static constexpr KInt32 capacity = 16;

  KInt32 count = 0;
  KFMinutiaNeighbor slots[capacity];

  bool operator==(const KFNeighbors&) const = default;
};
static_assert(sizeof(KFNeighbors) == 132);

// Records for matching keep slots packed: the index in bits 0 to 15, the distance in bits 16 to 23, and the
// neighbour's angle less the minutia's own in bits 24 to 31. An empty slot is -1 in both forms.
constexpr KInt32 KFNeighborIndex(KInt32 slotIndex) { return slotIndex == -1 ? -1 : slotIndex & 0xFFFF; }
constexpr KUInt8 KFNeighborDistance(KInt32 slotIndex) { return KUInt8(slotIndex >> 16); }
constexpr KUInt8 KFNeighborAngle(KInt32 slotIndex) { return KUInt8(slotIndex >> 24); }
KInt32 KFNeighborPack(const KFMinutia& minutia, const KFMinutia& neighbor, KInt32 index);  // -1: too far

KInt32 KFRidgeCountsTypeGetSectorCount(KFRidgeCountsType value);  // 4, 8, or 0 when there are no sectors
constexpr bool KFRidgeCountsTypeHasIndexes(KFRidgeCountsType value) { return KInt32(value) & 4; }

// Finds the neighbours for the type. Slots that name a neighbour keep it, ridge counts are not touched.
KResult KFSubRecordSetRidgeCountsType(HKFSubRecord hSubRecord, KFRidgeCountsType ridgeCountsType);

// Finds all neighbours anew, for the record's type. Those that are neighbours still keep their ridge count.
KResult KFSubRecordResetMinutiaNeighbors(HKFSubRecord hSubRecord, KBoolean discardRidgeCounts);

// Makes the tables what the record's type says. Whoever reads neighbours calls it first.
KResult KFSubRecordUpdate(HKFSubRecord hSubRecord);

KResult KFSubRecordEmptyNeighbors(KFSubRecord* pSubRecord);  // one empty entry for each minutia
void KFSubRecordPackNeighbors(KFSubRecord* pSubRecord);
void KFSubRecordUnpackNeighbors(KFSubRecord* pSubRecord);
void KFSubRecordFillEmptyRidgeCounts(KFSubRecord* pSubRecord);
