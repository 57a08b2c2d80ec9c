// At most so many bytes of another stream, from where it stands: for code that must not read past a record.
// Positions count from the first of them.

#pragma once

#include "core/services/streams/KStream.h"

struct KStreamWrapper final : KStream {
  KRef<KStream> inner;
  KInt64 startPosition = 0;
  KInt64 limit = 0, consumed = 0;

  KResult GetLength(KInt64* pValue) override;
  KResult GetPosition(KInt64* pValue) override;
  KResult ReadByte(KInt32* pValue) override;
  KResult Read(void* pBuffer, KSizeType bufferSize, KSizeType* pSizeRead) override;
};
using HKStreamWrapper = KStreamWrapper*;
K_DECLARE_TYPE(KStreamWrapper);

KResult KStreamWrapperCreate(HKStream hInnerStream, KInt64 bufferSize, HKStreamWrapper* phStream);
