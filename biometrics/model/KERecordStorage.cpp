#include "biometrics/model/KERecordStorage.h"

#include <algorithm>

#include "biometrics/model/KFBytes.h"
#include "core/object/KError.h"

namespace {

constexpr KUInt8 version = 0x11;
constexpr KSizeType headerSize = 16, blockHeadSize = 4, extensionHeadSize = 10;
constexpr KInt32 maxStoredBlockCount = 2;
constexpr char signature[] = "KER", extensionMark[] = "CN";  // no block of code is as wide as that

KUInt8 QualityAt(const KUInt8* pRecord) {
  const KUInt8 quality = pRecord[12];
  return (pRecord[3] & 15) == 0 ? KUInt8((quality * 40 + 51) / 102) : quality;  // at first it went up to 255
}

bool IsRecord(const KUInt8* p) { return std::memcmp(p, signature, 3) == 0; }
bool HasKnownVersion(const KUInt8* p) { return p[3] >> 4 == version >> 4; }
bool IsExtension(const KUInt8* p) { return std::memcmp(p, extensionMark, 2) == 0; }

KResult CheckHeader(const KUInt8* p, KSizeType bufferSize) {
  if (bufferSize < 3) return KErrorReportW(keEndOfStream);
  if (!IsRecord(p)) return KErrorReportW(keFormat, u"Invalid KERecord signature");
  if (bufferSize < headerSize) return KErrorReportW(keEndOfStream);
  if (!HasKnownVersion(p)) return KErrorReportW(keFormat, u"Incompatible KERecord major version");
  if (p[6] < headerSize)
    return KErrorReportW(keFormat, u"KERecord stored header size is less than minimal possible value");
  const KSizeType size = KFBytesAt<KUInt16>(p + 4);
  if (bufferSize < p[6] || bufferSize < size) return KErrorReportW(keEndOfStream);
  if (size < p[6]) return KErrorReportW(keFormat, u"KERecord stored size is less than expected");
  if (p[11] > KUInt8(KEPosition::Left))
    return KErrorReportW(keFormat, u"Invalid eye position stored in KERecord");
  return 0;
}

KResult ReadBlock(KFByteReader& in, KUInt32 flags, KERecordBlock* pBlock) {
  if (in.end - in.at < KSSizeType(blockHeadSize)) return KErrorReportW(keEndOfStream);
  const KUInt16 width = in.Get<KUInt16>(), height = in.Get<KUInt16>();
  const KInt64 size = KInt64(width) * height;
  if (in.end - in.at < size) return KErrorReportW(keEndOfStream);
  const KUInt8* const pData = in.Take(size);
  if (!(flags & KER_SHARES_BUFFER)) return pBlock->CopyFrom(pData, width, height);
  pBlock->width = width;
  pBlock->height = height;
  pBlock->data = pData;
  return 0;
}

bool IsCode(const KERecordBlock* arBlocks, KInt32 count) {
  if (count == 1) return KERecordBlockIsCompact(arBlocks[0]);
  return count == 0 || (KERecordBlockIsFull(arBlocks[0]) && KERecordBlockIsHalf(arBlocks[1]));
}

KResult ReadCode(KFByteReader& in, KInt32 storedCount, KUInt32 flags, KERecord& record) {
  KInt32 count = 0;
  while (count < std::min(storedCount, maxStoredBlockCount)) {
    if (in.end - in.at >= 2 && IsExtension(in.at)) break;
    KERecordBlock& block = record.blocks[count++];
    K_TRY(ReadBlock(in, flags, &block));
    if (count == 1 && block.Is(KECompactCode::width, KECompactCode::height)) break;
  }
  if (!IsCode(record.blocks, count)) return KErrorReportW(keFormat);
  record.blockCount = count;
  return 0;
}

KResult ReadExtension(KFByteReader& in, KERecord& record) {
  constexpr KSizeType leastSize = 7;  // up to the size of the head
  const KSizeType rest = KSizeType(in.end - in.at);
  if (rest < leastSize) return KErrorReportW(keEndOfStream);
  const KUInt8* const p = in.at;
  const KSizeType size = KFBytesAt<KUInt16>(p + 4);
  if (size < leastSize) return KErrorReportW(keFormat);
  if (rest < size) return KErrorReportW(keEndOfStream);
  in.Take(KInt64(size));
  if (!IsExtension(p)) return 0;
  if (size < extensionHeadSize) return KErrorReportW(keFormat);
  const KSizeType headSize = p[6], dataSize = KFBytesAt<KUInt16>(p + 8);
  if (headSize < extensionHeadSize || headSize + dataSize > size) return KErrorReportW(keFormat);
  return record.AddExtension(KFBytesAt<KUInt16>(p + 2), p[7], {p + headSize, dataSize});
}

KResult CheckPeek(const void* pValue, const void* pBuffer, KSizeType bufferSize) {
  K_NOT_NULL(pValue);
  K_NOT_NULL(pBuffer);
  const KUInt8* const p = static_cast<const KUInt8*>(pBuffer);
  if (bufferSize < 3) return KErrorReportW(keEndOfStream);
  if (!IsRecord(p)) return KErrorReportW(keFormat);
  if (bufferSize < headerSize) return KErrorReportW(keEndOfStream);
  return HasKnownVersion(p) ? KResult(0) : KErrorReportW(keFormat);
}

template <class T, class V>
KResult Peek(const void* pBuffer, KSizeType bufferSize, KSizeType at, V* pValue) {
  K_TRY(CheckPeek(pValue, pBuffer, bufferSize));
  *pValue = V(KFBytesAt<T>(static_cast<const KUInt8*>(pBuffer) + at));
  return 0;
}

}  // namespace

KResult KERecordWrite(HKERecord hRecord, void* pBuffer, KSizeType bufferSize, KUInt32, KBoolean sizeOnly,
                      KSizeType* pSize) {
  K_NOT_NULL(hRecord);
  if (bufferSize > 0) K_NOT_NULL(pBuffer);
  K_NOT_NULL(pSize);
  const KERecord& record = *hRecord;
  const std::span blocks(record.blocks, KSizeType(record.blockCount));
  const KInt32 count = record.blockCount + record.extensions.count;
  KSizeType size = headerSize;
  for (const KERecordBlock& block : blocks) size += blockHeadSize + block.Size();
  for (const KERecordExtension& e : record.extensions) size += extensionHeadSize + e.data->size;
  if (size > 0xFFFF || count > 0xFF) return KErrorReportW(keOverflow);
  *pSize = size;
  if (sizeOnly) return 0;
  K_ARGUMENT(bufferSize >= size, bufferSize, keArgument, "is insufficient");
  KFByteWriter out{static_cast<KUInt8*>(pBuffer)};
  for (KInt32 i = 0; i < 3; i++) out.Put<KUInt8>(KUInt8(signature[i]));
  out.Put<KUInt8>(version);
  out.Put<KUInt16>(KUInt16(size));
  out.Put<KUInt8>(headerSize);
  out.Put<KUInt16>(record.width);
  out.Put<KUInt16>(record.height);
  out.Put<KUInt8>(KUInt8(record.position));
  out.Put<KUInt8>(record.quality);
  out.Put<KUInt16>(record.cbeffProductType);
  out.Put<KUInt8>(KUInt8(count));
  for (const KERecordBlock& block : blocks) {
    out.Put<KUInt16>(block.width);
    out.Put<KUInt16>(block.height);
    out.Put({block.data, block.Size()});
  }
  for (const KERecordExtension& e : record.extensions) {
    const KUInt16 dataSize = KUInt16(e.data->size);
    for (KInt32 i = 0; i < 2; i++) out.Put<KUInt8>(KUInt8(extensionMark[i]));
    out.Put<KUInt16>(e.type);
    out.Put<KUInt16>(KUInt16(extensionHeadSize + dataSize));
    out.Put<KUInt8>(extensionHeadSize);
    out.Put<KUInt8>(e.format);
    out.Put<KUInt16>(dataSize);
    out.Put(KBufferBytes(e.data));
  }
  return 0;
}

KResult KERecordLoad(HKERecord hRecord, const void* pBuffer, KSizeType bufferSize, KUInt32 flags,
                     KSizeType* pSize) {
  if (pSize) *pSize = 0;
  K_NOT_NULL(hRecord);
  K_NOT_NULL(pBuffer);
  const KUInt8* const p = static_cast<const KUInt8*>(pBuffer);
  KERecord& record = *hRecord;
  record.blockCount = 0;  // should it fail
  record.hasMatchingSupplement = false;
  K_TRY(record.extensions.Clear());
  K_TRY(CheckHeader(p, bufferSize));
  const KSizeType size = KFBytesAt<KUInt16>(p + 4);
  record.width = KFBytesAt<KUInt16>(p + 7);
  record.height = KFBytesAt<KUInt16>(p + 9);
  record.position = KEPosition(p[11]);
  record.quality = QualityAt(p);
  record.cbeffProductType = KFBytesAt<KUInt16>(p + 13);
  KFByteReader in{p + p[6], p + size};
  K_TRY(ReadCode(in, p[15], flags, record));
  for (KInt32 i = record.blockCount; i < p[15]; i++)
    K_TRY(ReadExtension(in, record));  // what follows is skipped
  if (flags & KER_MIRRORED) K_TRY(KEIrisCodeMirror(hRecord));
  if (pSize) *pSize = size;
  return 0;
}

KResult KERecordCreateFromMemory(const void* pBuffer, KSizeType bufferSize, KUInt32 flags, KSizeType* pSize,
                                 HKERecord* phRecord) {
  if (pSize) *pSize = 0;
  K_NOT_NULL(phRecord);
  KRef<KERecord> record;
  K_TRY(KERecordCreate(1, 1, flags, record.Out()));
  K_TRY(KERecordLoad(record, pBuffer, bufferSize, flags, pSize));
  *phRecord = record.Detach();
  return 0;
}

KResult KERecordReadFromMemory(HKERecord hRecord, const void* pBuffer, KSizeType bufferSize, KUInt32 flags,
                               KSizeType* pSize) {
  K_NOT_NULL(hRecord);
  if (!(hRecord->flags & KER_RELOADABLE)) return KErrorReportW(keInvalidOperation);
  return KERecordLoad(hRecord, pBuffer, bufferSize, flags, pSize);
}

KResult KERecordGetWidthFromMemory(const void* pBuffer, KSizeType bufferSize, KUInt16* pValue) {
  return Peek<KUInt16>(pBuffer, bufferSize, 7, pValue);
}
KResult KERecordGetHeightFromMemory(const void* pBuffer, KSizeType bufferSize, KUInt16* pValue) {
  return Peek<KUInt16>(pBuffer, bufferSize, 9, pValue);
}
KResult KERecordGetPositionFromMemory(const void* pBuffer, KSizeType bufferSize, KEPosition* pValue) {
  return Peek<KUInt8>(pBuffer, bufferSize, 11, pValue);
}
KResult KERecordGetSizeFromMemory(const void* pBuffer, KSizeType bufferSize, KSizeType* pValue) {
  return Peek<KUInt16>(pBuffer, bufferSize, 4, pValue);
}
KResult KERecordGetQualityFromMemory(const void* pBuffer, KSizeType bufferSize, KUInt8* pValue) {
  K_TRY(CheckPeek(pValue, pBuffer, bufferSize));
  *pValue = QualityAt(static_cast<const KUInt8*>(pBuffer));
  return 0;
}
