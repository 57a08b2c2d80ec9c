// The lists of a record: what each accepts, and how it is reached.

#include "biometrics/model/KFRecord.h"

namespace {

constexpr KInt32 maxQualityBlockCount = 255;

KResult InvalidValue() { return KErrorReportW(keArgument, u"Value pValue points to is invalid", u"pValue"); }

KResult CheckRoom(KInt32 count, KInt32 maxCount, KInt32 replacedIndex) {
  return replacedIndex >= 0 || count < maxCount ? KResult(0) : KErrorReportW(keInvalidOperation);
}

template <auto points, class T>
KResult CheckPoint(HKFRecord hRecord, const T& value, KInt32 replacedIndex) {
  if (!hRecord->Accepts(value)) return InvalidValue();
  return CheckRoom((hRecord->*points).count, hRecord->MaxPointCount(), replacedIndex);
}

KResult CheckQualityBlock(HKFRecord hRecord, const KBiometricQualityBlock& value, KInt32 replacedIndex) {
  const KListOf<KBiometricQualityBlock>& blocks = hRecord->qualityBlocks;
  KBoolean isValid;
  K_TRY(KBiometricQualityBlockIsValid(&value, &isValid));
  if (!isValid) return InvalidValue();
  K_TRY(KBiometricQualityBlockCheckUnique(blocks.begin(), blocks.count, value, replacedIndex));
  return CheckRoom(blocks.count, maxQualityBlockCount, replacedIndex);
}

}  // namespace

K_COLLECTION(KFRecord, hRecord, Core, Cores, KFCore, hRecord->cores, (CheckPoint<&KFRecord::cores, KFCore>))
K_COLLECTION(KFRecord, hRecord, Delta, Deltas, KFDelta, hRecord->deltas,
             (CheckPoint<&KFRecord::deltas, KFDelta>))
K_COLLECTION(KFRecord, hRecord, DoubleCore, DoubleCores, KFDoubleCore, hRecord->doubleCores,
             (CheckPoint<&KFRecord::doubleCores, KFDoubleCore>))
K_COLLECTION(KFRecord, hRecord, QualityBlock, QualityBlocks, KBiometricQualityBlock, hRecord->qualityBlocks,
             CheckQualityBlock)

K_POSSIBLE_POSITIONS(KFRecord, hRecord)

// The minutiae that a record shows are those of its main sub-record.
#define K_MAIN(Operation, Parameters, ...)                                            \
  KResult KFRecord##Operation Parameters {                                            \
    K_NOT_NULL(hRecord);                                                              \
    K_TRY(KFSubRecordDecode(hRecord->subRecords[0]));                                 \
    return KFSubRecord##Operation(hRecord->subRecords[0] __VA_OPT__(, ) __VA_ARGS__); \
  }
K_MAIN(GetMinutiaCount, (HKFRecord hRecord, KInt32* pValue), pValue)
K_MAIN(GetMinutia, (HKFRecord hRecord, KInt32 index, KFMinutia* pValue), index, pValue)
K_MAIN(SetMinutia, (HKFRecord hRecord, KInt32 index, const KFMinutia* pValue), index, pValue)
K_MAIN(GetMinutiaCapacity, (HKFRecord hRecord, KInt32* pValue), pValue)
K_MAIN(SetMinutiaCapacity, (HKFRecord hRecord, KInt32 value), value)
K_MAIN(InsertMinutia, (HKFRecord hRecord, KInt32 index, const KFMinutia* pValue), index, pValue)
K_MAIN(RemoveMinutiaAt, (HKFRecord hRecord, KInt32 index), index)
K_MAIN(ClearMinutiae, (HKFRecord hRecord))
K_MAIN(GetMinutiaNeighborCount, (HKFRecord hRecord, KInt32 minutiaIndex, KInt32* pValue), minutiaIndex,
       pValue)
K_MAIN(GetMinutiaNeighbor, (HKFRecord hRecord, KInt32 minutiaIndex, KInt32 index, KFMinutiaNeighbor* pValue),
       minutiaIndex, index, pValue)
K_MAIN(SetMinutiaNeighbor,
       (HKFRecord hRecord, KInt32 minutiaIndex, KInt32 index, const KFMinutiaNeighbor* pValue), minutiaIndex,
       index, pValue)

KResult KFRecordGetMinutiae(HKFRecord hRecord, KFMinutia** parValues, KInt32* pValueCount) {
  K_NOT_NULL(hRecord);
  K_TRY(KFSubRecordDecode(hRecord->subRecords[0]));
  return KCollectionToArray(hRecord->subRecords[0]->minutiae, parValues, pValueCount);
}

KResult KFRecordAddMinutia(HKFRecord hRecord, const KFMinutia* pValue, KInt32* pIndex) {
  K_NOT_NULL(hRecord);
  K_TRY(KFSubRecordDecode(hRecord->subRecords[0]));
  const KInt32 index = hRecord->subRecords[0]->minutiae.count;
  K_TRY(KFRecordInsertMinutia(hRecord, index, pValue));
  if (pIndex) *pIndex = index;
  return 0;
}

KResult KFRecordGetMinutiaNeighbors(HKFRecord hRecord, KInt32 minutiaIndex, KFMinutiaNeighbor** parValues,
                                    KInt32* pValueCount) {
  K_NOT_NULL(hRecord);
  K_NOT_NULL(parValues);
  K_NOT_NULL(pValueCount);
  KFMinutiaNeighbor values[KFNeighbors::capacity];
  const KResult count =
      KFSubRecordGetMinutiaNeighbors(hRecord->subRecords[0], minutiaIndex, values, KFNeighbors::capacity);
  K_TRY(count);
  void* pValues = nullptr;
  K_TRY(KMemoryCopyValuesAlloc(sizeof values[0], nullptr, values, count, &pValues, pValueCount));
  *parValues = static_cast<KFMinutiaNeighbor*>(pValues);
  return 0;
}
