// The stream over a buffer in memory: its own, which grows, or a caller's, which doesn't.

#pragma once

#include "core/object/KBuffer.h"
#include "core/services/streams/KStream.h"

struct KMemoryStream final : KStream {
  KRef<KBuffer> buffer;  // its size is the capacity
  KInt64 length = 0, position = 0;
  bool isGrowable = false;
  bool isExposable = false;
  bool isHandedOut = false;  // somebody has the buffer: to grow is to leave it to them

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
using HKMemoryStream = KMemoryStream*;
K_DECLARE_TYPE(KMemoryStream);

KResult KMemoryStreamCreate(HKMemoryStream* phStream);
KResult KMemoryStreamCreateWithCapacity(KSizeType capacity, HKMemoryStream* phStream);
KResult KMemoryStreamCreateFromBuffer(HKBuffer hBuffer, KFileAccess access, KBoolean exposable,
                                      HKMemoryStream* phStream);
KResult KMemoryStreamCreateFromMemory(void* pMemory, KSizeType size, KFileAccess access, KBoolean exposable,
                                      HKMemoryStream* phStream);  // the memory stays the caller's

KResult KMemoryStreamGetBuffer(HKMemoryStream hStream, HKBuffer* phValue);  // the stream's bytes, not copied
KResult KMemoryStreamGetCapacity(HKMemoryStream hStream, KSizeType* pValue);
KResult KMemoryStreamSetCapacity(HKMemoryStream hStream, KSizeType value);
KResult KMemoryStreamGetPositionPtr(HKMemoryStream hStream, void** pValue);
KResult KMemoryStreamSetPositionPtr(HKMemoryStream hStream, void* value);
