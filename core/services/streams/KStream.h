// Bytes from and to anywhere. A type derived from KStream overrides what it can do.
//
// The end of the data is no failure: Read gives 0 bytes and ReadByte -1. A Read may give fewer bytes than
// asked for. A stream belongs to one thread at a time.

#pragma once

#include "core/object/KObject.h"
#include "core/services/streams/KIOTypes.h"

struct KBuffer;

struct KStream : KObject {
  KBoolean canRead, canWrite, canSeek;  // set once, when the stream is made

  virtual KResult Flush();
  virtual KResult GetLength(KInt64* pValue);
  virtual KResult SetLength(KInt64 value);
  virtual KResult GetPosition(KInt64* pValue);
  virtual KResult SetPosition(KInt64 value);
  virtual KResult Seek(KInt64 offset, KSeekOrigin origin);
  virtual KResult ReadByte(KInt32* pValue);
  virtual KResult Read(void* pBuffer, KSizeType bufferSize, KSizeType* pSizeRead);
  virtual KResult WriteByte(KUInt8 value);
  virtual KResult Write(const void* pBuffer, KSizeType bufferSize);

  // For the overrides.
  KResult CheckCanRead() const;
  KResult CheckCanWrite() const;
  KResult CheckCanSeek() const;
  KResult SeekTarget(KInt64 offset, KSeekOrigin origin, KInt64* pTarget);  // as a position, maybe negative
};
using HKStream = KStream*;
K_DECLARE_TYPE(KStream);

struct KNullStream final : KStream {  // has no data, and takes all
  KResult Init() override;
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
K_DECLARE_TYPE(KNullStream);

KResult KStreamGetNull(HKStream* phValue);  // the one of the process
KResult KStreamInitCapabilities(HKStream hStream, KBoolean canRead, KBoolean canWrite, KBoolean canSeek);
KResult KStreamCanRead(HKStream hStream, KBoolean* pValue);
KResult KStreamCanWrite(HKStream hStream, KBoolean* pValue);
KResult KStreamCanSeek(HKStream hStream, KBoolean* pValue);

KResult KStreamFlush(HKStream hStream);
KResult KStreamGetLength(HKStream hStream, KInt64* pValue);
KResult KStreamSetLength(HKStream hStream, KInt64 value);
KResult KStreamGetPosition(HKStream hStream, KInt64* pValue);
KResult KStreamSetPosition(HKStream hStream, KInt64 value);
KResult KStreamSeek(HKStream hStream, KInt64 offset, KSeekOrigin origin);
KResult KStreamReadByte(HKStream hStream, KInt32* pValue);
KResult KStreamRead(HKStream hStream, void* pBuffer, KSizeType bufferSize, KSizeType* pSizeRead);
KResult KStreamWriteByte(HKStream hStream, KUInt8 value);
KResult KStreamWrite(HKStream hStream, const void* pBuffer, KSizeType bufferSize);
KResult KStreamWriteBuffer(HKStream hStream, KBuffer* hBuffer);

// How far the stream has moved on since `startPosition`; without a stream or a start, 0.
KResult KStreamGetDistanceFrom(HKStream hStream, KInt64 startPosition, KSizeType* pSize);
