// The one buffer of a stream that reads and writes something slower: a file, or another stream. It holds
// either bytes that were read ahead, or bytes that wait to be written.

#pragma once

#include "core/services/streams/KStream.h"

struct KBufferedStreamBase : KStream {
  KUInt8* buffer = nullptr;
  KSizeType bufferSize = 0;
  KSizeType readLength = 0, readPosition = 0;  // how many were read ahead, and how many of them were taken
  KSizeType writeLength = 0;

  ~KBufferedStreamBase() override;
  KResult AllocateBuffer(KSizeType size);

  KResult Flush() override;
  KResult GetPosition(KInt64* pValue) override;
  KResult ReadByte(KInt32* pValue) override;
  KResult Read(void* pBuffer, KSizeType size, KSizeType* pSizeRead) override;
  KResult WriteByte(KUInt8 value) override;
  KResult Write(const void* pBuffer, KSizeType size) override;

 protected:
  // What lies behind the buffer.
  virtual KResult ReadRaw(void* pBuffer, KSizeType size, KSizeType* pSizeRead) = 0;
  virtual KResult WriteRaw(const void* pBuffer, KSizeType size, KSizeType* pSizeWritten) = 0;
  virtual KResult GetRawPosition(KInt64* pValue) = 0;
  virtual KResult SetRawPosition(KInt64 value) = 0;

  void DropReadAhead() { readLength = readPosition = 0; }
  KResult GiveBackReadAhead();  // the raw position is the stream's own again
  KResult FlushWrites();

 private:
  KResult Fill();
  KResult BeginWriting();
  KSizeType Take(void* pBuffer, KSizeType size);
};
