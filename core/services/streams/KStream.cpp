#include "core/services/streams/KStream.h"

#include "core/object/KBuffer.h"
#include "core/object/KError.h"
#include "core/object/KSharedObject.h"

namespace {

KResult NotImplemented() { return KErrorReportW(keNotImplemented); }

constexpr KMember properties[] = {
    KPropertyOf<KStreamGetNull>(u"Null"),
    KPropertyOf<KStreamCanRead>(u"CanRead"),
    KPropertyOf<KStreamCanWrite>(u"CanWrite"),
    KPropertyOf<KStreamCanSeek>(u"CanSeek"),
    KPropertyOf<KStreamGetLength>(u"Length"),
    KPropertyOf<KStreamGetPosition, KStreamSetPosition>(u"Position"),
};

}  // namespace

K_OBJECT_TYPE(KStream, KObject, .attributes = KAttributes::Public | KAttributes::Abstract,
              .properties = properties, .initialize = KSharedObject<KNullStream>::Create,
              .finalize = KSharedObject<KNullStream>::Release)
K_OBJECT_TYPE(KNullStream, KStream)

KResult KStream::Flush() { return NotImplemented(); }
KResult KStream::GetLength(KInt64*) { return NotImplemented(); }
KResult KStream::SetLength(KInt64) { return NotImplemented(); }
KResult KStream::GetPosition(KInt64*) { return NotImplemented(); }
KResult KStream::SetPosition(KInt64) { return NotImplemented(); }
KResult KStream::Seek(KInt64, KSeekOrigin) { return NotImplemented(); }
KResult KStream::ReadByte(KInt32*) { return NotImplemented(); }
KResult KStream::Read(void*, KSizeType, KSizeType*) { return NotImplemented(); }
KResult KStream::WriteByte(KUInt8) { return NotImplemented(); }
KResult KStream::Write(const void*, KSizeType) { return NotImplemented(); }

KResult KStream::CheckCanRead() const {
  return canRead ? KResult(0)
                 : KErrorReportW(keNotSupported, u"The specified stream does not support reading");
}
KResult KStream::CheckCanWrite() const {
  return canWrite ? KResult(0)
                  : KErrorReportW(keNotSupported, u"The specified stream does not support writing");
}
KResult KStream::CheckCanSeek() const {
  return canSeek ? KResult(0)
                 : KErrorReportW(keNotSupported, u"The specified stream does not support seeking");
}

KResult KStream::SeekTarget(KInt64 offset, KSeekOrigin origin, KInt64* pTarget) {
  KInt64 start = 0;
  if (origin == KSeekOrigin::Current) K_TRY(GetPosition(&start));
  if (origin == KSeekOrigin::End) K_TRY(GetLength(&start));
  return __builtin_add_overflow(start, offset, pTarget) ? KErrorReportW(keOverflow) : KResult(0);
}

KResult KNullStream::Init() {
  canRead = canWrite = canSeek = true;
  return 0;
}
KResult KNullStream::Flush() { return 0; }
KResult KNullStream::GetLength(KInt64* pValue) {
  K_NOT_NULL(pValue);
  *pValue = 0;
  return 0;
}
KResult KNullStream::SetLength(KInt64) { return 0; }
KResult KNullStream::GetPosition(KInt64* pValue) { return GetLength(pValue); }
KResult KNullStream::SetPosition(KInt64) { return 0; }
KResult KNullStream::Seek(KInt64, KSeekOrigin) { return 0; }
KResult KNullStream::ReadByte(KInt32* pValue) {
  K_NOT_NULL(pValue);
  *pValue = -1;
  return 0;
}
KResult KNullStream::Read(void*, KSizeType, KSizeType* pSizeRead) {
  K_NOT_NULL(pSizeRead);
  *pSizeRead = 0;
  return 0;
}
KResult KNullStream::WriteByte(KUInt8) { return 0; }
KResult KNullStream::Write(const void*, KSizeType) { return 0; }

KResult KStreamGetNull(HKStream* phValue) { return KSharedObject<KNullStream>::Get(phValue); }

KResult KStreamInitCapabilities(HKStream hStream, KBoolean canRead, KBoolean canWrite, KBoolean canSeek) {
  K_NOT_NULL(hStream);
  hStream->canRead = canRead;
  hStream->canWrite = canWrite;
  hStream->canSeek = canSeek;
  return 0;
}

KResult KStreamCanRead(HKStream hStream, KBoolean* pValue) { K_GET(hStream, canRead, pValue); }
KResult KStreamCanWrite(HKStream hStream, KBoolean* pValue) { K_GET(hStream, canWrite, pValue); }
KResult KStreamCanSeek(HKStream hStream, KBoolean* pValue) { K_GET(hStream, canSeek, pValue); }

#define K_STREAM_OPERATION(Name, arguments, ...)                       \
  KResult KStream##Name(HKStream hStream __VA_OPT__(, ) __VA_ARGS__) { \
    K_NOT_NULL(hStream);                                               \
    const KResult result = hStream->Name arguments;                    \
    return result < 0 ? result : KResult(0);                           \
  }
K_STREAM_OPERATION(Flush, ())
K_STREAM_OPERATION(GetLength, (pValue), KInt64* pValue)
K_STREAM_OPERATION(SetLength, (value), KInt64 value)
K_STREAM_OPERATION(GetPosition, (pValue), KInt64* pValue)
K_STREAM_OPERATION(SetPosition, (value), KInt64 value)
K_STREAM_OPERATION(Seek, (offset, origin), KInt64 offset, KSeekOrigin origin)
K_STREAM_OPERATION(ReadByte, (pValue), KInt32* pValue)
K_STREAM_OPERATION(Read, (pBuffer, bufferSize, pSizeRead), void* pBuffer, KSizeType bufferSize,
                   KSizeType* pSizeRead)
K_STREAM_OPERATION(WriteByte, (value), KUInt8 value)
K_STREAM_OPERATION(Write, (pBuffer, bufferSize), const void* pBuffer, KSizeType bufferSize)

KResult KStreamWriteBuffer(HKStream hStream, HKBuffer hBuffer) {
  K_NOT_NULL(hBuffer);
  const std::span<const KUInt8> bytes = KBufferBytes(hBuffer);
  return KStreamWrite(hStream, bytes.data(), bytes.size());
}

KResult KStreamGetDistanceFrom(HKStream hStream, KInt64 startPosition, KSizeType* pSize) {
  if (pSize) *pSize = 0;
  if (!hStream || startPosition < 0 || !pSize) return 0;
  KInt64 position;
  K_TRY(KStreamGetPosition(hStream, &position));
  if (position < startPosition) return KErrorReportW(keArgument);
  *pSize = KSizeType(position - startPosition);
  return 0;
}
