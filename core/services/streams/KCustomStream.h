// A stream whose operations are the caller's procedures.

#pragma once

#include "core/object/KCallback.h"
#include "core/services/streams/KStream.h"

// Each is called with the stream, the arguments of the operation and the callback's own parameter, such as
//   KResult Read(HKStream hStream, void* pBuffer, KSizeType bufferSize, KSizeType* pSizeRead, void* pParam);
// An operation without a callback is not implemented.
struct KCustomStreamCallbacks {
  KRef<KCallback> flush, getLength, setLength, getPosition, setPosition, seek, readByte, read, writeByte,
      write;
};

struct KCustomStream final : KStream {
  KCustomStreamCallbacks callbacks;

  KResult Flush() override;
  KResult GetLength(KInt64* pValue) override;
  KResult SetLength(KInt64 value) override;
  KResult GetPosition(KInt64* pValue) override;
  KResult SetPosition(KInt64 value) override;
  KResult Seek(KInt64 offset, KSeekOrigin origin) override;
  KResult ReadByte(KInt32* pValue) override;
  KResult Read(void* pBuffer, KSizeType bufferSize, KSizeType* pSizeRead) override;
  KResult WriteByte(KUInt8 value) override;
  KResult Write(const void* pBuffer, KSizeType bufferSize) override;
};
using HKCustomStream = KCustomStream*;
K_DECLARE_TYPE(KCustomStream);

KResult KCustomStreamCreate(KBoolean canRead, KBoolean canWrite, KBoolean canSeek,
                            const KCustomStreamCallbacks& callbacks, HKCustomStream* phStream);
