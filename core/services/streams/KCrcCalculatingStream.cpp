#include "core/services/streams/KCrcCalculatingStream.h"

#include <algorithm>

#include "core/object/KType.h"

static constexpr KMethod constructors[] = {
    KMethodOf<KCrcCalculatingStreamCreate>(u"KCrcCalculatingStreamCreate")};
K_OBJECT_TYPE(CrcCalculatingStream, KStream, .constructors = constructors)

KResult KCrcCalculatingStreamCreate(HKStream hInnerStream, HKCrcCalculatingStream* phStream,
                                    KInt32 hashKind) {
  K_NOT_NULL(hInnerStream);
  K_NOT_NULL(phStream);
  if (!hInnerStream->canRead)
    return KErrorReportW(keArgument, u"InnerStream must be readable", u"hInnerStream");
  KRef<CrcCalculatingStream> stream;
  K_TRY(KCreate(stream.Out()));
  K_TRY(KStreamInitCapabilities(stream, true, false, true));
  K_TRY(KHashInit(&stream->hash, hashKind, nullptr, 0));
  stream->hashKind = hashKind;
  stream->inner = hInnerStream;
  *phStream = stream.Detach();
  return 0;
}

KResult KCrcCalculatingStreamGetResult(HKCrcCalculatingStream hStream, KUInt32* pResult) {
  K_NOT_NULL(hStream);
  K_NOT_NULL(pResult);
  KHashContext hash = hStream->hash;  // the stream's own goes on
  return KHashFinish(&hash, pResult, sizeof *pResult);
}

KResult CrcCalculatingStream::GetLength(KInt64* pValue) { return inner->GetLength(pValue); }
KResult CrcCalculatingStream::GetPosition(KInt64* pValue) { return inner->GetPosition(pValue); }

KResult CrcCalculatingStream::Read(void* pBuffer, KSizeType bufferSize, KSizeType* pSizeRead) {
  K_NOT_NULL(pSizeRead);
  K_TRY(inner->Read(pBuffer, bufferSize, pSizeRead));
  bytesConsumed += KInt64(*pSizeRead);
  return KHashUpdate(&hash, pBuffer, *pSizeRead);
}

KResult CrcCalculatingStream::ReadByte(KInt32* pValue) {
  K_NOT_NULL(pValue);
  KUInt8 byte;
  KSizeType read;
  K_TRY(Read(&byte, 1, &read));
  *pValue = read == 1 ? byte : -1;
  return 0;
}

KResult CrcCalculatingStream::SetPosition(KInt64 value) {
  K_NOT_NEGATIVE(value);
  return MoveTo(value);
}

KResult CrcCalculatingStream::Seek(KInt64 offset, KSeekOrigin origin) {
  K_VALID_ENUM(origin);
  if (origin == KSeekOrigin::Current) return Skip(offset);  // which needs no position
  KInt64 target;
  K_TRY(SeekTarget(offset, origin, &target));
  return MoveTo(target);
}

KResult CrcCalculatingStream::MoveTo(KInt64 position) {
  KInt64 current;
  K_TRY(inner->GetPosition(&current));
  return Skip(position < current ? -1 : position - current);
}

KResult CrcCalculatingStream::Skip(KInt64 distance) {
  if (distance < 0) return KErrorReportW(keInvalidOperation, u"Only forward seeking is supported");
  KUInt8 bytes[4096];
  for (KSizeType read; distance > 0; distance -= KInt64(read)) {
    K_TRY(Read(bytes, KSizeType(std::min<KInt64>(distance, sizeof bytes)), &read));
    if (read == 0) return KErrorReportW(keEndOfStream);
  }
  return 0;
}
