#include "biometrics/model/KFRecordStorage.h"

#include <algorithm>

#include "biometrics/model/KFBlockMap.h"
#include "biometrics/model/KFStoredRecord.h"

namespace {

using Bytes = std::span<const KUInt8>;

constexpr KSizeType minMagicSize = 3, minHeaderSize = 19;

const KFRecordVersion* VersionOf(KInt32 major) {
  static constexpr const KFRecordVersion* versions[] = {nullptr, &kfRecordVersion1, &kfRecordVersion2,
                                                        &kfRecordVersion3};
  return major < KInt32(std::size(versions)) ? versions[major] : nullptr;
}

struct Stored {
  Bytes data;
  KUInt8 major = 1, minor = 0;

  KSizeType Size() const {
    return major == 2 ? KFBytesAt<KUInt16>(&data[4]) : major == 3 ? KFBytesAt<KUInt32>(&data[4]) : 0;
  }
};

KResult Recognize(const void* pBuffer, KSizeType bufferSize, Stored* pStored) {
  K_NOT_NULL(pBuffer);
  const Bytes data(static_cast<const KUInt8*>(pBuffer), bufferSize);
  pStored->data = data;
  if (data.size() < minMagicSize) return KErrorReportW(keEndOfStream);
  if (std::ranges::equal(data.first(minMagicSize), kfRecordMagic)) {
    if (data.size() < minHeaderSize) return KErrorReportW(keEndOfStream);
    pStored->major = data[3] >> 4;
    pStored->minor = data[3] & 15;
    if (pStored->major != 2 && pStored->major != 3)
      return KErrorReportW(keFormat, u"Invalid KFRecord major version");
  }
  return VersionOf(pStored->major)->checkSize(data, pStored->minor);
}

KResult LoadInto(KFRecord& record, const void* pBuffer, KSizeType bufferSize, KUInt32 flags,
                 KSizeType* pSize) {
  Stored stored;
  K_TRY(Recognize(pBuffer, bufferSize, &stored));
  if (flags & KFR_DECODE_ON_DEMAND && stored.major != 1) {  // the buffer may be gone by then
    KListOf<KUInt8>& own = record.stored.bytes;
    K_TRY(own.AddRange(stored.data.first(std::min(stored.data.size(), stored.Size()))));
    stored.data = own.Span();
    K_TRY(VersionOf(stored.major)->checkSize(stored.data, stored.minor));
  }
  KFLoading loading{record, stored.data, flags, stored.minor};
  return VersionOf(stored.major)->load(loading, pSize);
}

KResult CheckConsistency(const KFRecord& record) {
  const KFImpressionType impressionType = record.impressionType;
  const bool isValid =
      (KFImpressionTypeIsValidFinger(impressionType) || KFImpressionTypeIsPalm(impressionType)) &&
      (KFPositionIsSingleFinger(record.position) || record.IsPalm()) &&
      KFPositionIsCompatibleWithImpressionType(record.position, impressionType) &&
      KFPatternClassIsValidForPosition(record.patternClass, record.position) &&
      KFSubRecordTypesAreAllowed(record.subRecordTypes, record.cbeffProductType) &&
      KEnumIsValid(record.minutiaFormat) && KEnumIsValid(record.ridgeCountsType);
  return isValid ? KResult(0) : KErrorReportW(keArgument);
}

KResult PackBlockMap(const KFRecord& record, KListOf<KUInt8>* pMap) {
  const KListOf<KUInt8>& grid = record.blockOrientations;
  if (grid.count == 0) return 0;
  KUInt16 size;
  K_TRY(pMap->SetCount(grid.count + 2));
  K_TRY(KFRecordPackBlockMap(record.blockOrientationsWidth, record.blockOrientationsHeight, grid.begin(),
                             pMap->begin(), &size));
  return pMap->SetCount(size);
}

// Whoever loads ridge counts without indexes finds the neighbours by the rule: so they have to be here.
KResult BringUpToDate(KFRecord& record) {
  K_TRY(KFRecordUpdate(&record));
  if (KFRidgeCountsTypeHasIndexes(record.ridgeCountsType)) return 0;
  for (const KRef<KFSubRecord>& subRecord : record.subRecords)
    if (!subRecord->areTiesCurrent) K_TRY(KFSubRecordResetMinutiaNeighbors(subRecord, false));
  return 0;
}

KResult SaveRecord(KFRecord& record, void* pBuffer, KSizeType bufferSize, KUInt32 flags, bool isSizeOnly,
                   KSizeType* pSize) {
  K_NOT_NULL(pSize);
  K_TRY(CheckConsistency(record));
  K_TRY(BringUpToDate(record));
  const KUInt32 asked = flags >> 28, major = asked ? asked : record.IsPalm() ? 3 : 2;
  const KFRecordVersion* pVersion = VersionOf(KInt32(major));
  if (!pVersion) return KErrorReportW(keArgument, u"flags specifies unknown version", u"flags");
  KFSaving saving{record, major, flags, KFMinutiaFormatWithout(record.minutiaFormat, flags),
                  flags & KFR_SKIP_RIDGE_COUNTS ? KFRidgeCountsType::None : record.ridgeCountsType};
  if (flags & KFR_SAVE_BLOCK_ORIENTATIONS && major != 3) K_TRY(PackBlockMap(record, &saving.blockMap));
  KInt64 size;
  K_TRY(pVersion->getSize(saving, &size));
  if (!isSizeOnly) {
    K_ARGUMENT(bufferSize >= KSizeType(size), bufferSize, keArgument, "is insufficient");
    KUInt8* const start = static_cast<KUInt8*>(pBuffer);
    KFByteWriter out{start};
    K_TRY(pVersion->save(saving, size, out));
    if (out.at != start + size) return KErrorReportW(keFailed);
  }
  *pSize = KSizeType(size);
  return 0;
}

}  // namespace

KResult KFRecord::GetSize(KUInt32 saveFlags, KSizeType* pSize) {
  return SaveRecord(*this, nullptr, 0, saveFlags, true, pSize);
}

KResult KFRecord::SaveToMemory(void* pBuffer, KSizeType bufferSize, KUInt32 saveFlags, KSizeType* pSize) {
  return SaveRecord(*this, pBuffer, bufferSize, saveFlags, false, pSize);
}

KResult KFRecordCreateFromMemory(const void* pBuffer, KSizeType bufferSize, KUInt32 flags, KSizeType* pSize,
                                 HKFRecord* phRecord) {
  KSizeType size = 0;
  if (pSize) *pSize = 0;
  K_NOT_NULL(phRecord);
  KRef<KFRecord> record;
  K_TRY(KFRecordCreateEx(false, 1, 1, 1, 1, flags, record.Out()));
  K_TRY(LoadInto(*record, pBuffer, bufferSize, flags, &size));
  if (pSize) *pSize = size;
  *phRecord = record.Detach();
  return 0;
}

KResult KFRecordReadFromMemory(HKFRecord hRecord, const void* pBuffer, KSizeType bufferSize, KUInt32 flags,
                               KSizeType* pSize) {
  K_NOT_NULL(hRecord);
  K_NOT_NULL(pBuffer);
  if (!(hRecord->flags & KFR_PACKED_NEIGHBORS)) return KErrorReportW(keInvalidOperation);
  KSizeType size = 0;
  if (pSize) *pSize = 0;
  K_TRY(KFRecordReset(hRecord));
  if (const KResult result = LoadInto(*hRecord, pBuffer, bufferSize, flags, &size); result < 0) {
    (void)KFRecordReset(hRecord);  // nothing of it stays
    return result;
  }
  if (pSize) *pSize = size;
  return 0;
}

KResult KFRecordGetFormatVersion(const void* pBuffer, KSizeType bufferSize, KUInt8* pMajor, KUInt8* pMinor) {
  Stored stored;
  K_TRY(Recognize(pBuffer, bufferSize, &stored));
  if (pMajor) *pMajor = stored.major;
  if (pMinor) *pMinor = stored.minor;
  return 0;
}

KResult KFRecordGetPositionFromMemory(const void* pBuffer, KSizeType bufferSize, KFPosition* pValue) {
  constexpr KSizeType offsets[] = {0, 0, 15, 11};
  Stored stored;
  K_TRY(Recognize(pBuffer, bufferSize, &stored));
  K_NOT_NULL(pValue);
  *pValue = stored.major == 1 ? KFPosition::Unknown : KFPosition(stored.data[offsets[stored.major]]);
  return 0;
}

KResult KFRecordGetSizeFromMemory(const void* pBuffer, KSizeType bufferSize, KSizeType* pValue) {
  Stored stored;
  K_TRY(Recognize(pBuffer, bufferSize, &stored));
  K_NOT_NULL(pValue);
  *pValue = stored.Size();
  return 0;
}
