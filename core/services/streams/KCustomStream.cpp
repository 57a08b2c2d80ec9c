#include "core/services/streams/KCustomStream.h"

#include "core/object/KType.h"

template <class... Arguments>
static KResult Call(HKStream hStream, HKCallback hCallback, Arguments... arguments) {
  if (!hCallback) return KErrorReportW(keNotImplemented);
  using Proc = KResult (*)(HKStream, Arguments..., void*);
  return reinterpret_cast<Proc>(hCallback->proc)(hStream, arguments..., hCallback->param);
}

static constexpr KMethod constructors[] = {KMethodOf<KCustomStreamCreate>(u"KCustomStreamCreate")};
K_OBJECT_TYPE(KCustomStream, KStream, .constructors = constructors)

KResult KCustomStreamCreate(KBoolean canRead, KBoolean canWrite, KBoolean canSeek,
                            const KCustomStreamCallbacks& callbacks, HKCustomStream* phStream) {
  K_NOT_NULL(phStream);
  KRef<KCustomStream> stream;
  K_TRY(KCreate(stream.Out()));
  K_TRY(KStreamInitCapabilities(stream, canRead, canWrite, canSeek));
  stream->callbacks = callbacks;
  *phStream = stream.Detach();
  return 0;
}

KResult KCustomStream::Flush() { return Call(this, callbacks.flush); }

KResult KCustomStream::GetLength(KInt64* pValue) {
  K_NOT_NULL(pValue);
  K_TRY(CheckCanSeek());
  return Call(this, callbacks.getLength, pValue);
}

KResult KCustomStream::SetLength(KInt64 value) {
  K_NOT_NEGATIVE(value);
  K_TRY(CheckCanSeek());
  K_TRY(CheckCanWrite());
  return Call(this, callbacks.setLength, value);
}

KResult KCustomStream::GetPosition(KInt64* pValue) {
  K_NOT_NULL(pValue);
  K_TRY(CheckCanSeek());
  return Call(this, callbacks.getPosition, pValue);
}

KResult KCustomStream::SetPosition(KInt64 value) {
  K_NOT_NEGATIVE(value);
  K_TRY(CheckCanSeek());
  return Call(this, callbacks.setPosition, value);
}

KResult KCustomStream::Seek(KInt64 offset, KSeekOrigin origin) {
  K_VALID_ENUM(origin);
  K_TRY(CheckCanSeek());
  return Call(this, callbacks.seek, offset, origin);
}

KResult KCustomStream::ReadByte(KInt32* pValue) {
  K_NOT_NULL(pValue);
  K_TRY(CheckCanRead());
  return Call(this, callbacks.readByte, pValue);
}

KResult KCustomStream::Read(void* pBuffer, KSizeType bufferSize, KSizeType* pSizeRead) {
  if (bufferSize > 0) K_NOT_NULL(pBuffer);
  K_NOT_NULL(pSizeRead);
  K_TRY(CheckCanRead());
  return Call(this, callbacks.read, pBuffer, bufferSize, pSizeRead);
}

KResult KCustomStream::WriteByte(KUInt8 value) {
  K_TRY(CheckCanWrite());
  return Call(this, callbacks.writeByte, value);
}

KResult KCustomStream::Write(const void* pBuffer, KSizeType bufferSize) {
  if (bufferSize > 0) K_NOT_NULL(pBuffer);
  K_TRY(CheckCanWrite());
  return Call(this, callbacks.write, pBuffer, bufferSize);
}
