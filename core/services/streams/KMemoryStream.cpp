#include "core/services/streams/KMemoryStream.h"

#include <algorithm>

#include "core/object/KType.h"

namespace {

constexpr KMember properties[] = {
    KPropertyOf<KMemoryStreamGetCapacity, KMemoryStreamSetCapacity>(u"Capacity"),
    KPropertyOf<KMemoryStreamGetPositionPtr, KMemoryStreamSetPositionPtr>(u"PositionPtr"),
};
constexpr KMethod methods[] = {KMethodOf<KMemoryStreamCreate>(u"Create")};

KUInt8* BytesOf(const KMemoryStream& stream) { return KBufferBytes(stream.buffer).data(); }

KResult Create(HKBuffer hBuffer, KFileAccess access, KBoolean exposable, HKMemoryStream* phStream) {
  KRef<KMemoryStream> stream;
  K_TRY(KCreate(stream.Out()));
  K_TRY(KStreamInitCapabilities(stream, KFileAccessHas(access, KFileAccess::Read),
                                KFileAccessHas(access, KFileAccess::Write), true));
  stream->buffer = hBuffer;
  stream->isExposable = exposable;
  *phStream = stream.Detach();
  return 0;
}

// Room for that many bytes; the length stays.
KResult Reserve(HKMemoryStream hStream, KInt64 size) {
  if (size > KInt64(K_MAX_BLOCK_SIZE)) return KErrorReportW(keOverflow);
  const KSizeType capacity = KBufferBytes(hStream->buffer).size();
  if (KSizeType(size) <= capacity) return 0;
  constexpr KSizeType step = 256;
  const KSizeType rounded = (KSizeType(size) + step - 1) / step * step;
  return KMemoryStreamSetCapacity(hStream, std::min(K_MAX_BLOCK_SIZE, std::max(rounded, 2 * capacity)));
}

KResult WriteBytes(HKMemoryStream hStream, const void* pData, KSizeType size, const KWChar* beyondEnd) {
  K_TRY(hStream->CheckCanWrite());
  if (hStream->position > hStream->length) return KErrorReportW(keIO, beyondEnd);
  if (size > K_MAX_BLOCK_SIZE) return KErrorReportW(keOverflow);
  const KInt64 end = hStream->position + KInt64(size);
  K_TRY(Reserve(hStream, end));
  if (size > 0) std::memcpy(BytesOf(*hStream) + hStream->position, pData, size);
  hStream->position = end;
  hStream->length = std::max(hStream->length, end);
  return 0;
}

}  // namespace

K_OBJECT_TYPE(KMemoryStream, KStream, .methods = methods, .properties = properties)

KResult KMemoryStreamCreate(HKMemoryStream* phStream) { return KMemoryStreamCreateWithCapacity(0, phStream); }

KResult KMemoryStreamCreateWithCapacity(KSizeType capacity, HKMemoryStream* phStream) {
  K_NOT_NULL(phStream);
  KRef<KBuffer> buffer;
  K_TRY(KBufferCreate(capacity, buffer.Out()));
  K_TRY(Create(buffer, KFileAccess::ReadWrite, true, phStream));
  (*phStream)->isGrowable = true;
  return 0;
}

KResult KMemoryStreamCreateFromBuffer(HKBuffer hBuffer, KFileAccess access, KBoolean exposable,
                                      HKMemoryStream* phStream) {
  K_NOT_NULL(hBuffer);
  K_VALID_ENUM(access);
  K_NOT_NULL(phStream);
  K_TRY(Create(hBuffer, access, exposable, phStream));
  (*phStream)->length = KInt64(KBufferBytes(hBuffer).size());
  return 0;
}

KResult KMemoryStreamCreateFromMemory(void* pMemory, KSizeType size, KFileAccess access, KBoolean exposable,
                                      HKMemoryStream* phStream) {
  KRef<KBuffer> buffer;
  K_TRY(KBufferCreateFromPtr(pMemory, size, KMemoryType::None, buffer.Out()));
  return KMemoryStreamCreateFromBuffer(buffer, access, exposable, phStream);
}

KResult KMemoryStreamGetBuffer(HKMemoryStream hStream, HKBuffer* phValue) {
  K_NOT_NULL(hStream);
  K_NOT_NULL(phValue);
  if (!hStream->isExposable)
    return KErrorReportW(keInvalidOperation, u"KMemoryStream buffer is not exposable");
  K_TRY(KBufferCreateSubBuffer(hStream->buffer, 0, KSizeType(hStream->length), phValue));
  hStream->isHandedOut = true;
  return 0;
}

KResult KMemoryStreamGetCapacity(HKMemoryStream hStream, KSizeType* pValue) {
  K_NOT_NULL(hStream);
  return KBufferGetSize(hStream->buffer, pValue);
}

KResult KMemoryStreamSetCapacity(HKMemoryStream hStream, KSizeType value) {
  K_NOT_NULL(hStream);
  if (value == KBufferBytes(hStream->buffer).size()) return 0;
  K_ARGUMENT(value >= KSizeType(hStream->length), value, keArgumentOutOfRange,
             "is less than KMemoryStream length");
  if (!hStream->isGrowable)
    return KErrorReportW(keInvalidOperation, u"KMemoryStream capacity can not be changed");
  if (!hStream->isHandedOut) return KBufferSetSize(hStream->buffer, value);
  KRef<KBuffer> buffer;
  K_TRY(KBufferCreate(value, buffer.Out()));
  K_TRY(KBufferCopy(hStream->buffer, 0, buffer, 0, KSizeType(hStream->length)));
  hStream->buffer = std::move(buffer);
  hStream->isHandedOut = false;
  return 0;
}

KResult KMemoryStreamGetPositionPtr(HKMemoryStream hStream, void** pValue) {
  K_NOT_NULL(hStream);
  K_NOT_NULL(pValue);
  *pValue = BytesOf(*hStream) + hStream->position;
  return 0;
}

KResult KMemoryStreamSetPositionPtr(HKMemoryStream hStream, void* value) {
  K_NOT_NULL(hStream);
  const auto distance =
      reinterpret_cast<std::intptr_t>(value) - reinterpret_cast<std::intptr_t>(BytesOf(*hStream));
  if (distance < 0)
    return KErrorReportW(keIO, u"Can not set position pointer before the start of the KMemoryStream");
  hStream->position = distance;
  return 0;
}

KResult KMemoryStream::Flush() { return 0; }
KResult KMemoryStream::GetLength(KInt64* pValue) { K_GET(this, length, pValue); }
KResult KMemoryStream::GetPosition(KInt64* pValue) { K_GET(this, position, pValue); }

KResult KMemoryStream::SetPosition(KInt64 value) {
  K_NOT_NEGATIVE(value);
  position = value;
  return 0;
}

KResult KMemoryStream::Seek(KInt64 offset, KSeekOrigin origin) {
  K_VALID_ENUM(origin);
  KInt64 target;
  K_TRY(SeekTarget(offset, origin, &target));
  if (target < 0) return KErrorReportW(keIO, u"Can not seek before the start of the KMemoryStream");
  position = target;
  return 0;
}

KResult KMemoryStream::Read(void* pBuffer, KSizeType bufferSize, KSizeType* pSizeRead) {
  K_TRY(CheckCanRead());
  K_NOT_NULL(pSizeRead);
  if (bufferSize > 0) K_NOT_NULL(pBuffer);
  const KSizeType left = position < length ? KSizeType(length - position) : 0;
  *pSizeRead = std::min(bufferSize, left);
  if (*pSizeRead > 0) std::memcpy(pBuffer, BytesOf(*this) + position, *pSizeRead);
  position += KInt64(*pSizeRead);
  return 0;
}

KResult KMemoryStream::ReadByte(KInt32* pValue) {
  K_TRY(CheckCanRead());
  K_NOT_NULL(pValue);
  *pValue = position < length ? BytesOf(*this)[position++] : -1;
  return 0;
}

KResult KMemoryStream::SetLength(KInt64 value) {
  K_TRY(CheckCanWrite());
  K_NOT_NEGATIVE(value);
  K_TRY(Reserve(this, value));
  if (value > length) std::memset(BytesOf(*this) + length, 0, KSizeType(value - length));
  length = value;
  return 0;
}

KResult KMemoryStream::Write(const void* pBuffer, KSizeType bufferSize) {
  if (bufferSize > 0) K_NOT_NULL(pBuffer);
  return WriteBytes(this, pBuffer, bufferSize, u"Can not write beyond the end of the memory stream");
}

KResult KMemoryStream::WriteByte(KUInt8 value) {
  return WriteBytes(this, &value, 1, u"Can not write byte beyond the end of the memory stream");
}
