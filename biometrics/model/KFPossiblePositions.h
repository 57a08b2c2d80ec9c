// The positions that a print may have when its own isn't sure. Records, samples and what was found in them
// list some; their operations for it are written as one line:
//
//   K_POSSIBLE_POSITIONS(KFRecord, hRecord)
//
// over the owner's `possiblePositions` and the `impressionType` that they go with.

#pragma once

#include "biometrics/model/KFPosition.h"
#include "core/services/lists/KCollection.h"

inline constexpr KInt32 kfMaxPossiblePositionCount = 255;

#define K_DECLARE_POSSIBLE_POSITIONS(Owner, hOwner)                                                  \
  KResult Owner##GetPossiblePositionCount(H##Owner hOwner, KInt32* pValue);                          \
  KResult Owner##GetPossiblePosition(H##Owner hOwner, KInt32 index, KFPosition* pValue);             \
  KResult Owner##GetPossiblePositions(H##Owner hOwner, KFPosition** parValues, KInt32* pValueCount); \
  KResult Owner##SetPossiblePosition(H##Owner hOwner, KInt32 index, KFPosition value);               \
  KResult Owner##AddPossiblePosition(H##Owner hOwner, KFPosition value, KInt32* pIndex = nullptr);   \
  KResult Owner##InsertPossiblePosition(H##Owner hOwner, KInt32 index, KFPosition value);            \
  KResult Owner##RemovePossiblePositionAt(H##Owner hOwner, KInt32 index);                            \
  KResult Owner##ClearPossiblePositions(H##Owner hOwner)

#define K_POSSIBLE_POSITIONS(Owner, hOwner)                                                           \
  KResult Owner##GetPossiblePositionCount(H##Owner hOwner, KInt32* pValue) {                          \
    K_GET(hOwner, possiblePositions.count, pValue);                                                   \
  }                                                                                                   \
  KResult Owner##GetPossiblePosition(H##Owner hOwner, KInt32 index, KFPosition* pValue) {             \
    K_NOT_NULL(hOwner);                                                                               \
    return KCollectionGet(hOwner->possiblePositions, index, pValue);                                  \
  }                                                                                                   \
  KResult Owner##GetPossiblePositions(H##Owner hOwner, KFPosition** parValues, KInt32* pValueCount) { \
    K_NOT_NULL(hOwner);                                                                               \
    return KCollectionToArray(hOwner->possiblePositions, parValues, pValueCount);                     \
  }                                                                                                   \
  KResult Owner##SetPossiblePosition(H##Owner hOwner, KInt32 index, KFPosition value) {               \
    K_NOT_NULL(hOwner);                                                                               \
    K_INDEX(index, hOwner->possiblePositions.count);                                                  \
    K_TRY(KFCheckPossiblePosition(value, hOwner->impressionType));                                    \
    hOwner->possiblePositions[index] = value;                                                         \
    return 0;                                                                                         \
  }                                                                                                   \
  KResult Owner##AddPossiblePosition(H##Owner hOwner, KFPosition value, KInt32* pIndex) {             \
    K_NOT_NULL(hOwner);                                                                               \
    const KInt32 index = hOwner->possiblePositions.count;                                             \
    K_TRY(Owner##InsertPossiblePosition(hOwner, index, value));                                       \
    if (pIndex) *pIndex = index;                                                                      \
    return 0;                                                                                         \
  }                                                                                                   \
  KResult Owner##InsertPossiblePosition(H##Owner hOwner, KInt32 index, KFPosition value) {            \
    K_NOT_NULL(hOwner);                                                                               \
    K_TRY(KFCheckPossiblePosition(value, hOwner->impressionType));                                    \
    if (hOwner->possiblePositions.count >= kfMaxPossiblePositionCount)                                \
      return KErrorReportW(keInvalidOperation);                                                       \
    return hOwner->possiblePositions.Insert(index, value);                                            \
  }                                                                                                   \
  KResult Owner##RemovePossiblePositionAt(H##Owner hOwner, KInt32 index) {                            \
    K_NOT_NULL(hOwner);                                                                               \
    return hOwner->possiblePositions.RemoveAt(index);                                                 \
  }                                                                                                   \
  KResult Owner##ClearPossiblePositions(H##Owner hOwner) {                                            \
    K_NOT_NULL(hOwner);                                                                               \
    return hOwner->possiblePositions.Clear();                                                         \
  }

// Their row among the collections of the owner's type.
#define K_POSSIBLE_POSITIONS_OF(Owner)                                                         \
  KCollectionOf<Owner##GetPossiblePositionCount, Owner##GetPossiblePosition, nullptr, nullptr, \
                KCollectionPut<Owner##SetPossiblePosition, Owner, KFPosition>,                 \
                KCollectionPut<Owner##InsertPossiblePosition, Owner, KFPosition>,              \
                Owner##RemovePossiblePositionAt, Owner##ClearPossiblePositions>(u"PossiblePositions")

inline KResult KFCheckPossiblePosition(KFPosition value, KFImpressionType impressionType) {
  K_ARGUMENT(KFPositionIsPrint(value, impressionType), value, keArgumentEnum, "is an invalid enum value");
  return 0;
}
