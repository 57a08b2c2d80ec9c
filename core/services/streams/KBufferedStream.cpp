#include "core/services/streams/KBufferedStream.h"

#include "core/object/KType.h"

static constexpr KMethod constructors[] = {KMethodOf<KBufferedStreamCreate>(u"KBufferedStreamCreate")};
K_OBJECT_TYPE(KBufferedStream, KStream, .constructors = constructors)

KResult KBufferedStreamCreate(HKStream hInnerStream, KSizeType bufferSize, HKBufferedStream* phStream) {
  K_NOT_NULL(hInnerStream);
  K_ARGUMENT(bufferSize > 0, bufferSize, keArgumentOutOfRange, "is less than one");
  K_NOT_NULL(phStream);
  KRef<KBufferedStream> stream;
  K_TRY(KCreate(stream.Out()));
  K_TRY(stream->AllocateBuffer(bufferSize));
  K_TRY(
      KStreamInitCapabilities(stream, hInnerStream->canRead, hInnerStream->canWrite, hInnerStream->canSeek));
  stream->inner = hInnerStream;
  *phStream = stream.Detach();
  return 0;
}

KResult KBufferedStream::Close() {
  KResult result = inner ? Flush() : KResult(0);
  KKeepFirst(result, inner.Release());
  KKeepFirst(result, KBufferedStreamBase::Close());
  return result;
}

KResult KBufferedStream::Flush() {
  K_TRY(KBufferedStreamBase::Flush());
  return canWrite ? inner->Flush() : KResult(0);
}

KResult KBufferedStream::GetLength(KInt64* pValue) {
  K_TRY(FlushWrites());
  return inner->GetLength(pValue);
}

KResult KBufferedStream::SetLength(KInt64 value) {
  K_TRY(KBufferedStreamBase::Flush());
  return inner->SetLength(value);
}

KResult KBufferedStream::SetPosition(KInt64 value) {
  K_NOT_NEGATIVE(value);
  K_TRY(CheckCanSeek());
  return MoveTo(value);
}

KResult KBufferedStream::Seek(KInt64 offset, KSeekOrigin origin) {
  K_VALID_ENUM(origin);
  K_TRY(CheckCanSeek());
  KInt64 target;
  K_TRY(SeekTarget(offset, origin, &target));
  return MoveTo(target);
}

// Within what was read ahead, the inner stream stays where it is.
KResult KBufferedStream::MoveTo(KInt64 position) {
  K_TRY(FlushWrites());
  KInt64 end;
  K_TRY(GetRawPosition(&end));
  if (position <= end && position >= end - KInt64(readLength)) {
    readPosition = readLength - KSizeType(end - position);
    return 0;
  }
  K_TRY(SetRawPosition(position));
  DropReadAhead();
  return 0;
}

KResult KBufferedStream::ReadRaw(void* pBuffer, KSizeType size, KSizeType* pSizeRead) {
  *pSizeRead = 0;
  return inner->Read(pBuffer, size, pSizeRead);
}

KResult KBufferedStream::WriteRaw(const void* pBuffer, KSizeType size, KSizeType* pSizeWritten) {
  K_TRY(inner->Write(pBuffer, size));
  *pSizeWritten = size;
  return 0;
}

KResult KBufferedStream::GetRawPosition(KInt64* pValue) { return inner->GetPosition(pValue); }
KResult KBufferedStream::SetRawPosition(KInt64 value) { return inner->Seek(value, KSeekOrigin::Begin); }
