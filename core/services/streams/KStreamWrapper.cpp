#include "core/services/streams/KStreamWrapper.h"

#include <algorithm>

#include "core/object/KType.h"

static constexpr KMethod constructors[] = {KMethodOf<KStreamWrapperCreate>(u"KStreamWrapperCreate")};
K_OBJECT_TYPE(KStreamWrapper, KStream, .constructors = constructors)

KResult KStreamWrapperCreate(HKStream hInnerStream, KInt64 bufferSize, HKStreamWrapper* phStream) {
  K_NOT_NULL(hInnerStream);
  K_NOT_NEGATIVE(bufferSize);
  K_NOT_NULL(phStream);
  if (!hInnerStream->canRead) return KErrorReportW(keNotSupported, u"Stream must support reading");
  KRef<KStreamWrapper> stream;
  K_TRY(KCreate(stream.Out()));
  K_TRY(KStreamInitCapabilities(stream, true, false, false));
  K_TRY(KStreamGetPosition(hInnerStream, &stream->startPosition));
  stream->limit = bufferSize;
  stream->inner = hInnerStream;
  *phStream = stream.Detach();
  return 0;
}

KResult KStreamWrapper::GetLength(KInt64* pValue) {
  K_TRY(inner->GetLength(pValue));
  *pValue = std::clamp<KInt64>(*pValue - startPosition, 0, limit);
  return 0;
}

KResult KStreamWrapper::GetPosition(KInt64* pValue) {
  K_NOT_NULL(pValue);
  *pValue = consumed;
  return 0;
}

KResult KStreamWrapper::Read(void* pBuffer, KSizeType bufferSize, KSizeType* pSizeRead) {
  K_TRY(inner->Read(pBuffer, std::min(bufferSize, KSizeType(limit - consumed)), pSizeRead));
  consumed += KInt64(*pSizeRead);
  return 0;
}

KResult KStreamWrapper::ReadByte(KInt32* pValue) {
  K_NOT_NULL(pValue);
  *pValue = -1;
  if (consumed == limit) return 0;
  K_TRY(inner->ReadByte(pValue));
  consumed += *pValue >= 0;
  return 0;
}
