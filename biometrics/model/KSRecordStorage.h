// Voice records as bytes: a header, and a block for each kind of features.
//
// KObjectSaveToMemoryN(hRecord, flags, &hBuffer) saves, KSRecordCreateFromMemory loads.

#pragma once

#include "biometrics/model/KSRecord.h"

enum : KUInt32 {                           // for saving and for loading
  KSR_SKIP_TEXT_DEPENDENT = 0x00010000,    // the phrase's sound and the embeddings of 16 kHz
  KSR_SKIP_TEXT_INDEPENDENT = 0x00020000,  // the embeddings of 8 kHz
  KSR_SAVE_ALIGNED = 0x10000000,           // numbers as they stand in memory, where the buffer has them
};

// pSize may be NULL; it takes how many bytes the record had. The record keeps nothing of the buffer.
KResult KSRecordCreateFromMemory(const void* pBuffer, KSizeType bufferSize, KUInt32 flags, KSizeType* pSize,
                                 HKSRecord* phRecord);
KResult KSRecordReadFromMemory(HKSRecord hRecord, const void* pBuffer, KSizeType bufferSize, KUInt32 flags,
                               KSizeType* pSize);  // only with KSR_RELOADABLE
KResult KSRecordRead(HKSRecord hRecord, const void* pBuffer, KSizeType bufferSize, KUInt32 flags,
                     KSizeType* pSize);
KResult KSRecordWrite(HKSRecord hRecord, void* pBuffer, KSizeType bufferSize, KUInt32 flags,
                      KBoolean sizeOnly, KSizeType* pSize);

// What the first bytes of a stored record tell.
KResult KSRecordCheckFormat(const void* pBuffer, KSizeType bufferSize, KUInt8* pMajor, KUInt8* pMinor);
KResult KSRecordGetPhraseIdFromMemory(const void* pBuffer, KSizeType bufferSize, KInt32* pValue);
KResult KSRecordGetQualityFromMemory(const void* pBuffer, KSizeType bufferSize, KUInt8* pValue);
KResult KSRecordGetSnrFromMemory(const void* pBuffer, KSizeType bufferSize, KUInt8* pValue);
KResult KSRecordGetSizeFromMemory(const void* pBuffer, KSizeType bufferSize, KSizeType* pValue);

// Digits as bits: 0 for none, 10 for "less", 11 for "more". Without a buffer they are counted.
KResult KSRecordPackFeatures(const KUInt64* pFeatures, KInt32 count, KInt32 digitCount, void* pBuffer,
                             KSizeType bufferSize, KInt32* pBitsWritten);
KResult KSRecordUnpackFeatures(const void* pBuffer, KSizeType byteCount, KInt32 bitCount, KInt32 digitCount,
                               KUInt64* pFeatures, KInt32 count);
