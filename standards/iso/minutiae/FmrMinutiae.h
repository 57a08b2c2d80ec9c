// Minutiae of an interchange record with all that counts them: ridge counts to their neighbours, and the
// values that this system adds for each. Insertion and removal keep everything in step.

#pragma once

#include <vector>

#include "biometrics/model/KFMinutiaOrder.h"
#include "core/services/lists/KList.h"
#include "standards/iso/common/BdifRecord.h"
#include "standards/iso/common/BdifValues.h"

struct FmrMinutia {
  KUInt16 x = 0, y = 0;
  BdifFPMinutiaType type = BdifFPMinutiaType::Unknown;
  KUInt8 angle = 0;  // 256 a turn, or 180
  KUInt8 quality = 0;

  bool operator==(const FmrMinutia&) const = default;
};
K_DECLARE_TYPE(FmrMinutia);

struct FmrCore : KFCore {
  bool operator==(const FmrCore&) const = default;
};
K_DECLARE_TYPE(FmrCore);
struct FmrDelta : KFDelta {
  bool operator==(const FmrDelta&) const = default;
};
K_DECLARE_TYPE(FmrDelta);

struct FmrExtraNeighbor {  // one whose slot is taken
  KInt32 minutia = 0, neighbor = 0;
  KUInt8 ridgeCount = 0;

  bool operator==(const FmrExtraNeighbor&) const = default;
};

struct FmrNeighbors {  // of all minutiae, in a slot for each direction
  KInt32 slotCount;    // 4 or 8 for each minutia
  KBoolean isPresent = false;
  KListOf<BdifFPMinutiaNeighbor> slots;
  KListOf<FmrExtraNeighbor> extras;  // of our own records

  std::span<BdifFPMinutiaNeighbor> Of(KInt32 minutiaIndex) const {
    return slots.Span().subspan(KSizeType(minutiaIndex * slotCount), KSizeType(slotCount));
  }
  KInt32 CountMinutiaeWithNeighbors() const;
  KResult SetPresent(bool value, KInt32 minutiaCount);  // without neighbours at first
  KResult InsertMinutia(KInt32 index);                  // for which there is room
  KResult Renumber(std::span<const KInt32> newIndexes, KUInt8 ridgeCountOfNone);  // -1: removed
  void Reorder(const FmrNeighbors& old, std::span<const KInt32> oldIndexes,
               std::span<const KInt32> newIndexes);

  // For the operations of a record that has them. Without ridge counts there are no slots.
  KResult GetCount(KInt32* pValue) const;
  KResult Get(KInt32 minutiaIndex, KInt32 index, KInt32 minutiaCount, BdifFPMinutiaNeighbor* pValue) const;
  KResult Set(KInt32 minutiaIndex, KInt32 index, KInt32 minutiaCount, const BdifFPMinutiaNeighbor* pValue);
  KResult GetAll(KInt32 minutiaIndex, KInt32 minutiaCount, BdifFPMinutiaNeighbor** parValues,
                 KInt32* pValueCount) const;

 private:
  KResult CheckSlot(KInt32 minutiaIndex, KInt32 index, KInt32 minutiaCount) const;
};

struct FmrMinutiaBytes {  // a value of each minutia, of our own records
  KBoolean isPresent = false;
  KListOf<KUInt8> values;
};

struct FmrMinutiae : KListOf<FmrMinutia> {
  FmrNeighbors fourNeighbors{4}, eightNeighbors{8};
  FmrMinutiaBytes curvatures, gs;

  KResult Insert(KInt32 index, const FmrMinutia& value);
  KResult RemoveAt(KInt32 index);
  KResult Remove(const std::vector<bool>& areRemoved, KUInt8 ridgeCountOfNone = 255);
  KResult Clear();
  KResult CopyFrom(const FmrMinutiae& other);
  KResult Sort(KFMinutiaOrder order);  // as those of our own records: by place, angle or centre

  KResult CheckUnique() const;  // no two at one place in one direction
  KResult RemoveDuplicates();
};

struct FmrFeatures {  // of a view, or of a finger on a card
  FmrMinutiae minutiae;
  KListOf<FmrCore> cores;
  KListOf<FmrDelta> deltas;
};
struct FmrHolder {     // of the features, as far as they depend on it
  const KWChar* name;  // in messages
  BdifEdition edition;
  KInt32 horzResolution = 0, vertResolution = 0;  // 0: they are equal
};

// The operations of an object that has such minutiae: the slots of one minutia, and whether there are any.
#define FMR_DECLARE_NEIGHBORS(Owner, hOwner, Item)                                              \
  KResult Owner##GetHas##Item##RidgeCounts(H##Owner hOwner, KBoolean* pValue);                  \
  KResult Owner##SetHas##Item##RidgeCounts(H##Owner hOwner, KBoolean value);                    \
  KResult Owner##GetMinutia##Item##Count(H##Owner hOwner, KInt32 minutiaIndex, KInt32* pValue); \
  KResult Owner##GetMinutia##Item(H##Owner hOwner, KInt32 minutiaIndex, KInt32 index,           \
                                  BdifFPMinutiaNeighbor* pValue);                               \
  KResult Owner##SetMinutia##Item(H##Owner hOwner, KInt32 minutiaIndex, KInt32 index,           \
                                  const BdifFPMinutiaNeighbor* pValue);                         \
  KResult Owner##GetMinutia##Item##s(H##Owner hOwner, KInt32 minutiaIndex,                      \
                                     BdifFPMinutiaNeighbor** parValues, KInt32* pValueCount)

#define FMR_NEIGHBORS(Owner, hOwner, Item, minutiae, neighbors)                                             \
  KResult Owner##GetHas##Item##RidgeCounts(H##Owner hOwner, KBoolean* pValue) {                             \
    K_GET(hOwner, minutiae.neighbors.isPresent, pValue);                                                    \
  }                                                                                                         \
  KResult Owner##SetHas##Item##RidgeCounts(H##Owner hOwner, KBoolean value) {                               \
    K_NOT_NULL(hOwner);                                                                                     \
    return hOwner->minutiae.neighbors.SetPresent(value, hOwner->minutiae.count);                            \
  }                                                                                                         \
  KResult Owner##GetMinutia##Item##Count(H##Owner hOwner, KInt32, KInt32* pValue) {                         \
    K_NOT_NULL(hOwner);                                                                                     \
    return hOwner->minutiae.neighbors.GetCount(pValue);                                                     \
  }                                                                                                         \
  KResult Owner##GetMinutia##Item(H##Owner hOwner, KInt32 minutiaIndex, KInt32 index,                       \
                                  BdifFPMinutiaNeighbor* pValue) {                                          \
    K_NOT_NULL(hOwner);                                                                                     \
    return hOwner->minutiae.neighbors.Get(minutiaIndex, index, hOwner->minutiae.count, pValue);             \
  }                                                                                                         \
  KResult Owner##SetMinutia##Item(H##Owner hOwner, KInt32 minutiaIndex, KInt32 index,                       \
                                  const BdifFPMinutiaNeighbor* pValue) {                                    \
    K_NOT_NULL(hOwner);                                                                                     \
    return hOwner->minutiae.neighbors.Set(minutiaIndex, index, hOwner->minutiae.count, pValue);             \
  }                                                                                                         \
  KResult Owner##GetMinutia##Item##s(H##Owner hOwner, KInt32 minutiaIndex,                                  \
                                     BdifFPMinutiaNeighbor** parValues, KInt32* pValueCount) {              \
    K_NOT_NULL(hOwner);                                                                                     \
    return hOwner->minutiae.neighbors.GetAll(minutiaIndex, hOwner->minutiae.count, parValues, pValueCount); \
  }
