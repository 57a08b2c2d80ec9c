// A buffer in front of a stream whose single reads and writes are dear.

#pragma once

#include "core/services/streams/KBufferedStreamBase.h"

struct KBufferedStream final : KBufferedStreamBase {
  KRef<KStream> inner;

  KResult Close() override;
  KResult Flush() override;
  KResult GetLength(KInt64* pValue) override;
  KResult SetLength(KInt64 value) override;
  KResult SetPosition(KInt64 value) override;
  KResult Seek(KInt64 offset, KSeekOrigin origin) override;

 protected:
  KResult ReadRaw(void* pBuffer, KSizeType size, KSizeType* pSizeRead) override;
  KResult WriteRaw(const void* pBuffer, KSizeType size, KSizeType* pSizeWritten) override;
  KResult GetRawPosition(KInt64* pValue) override;
  KResult SetRawPosition(KInt64 value) override;

 private:
  KResult MoveTo(KInt64 position);
};
using HKBufferedStream = KBufferedStream*;
K_DECLARE_TYPE(KBufferedStream);

KResult KBufferedStreamCreate(HKStream hInnerStream, KSizeType bufferSize, HKBufferedStream* phStream);
