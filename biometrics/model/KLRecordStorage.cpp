#include "biometrics/model/KLRecordStorage.h"

#include <algorithm>

#include "biometrics/model/KFBytes.h"
#include "biometrics/model/KLLevels.h"
#include "biometrics/model/KLStoredRecord.h"
#include "core/object/KError.h"

namespace {

constexpr KUInt8 version = 0x35;
constexpr KUInt16 blockVersion = 0x0100;  // of what is no vector
constexpr KSizeType headerSize = 32, featuresHeaderSize = 14, rectangleSize = 25, pointsHeaderSize = 13,
                    pointSize = 7;
constexpr KInt32 maxCount = 255;  // of sub-records, and of blocks

// ---- Writing ----

bool SavesLevels(const KLRecord& record) { return record.isCompact && record.templateSize == 0; }

// 0: it has no place in the record.
KSizeType SizeOf(const KLFeatureBlock& block, bool savesLevels) {
  const KSizeType count = KSizeType(block.count);
  if (!savesLevels) return featuresHeaderSize + count * sizeof(KSingle);
  return KLIsCompactable(block.Kind(), block.count) ? featuresHeaderSize + count / 2 : 0;
}

KSizeType SizeOfPoints(const KLRecord& record) {
  return record.featurePoints.count ? pointsHeaderSize + pointSize * KSizeType(record.featurePoints.count)
                                    : 0;
}

KInt32 SavedSubRecordCount(const KLRecord& record, KUInt32 flags) {
  return flags & KLR_FIRST_SUBRECORD_ONLY ? std::min(record.subRecordCount, 1) : record.subRecordCount;
}

KResult Measure(const KLRecord& record, KUInt32 flags, KSizeType* pSize, KInt32* pBlockCount) {
  KSizeType size = headerSize + KSizeType(SavedSubRecordCount(record, flags)) * record.templateSize;
  *pBlockCount = 0;
  const auto add = [&](KSizeType blockSize) {
    size += blockSize;
    *pBlockCount += blockSize > 0;
  };
  for (const KLFeatureBlock& block : record.featureBlocks) add(SizeOf(block, SavesLevels(record)));
  add(record.hasRectangle ? rectangleSize : 0);
  add(SizeOfPoints(record));
  if (size > K_UINT_MAX) return KErrorReportW(keOverflow);
  *pSize = size;
  return 0;
}

void PutBlockHead(KFByteWriter& out, const KAChar (&letters)[3], KUInt16 formatVersion, KSizeType size,
                  KSizeType blockHeaderSize) {
  out.Put<KUInt8>(KUInt8(letters[0]));
  out.Put<KUInt8>(KUInt8(letters[1]));
  out.Put<KUInt16>(formatVersion);
  out.Put<KUInt32>(KUInt32(size));
  out.Put<KUInt8>(KUInt8(blockHeaderSize));
}

void PutFeatures(KFByteWriter& out, const KLRecord& record, const KLFeatureBlock& block) {
  const bool savesLevels = SavesLevels(record);
  const KSizeType size = SizeOf(block, savesLevels);
  if (size == 0) return;
  PutBlockHead(out, savesLevels ? "CN" : "NN", block.formatVersion, size, featuresHeaderSize);
  out.Put<KUInt8>(block.modelMajor);
  out.Put<KInt32>(block.count);
  const std::span<const KSingle> values = record.Values(block);
  if (savesLevels)
    for (KSizeType i = 0; i < values.size(); i += 2)
      out.Put<KUInt8>(KUInt8(KLLevelOf(values[i]) << 4 | KLLevelOf(values[i + 1])));
  else
    out.Put({reinterpret_cast<const KUInt8*>(values.data()), values.size_bytes()});
}

void PutRectangle(KFByteWriter& out, const KRect& r) {
  PutBlockHead(out, "BB", blockVersion, rectangleSize, 9);
  for (const KInt32 value : {r.x, r.y, r.width, r.height}) out.Put<KInt32>(value);
}

void PutPoints(KFByteWriter& out, const KLRecord& record) {
  PutBlockHead(out, "FP", blockVersion, SizeOfPoints(record), pointsHeaderSize);
  out.Put<KInt32>(record.featurePoints.count);
  for (const KLFeaturePoint& point : record.featurePoints) {
    for (const KUInt16 value : {point.code, point.x, point.y}) out.Put<KUInt16>(value);
    out.Put<KUInt8>(point.confidence);
  }
}

// ---- Reading ----

KResult ReadFeatures(KLRecord& record, const KLStoredBlock& block) {
  const bool isCompact = block.content == KLStoredBlock::Compact;
  if (isCompact && !KLIsCompactable(block.Kind(), block.count)) return 0;
  const KInt32 offset = record.featureValues.count;
  if (block.count > K_INT_MAX - offset) return KErrorReportW(keOverflow);
  K_TRY(record.featureValues.SetCount(offset + block.count));
  K_TRY(record.featureBlocks.Add({block.formatVersion, block.modelMajor, block.count, offset}));
  KSingle* const values = record.featureValues.begin() + offset;
  if (isCompact)
    for (KInt32 i = 0; i < block.count; i++) values[i] = KLValueOfLevel(KLLevelAt(block.data, i));
  else if (block.count > 0)
    std::memcpy(values, block.data, KSizeType(block.count) * sizeof(KSingle));
  return 0;
}

KResult ReadPoints(KLRecord& record, const KLStoredBlock& block) {
  K_TRY(record.featurePoints.SetCount(block.count));
  const KUInt8* at = block.data;
  for (KLFeaturePoint& point : record.featurePoints) {
    point = {KFBytesAt<KUInt16>(at), KFBytesAt<KUInt16>(at + 2), KFBytesAt<KUInt16>(at + 4), at[6]};
    at += pointSize;
  }
  return 0;
}

KResult ReadBlock(KLRecord& record, const KLStoredBlock& block) {
  switch (block.content) {
    case KLStoredBlock::Plain:
    case KLStoredBlock::Compact:
      return ReadFeatures(record, block);
    case KLStoredBlock::Rectangle:
      record.hasRectangle = true;
      std::memcpy(&record.rectangle, block.data, sizeof record.rectangle);
      return 0;
    case KLStoredBlock::FeaturePoints:
      return ReadPoints(record, block);
    case KLStoredBlock::Other:
      return 0;
  }
  return 0;
}

KResult Read(KLRecord& record, const void* pBuffer, KSizeType bufferSize, KSizeType* pSize) {
  KLStoredRecord stored;
  K_TRY(KLStoredRecordOpen(pBuffer, bufferSize, &stored));
  const KUInt64 subRecordsSize = KUInt64(stored.subRecordCount) * stored.templateSize;
  if (subRecordsSize > K_INT_MAX) return KErrorReportW(keOverflow);
  record.subRecordCount = 0;
  K_TRY(record.subRecords.Clear());
  K_TRY(record.subRecords.AddRange({stored.subRecords, KSizeType(subRecordsSize)}));
  record.subRecordCount = stored.subRecordCount;
  record.templateSize = stored.templateSize;
  record.quality = stored.quality;
  record.formatByte = stored.formatByte;
  record.cbeffProductType = stored.cbeffProductType;
  record.eyeDistance = stored.eyeDistance;
  record.isCompact = record.hasRectangle = false;
  K_TRY(record.ClearFeatures());
  K_TRY(record.featurePoints.Clear());
  while (stored.blockCount > 0) {
    KLStoredBlock block;
    K_TRY(stored.TakeBlock(&block));
    K_TRY(ReadBlock(record, block));
  }
  record.isCompact = stored.isCompact;
  if (pSize) *pSize = stored.size;
  return 0;
}

}  // namespace

KResult KLRecordGetSize(HKLRecord hRecord, KUInt32 flags, KSizeType* pSize) {
  K_NOT_NULL(hRecord);
  K_NOT_NULL(pSize);
  KInt32 blockCount;
  return Measure(*hRecord, flags, pSize, &blockCount);
}

KResult KLRecordSaveToMemory(HKLRecord hRecord, void* pBuffer, KSizeType bufferSize, KUInt32 flags,
                             KSizeType* pSize) {
  K_NOT_NULL(hRecord);
  if (bufferSize > 0) K_NOT_NULL(pBuffer);
  K_NOT_NULL(pSize);
  const KLRecord& record = *hRecord;
  KSizeType size;
  KInt32 blockCount;
  K_TRY(Measure(record, flags, &size, &blockCount));
  const KInt32 subRecordCount = SavedSubRecordCount(record, flags);
  K_ARGUMENT(bufferSize >= size, bufferSize, keArgument, "is insufficient");
  if (blockCount > maxCount) return KErrorReportW(keFailed, u"Too many blocks of features");
  if (subRecordCount > maxCount) return KErrorReportW(keFailed, u"Too many subrecords");

  KFByteWriter out{static_cast<KUInt8*>(pBuffer)};
  for (const char c : {'K', 'L', 'R'}) out.Put<KUInt8>(KUInt8(c));
  out.Put<KUInt8>(version);
  out.Put<KUInt32>(KUInt32(size));
  out.Put<KUInt8>(headerSize);
  out.Put<KUInt8>(record.quality);
  out.Put<KUInt8>(KUInt8(subRecordCount));
  out.Put<KUInt8>(record.formatByte);
  out.Put<KUInt32>(record.templateSize);
  out.Put<KUInt16>(record.cbeffProductType);
  out.Put<KUInt16>(record.eyeDistance);
  out.at = std::fill_n(out.at, 10, KUInt8(0));
  out.Put<KUInt8>(KUInt8(blockCount));
  out.Put<KUInt8>(0);
  out.Put(record.subRecords.Span().first(KSizeType(subRecordCount) * record.templateSize));
  for (const KLFeatureBlock& block : record.featureBlocks) PutFeatures(out, record, block);
  if (record.hasRectangle) PutRectangle(out, record.rectangle);
  if (record.featurePoints.count > 0) PutPoints(out, record);
  *pSize = size;
  return 0;
}

KResult KLRecordCreateFromMemory(const void* pBuffer, KSizeType bufferSize, KUInt32 flags, KSizeType* pSize,
                                 HKLRecord* phRecord) {
  if (pSize) *pSize = 0;
  K_NOT_NULL(pBuffer);
  K_NOT_NULL(phRecord);
  KRef<KLRecord> record;
  K_TRY(KLRecordCreateEx(flags, record.Out()));
  K_TRY(Read(*record, pBuffer, bufferSize, pSize));
  *phRecord = record.Detach();
  return 0;
}

KResult KLRecordReadFromMemory(HKLRecord hRecord, const void* pBuffer, KSizeType bufferSize, KUInt32,
                               KSizeType* pSize) {
  if (pSize) *pSize = 0;
  K_NOT_NULL(hRecord);
  K_NOT_NULL(pBuffer);
  if (!(hRecord->flags & KLR_RELOADABLE)) return KErrorReportW(keInvalidOperation);
  return Read(*hRecord, pBuffer, bufferSize, pSize);
}

KResult KLRecordCheckHeader(const void* pBuffer, KSizeType bufferSize, KUInt8* pMajor, KUInt8* pMinor) {
  K_NOT_NULL(pBuffer);
  const KUInt8* const p = static_cast<const KUInt8*>(pBuffer);
  if (bufferSize < 3) return KErrorReportW(keEndOfStream);
  if (std::memcmp(p, "KLR", 3) != 0) return KErrorReportW(keFormat);
  if (bufferSize < KLStoredRecord::minHeaderSize) return KErrorReportW(keEndOfStream);
  if (p[3] >> 4 != KLStoredRecord::majorVersion) return KErrorReportW(keFormat);
  if (pMajor) *pMajor = p[3] >> 4;
  if (pMinor) *pMinor = p[3] & 15;
  return 0;
}

KResult KLRecordGetSizeFromMemory(const void* pBuffer, KSizeType bufferSize, KSizeType* pValue) {
  K_TRY(KLRecordCheckHeader(pBuffer, bufferSize, nullptr, nullptr));
  K_NOT_NULL(pValue);
  *pValue = KFBytesAt<KUInt32>(static_cast<const KUInt8*>(pBuffer) + 4);
  return 0;
}

KResult KLRecordGetQualityFromMemory(const void* pBuffer, KSizeType bufferSize, KUInt8* pValue) {
  KUInt8 minor;
  K_TRY(KLRecordCheckHeader(pBuffer, bufferSize, nullptr, &minor));
  K_NOT_NULL(pValue);
  *pValue = minor == 0 ? kbqFailed : static_cast<const KUInt8*>(pBuffer)[9];  // the first version has none
  return 0;
}

KResult KLRecordGetEyeDistanceFromMemory(const void* pBuffer, KSizeType bufferSize, KUInt16* pValue) {
  constexpr KSizeType place = 18;
  KUInt8 minor;
  K_TRY(KLRecordCheckHeader(pBuffer, bufferSize, nullptr, &minor));
  K_NOT_NULL(pValue);
  *pValue = 0;
  if (minor < 3) return 0;
  if (bufferSize < place + sizeof *pValue) return KErrorReportW(keEndOfStream);
  *pValue = KFBytesAt<KUInt16>(static_cast<const KUInt8*>(pBuffer) + place);
  return 0;
}
