#include "biometrics/fingers/identification/KfmGalleryRecord.h"

#include <algorithm>
#include <cstring>

namespace {

KfmNeighborLevel LevelOf(KInt32 compression, const KfmTurboHeader& header, KInt32 subRecord) {
  const bool isWhole = subRecord == 0 || !(header.hasAll || header.isSynthetic);
  return KfmNeighborLevel(compression >= 5 ? compression - 3 : isWhole ? 1 : compression);
}

KResult Allocate(KSizeType size, KfmGalleryRecord* pRecord) {
  void* pData = nullptr;
  K_TRY(KMemoryAlloc(std::max<KSizeType>(size, 1), &pData));  // even a record without minutiae has data
  pRecord->data.reset(static_cast<KUInt8*>(pData));
  pRecord->dataSize = KInt32(size);
  return 0;
}

}  // namespace

void KfmGalleryRecord::Expand(KInt32 subRecord, KfmGallerySubRecord* pSubRecord) const {
  const KfmTurboHeader::SubRecord& sub = header.subRecords[subRecord];
  const KInt32 first = header.MinutiaCount(subRecord);
  if (!isCompressed) {
    const KfmTurboMinutia* minutiae = reinterpret_cast<const KfmTurboMinutia*>(data.get()) + first;
    return pSubRecord->Load({minutiae, sub.count}, sub.quality);
  }
  const KfmCompactMinutia* minutiae = reinterpret_cast<const KfmCompactMinutia*>(data.get());
  const KUInt8* pStream = reinterpret_cast<const KUInt8*>(minutiae + header.MinutiaCount());
  for (KInt32 i = 0; i < subRecord; i++) pStream += parts[i].streamSize;
  KfmExpandSubRecord({minutiae + first, sub.count}, pStream, parts[subRecord].level, sub.quality, pSubRecord);
}

KResult KfmGalleryRecord::Copy(KfmGalleryRecord* pCopy) const {
  KfmGalleryRecord copy;
  K_TRY(Allocate(KSizeType(dataSize), &copy));
  std::copy_n(data.get(), dataSize, copy.data.get());
  copy.header = header;
  copy.isCompressed = isCompressed;
  std::ranges::copy(parts, copy.parts);
  *pCopy = std::move(copy);
  return 0;
}

bool KfmKeepsRidgeCounts(const KFMatchingParams& params, const KfmTurboHeader& header, KInt32 subRecord) {
  const KInt32 compression = params.useNeighborSymmetryCompression;
  return compression == 0 || LevelOf(compression, header, subRecord) <= KfmNeighborLevel::RidgeCounts;
}

KResult KfmGalleryRecordCreate(const KFMatchingParams& params, const KfmTurboRecord& record,
                               KfmGalleryRecord* pGalleryRecord) {
  K_NOT_NULL(pGalleryRecord);
  const KInt32 compression = params.useNeighborSymmetryCompression;
  K_IN_RANGE(compression, 0, 7);
  KfmGalleryRecord created;
  created.header = record;
  created.isCompressed = compression != 0;
  if (!created.isCompressed) {
    const std::span<const KUInt8> bytes(reinterpret_cast<const KUInt8*>(record.minutiae.begin()),
                                        KSizeType(record.minutiae.count) * sizeof(KfmTurboMinutia));
    K_TRY(Allocate(bytes.size(), &created));
    std::ranges::copy(bytes, created.data.get());
    *pGalleryRecord = std::move(created);
    return 0;
  }
  KListOf<KfmTurboMinutia> minutiae;
  K_TRY(minutiae.CopyFrom(record.minutiae));
  KListOf<KUInt8> streams, stream;
  for (KInt32 i = 0; i < KFRecord::subRecordCount; i++) {
    const KSizeType first = KSizeType(record.MinutiaCount(i));
    const KfmNeighborLevel level = LevelOf(compression, record, i);
    K_TRY(SymmNeighsCompression(minutiae.Span().subspan(first, record.subRecords[i].count), level, &stream));
    K_TRY(streams.AddRange(stream.Span()));
    created.parts[i] = {level, KUInt16(stream.count)};
  }
  K_TRY(Allocate(KSizeType(minutiae.count) * sizeof(KfmCompactMinutia) + KSizeType(streams.count), &created));
  KUInt8* at = created.data.get();
  for (const KfmCompactMinutia& minutia : minutiae) {
    std::memcpy(at, &minutia, sizeof minutia);
    at += sizeof minutia;
  }
  std::ranges::copy(streams, at);
  *pGalleryRecord = std::move(created);
  return 0;
}
