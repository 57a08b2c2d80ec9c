#include "media/sound/KXiffWriter.h"

namespace {

constexpr KSizeType headSize = 8;

constexpr KMethod constructors[] = {KMethodOf<KXiffWriterCreate>(u"KXiffWriterCreate")};

KResult Grow(KXiffChunk& chunk, KSizeType length) {
  if (length > K_UINT_MAX - chunk.size) return KErrorReportW(keOverflow);
  chunk.size += KUInt32(length);
  return 0;
}

KResult WriteId(HKBinaryWriter hWriter, KUInt32 id) {
  return KBinaryWriterWriteUInt32(hWriter,
                                  KInByteOrder(KInByteOrder(id, KByteOrder::BigEndian), hWriter->byteOrder));
}

KResult Write(HKXiffWriter hWriter, const void* pBuffer, KSizeType length) {
  K_NOT_NULL(hWriter);
  if (hWriter->Current().groupType)
    return KErrorReportW(keInvalidOperation, u"Raw data writing to XIFF chunk group is not allowed");
  if (length > 0) K_NOT_NULL(pBuffer);
  K_TRY(Grow(hWriter->Current(), length));
  return KBinaryWriterWriteBytes(hWriter->writer, pBuffer, length);
}

template <class T>
KResult WriteNumber(HKXiffWriter hWriter, T value) {
  K_NOT_NULL(hWriter);
  const T stored = KInByteOrder(value, KXiffByteOrder(hWriter->xiffType));
  return Write(hWriter, &stored, sizeof stored);
}

}  // namespace

K_OBJECT_TYPE(KXiffWriter, KObject, .upperName = u"K_XIFF_Writer", .constructors = constructors)

KResult KXiffWriterCreate(HKStream hStream, KXiffType xiffType, KUInt32 groupType, KUInt32,
                          HKXiffWriter* phWriter) {
  K_NOT_NULL(hStream);
  K_VALID_ENUM(xiffType);
  K_NOT_NULL(phWriter);
  KRef<KXiffWriter> created;
  K_TRY(KCreate(created.Out()));
  created->xiffType = xiffType;
  K_TRY(KBinaryWriterCreate(hStream, KXiffByteOrder(xiffType), created->writer.Out()));
  K_TRY(created->Open(KXiffRootId(xiffType), groupType));
  *phWriter = created.Detach();
  return 0;
}

KResult KXiffWriter::Open(KUInt32 id, KUInt32 groupType) {
  if (chunks.count > 0) {
    K_TRY(Grow(Current(), headSize + isPadPending));
    if (isPadPending) K_TRY(KBinaryWriterWriteByte(writer, 0));
    isPadPending = false;
  }
  K_TRY(WriteId(writer, id));
  K_TRY(KBinaryWriterWriteUInt32(writer, 0));  // until its size is known
  K_TRY(chunks.Add({id, 0, groupType}));
  if (!groupType) return 0;
  K_TRY(Grow(Current(), sizeof groupType));
  return WriteId(writer, groupType);
}

KResult KXiffWriter::CloseCurrent() {
  const KXiffChunk closed = Current();
  K_TRY(chunks.RemoveAt(chunks.count - 1));
  isPadPending = closed.size & 1;
  const KInt64 distance = KInt64(closed.size) + KInt64(sizeof closed.size);
  K_TRY(KBinaryWriterSeek(writer, -distance, KSeekOrigin::Current));
  K_TRY(KBinaryWriterWriteUInt32(writer, closed.size));
  K_TRY(KBinaryWriterSeek(writer, closed.size, KSeekOrigin::Current));
  return chunks.count > 0 ? Grow(Current(), closed.size) : KResult(0);
}

KResult KXiffWriter::Close() {
  KResult result = 0;
  while (chunks.count > 0) KKeepFirst(result, CloseCurrent());
  if (writer && isPadPending) KKeepFirst(result, KBinaryWriterWriteByte(writer, 0));
  KKeepFirst(result, writer.Release());
  KKeepFirst(result, KObject::Close());
  return result;
}

KResult KXiffWriterOpenChunk(HKXiffWriter hWriter, KUInt32 chunkId) {
  K_NOT_NULL(hWriter);
  if (KXiffIsGroupId(hWriter->xiffType, chunkId))
    return KErrorReportW(keArgument, u"chunkId specified XIFF group chunk", u"chunkId");
  if (!hWriter->Current().groupType)
    return KErrorReportW(keInvalidOperation, u"Can not open subchunk in non-group XIFF chunk");
  return hWriter->Open(chunkId, 0);
}

KResult KXiffWriterCloseChunk(HKXiffWriter hWriter) {
  K_NOT_NULL(hWriter);
  if (hWriter->chunks.count == 1) return KErrorReportW(keInvalidOperation, u"Can not close root XIFF chunk");
  return hWriter->CloseCurrent();
}

KResult KXiffWriterWrite(HKXiffWriter hWriter, const void* pBuffer, KSizeType length) {
  return Write(hWriter, pBuffer, length);
}
KResult KXiffWriterWriteUInt16(HKXiffWriter hWriter, KUInt16 value) { return WriteNumber(hWriter, value); }
KResult KXiffWriterWriteUInt32(HKXiffWriter hWriter, KUInt32 value) { return WriteNumber(hWriter, value); }
