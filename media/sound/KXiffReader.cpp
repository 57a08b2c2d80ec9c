#include "media/sound/KXiffReader.h"

namespace {

constexpr KSizeType headSize = 8, idSize = 4;

constexpr KMethod constructors[] = {KMethodOf<KXiffReaderCreate>(u"KXiffReaderCreate")};

KResult ReadId(HKBinaryReader hReader, KUInt32* pValue) {
  K_TRY(KBinaryReaderReadBytes(hReader, pValue, sizeof *pValue, true, nullptr));
  *pValue = KInByteOrder(*pValue, KByteOrder::BigEndian);
  return 0;
}

KResult Take(KXiffReader::OpenChunk& chunk, KSizeType length) {
  if (length > chunk.remaining) return KErrorReportW(keFormat, u"XIFF chunk size is less than expected");
  chunk.remaining -= KUInt32(length);
  return 0;
}

KResult CheckHasData(HKXiffReader hReader) {
  K_NOT_NULL(hReader);
  if (hReader->Current().groupType)
    return KErrorReportW(keInvalidOperation, u"Raw data reading from XIFF chunk group is not allowed");
  return 0;
}

template <class T>
KResult ReadNumber(HKXiffReader hReader, T* pValue) {
  K_TRY(CheckHasData(hReader));
  K_NOT_NULL(pValue);
  K_TRY(Take(hReader->Current(), sizeof *pValue));
  return KBinaryReaderReadNumber(hReader->reader, pValue);
}

}  // namespace

K_OBJECT_TYPE(KXiffReader, KObject, .upperName = u"K_XIFF_Reader", .constructors = constructors)

KResult KXiffReaderCreate(HKStream hStream, KUInt32, HKXiffReader* phReader) {
  K_NOT_NULL(hStream);
  K_NOT_NULL(phReader);
  KRef<KXiffReader> created;
  K_TRY(KCreate(created.Out()));
  K_TRY(KBinaryReaderCreate(hStream, KByteOrder::LittleEndian, created->reader.Out()));
  KXiffReader::OpenChunk root;
  K_TRY(ReadId(created->reader, &root.id));
  if (root.id != KXiffRootId(KXiffType::Iff) && root.id != KXiffRootId(KXiffType::Riff))
    return KErrorReportW(keFormat, u"Unknown XIFF type");
  created->xiffType = root.id == KXiffRootId(KXiffType::Iff) ? KXiffType::Iff : KXiffType::Riff;
  created->reader->byteOrder = KXiffByteOrder(created->xiffType);
  K_TRY(created->ReadHead(&root));
  *phReader = created.Detach();
  return 0;
}

// What follows the identifier. The chunk becomes the current one.
KResult KXiffReader::ReadHead(OpenChunk* pChunk) {
  K_TRY(KBinaryReaderReadUInt32(reader, &pChunk->size));
  pChunk->remaining = pChunk->size;
  if (chunks.count > 0 && pChunk->size > Current().remaining)
    return KErrorReportW(keFormat, u"XIFF chunk size is less than expected");
  if (KXiffIsGroupId(xiffType, pChunk->id)) {
    K_TRY(Take(*pChunk, idSize));
    K_TRY(ReadId(reader, &pChunk->groupType));
  }
  return chunks.Add(*pChunk);
}

KResult KXiffReaderGetChunkId(HKXiffReader hReader, KUInt32* pValue) { K_GET(hReader, Current().id, pValue); }
KResult KXiffReaderGetChunkSize(HKXiffReader hReader, KUInt32* pValue) {
  K_GET(hReader, Current().size, pValue);
}
KResult KXiffReaderGetGroupType(HKXiffReader hReader, KUInt32* pValue) {
  K_GET(hReader, Current().groupType, pValue);
}

KResult KXiffReaderReadSubchunk(HKXiffReader hReader, KBoolean* pIsRead) {
  K_NOT_NULL(hReader);
  K_NOT_NULL(pIsRead);
  *pIsRead = false;
  KXiffReader::OpenChunk& group = hReader->Current();
  if (!group.groupType)
    return KErrorReportW(keInvalidOperation, u"Can not open subchunk in non-group XIFF chunk");
  if (hReader->isPadPending && group.remaining > 0) {
    KUInt8 pad;
    K_TRY(KBinaryReaderReadByte(hReader->reader, &pad));
    K_TRY(Take(group, sizeof pad));
    hReader->isPadPending = false;
  }
  if (group.remaining == 0) return 0;
  K_TRY(Take(group, headSize));
  KXiffReader::OpenChunk chunk;
  K_TRY(ReadId(hReader->reader, &chunk.id));
  K_TRY(hReader->ReadHead(&chunk));
  *pIsRead = true;
  return 0;
}

KResult KXiffReaderCloseChunk(HKXiffReader hReader) {
  K_NOT_NULL(hReader);
  if (hReader->chunks.count == 1) return KErrorReportW(keInvalidOperation, u"Can not close root XIFF chunk");
  const KXiffReader::OpenChunk closed = hReader->Current();
  if (closed.remaining > 0) K_TRY(KBinaryReaderSeek(hReader->reader, closed.remaining, KSeekOrigin::Current));
  K_TRY(hReader->chunks.RemoveAt(hReader->chunks.count - 1));
  hReader->isPadPending = closed.size & 1;
  return Take(hReader->Current(), closed.size);
}

KResult KXiffReaderRead(HKXiffReader hReader, void* pBuffer, KSizeType length) {
  K_TRY(CheckHasData(hReader));
  if (length > 0) K_NOT_NULL(pBuffer);
  K_TRY(Take(hReader->Current(), length));
  return KBinaryReaderReadBytes(hReader->reader, pBuffer, length, true, nullptr);
}

KResult KXiffReaderReadNewBuffer(HKXiffReader hReader, KSizeType length, KBuffer** phBuffer) {
  K_TRY(CheckHasData(hReader));
  K_TRY(Take(hReader->Current(), length));
  return KBinaryReaderReadNewBuffer(hReader->reader, length, true, phBuffer);
}

KResult KXiffReaderReadUInt16(HKXiffReader hReader, KUInt16* pValue) { return ReadNumber(hReader, pValue); }
KResult KXiffReaderReadUInt32(HKXiffReader hReader, KUInt32* pValue) { return ReadNumber(hReader, pValue); }
