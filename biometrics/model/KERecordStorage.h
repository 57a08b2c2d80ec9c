// Iris records as bytes: a header, the code, and blocks for what else is known.
//
// KObjectSaveToMemoryN(hRecord, flags, &hBuffer) saves, KERecordCreateFromMemory loads.

#pragma once

#include "biometrics/model/KERecord.h"

// pSize may be NULL; it takes how many bytes the record had.
KResult KERecordCreateFromMemory(const void* pBuffer, KSizeType bufferSize, KUInt32 flags, KSizeType* pSize,
                                 HKERecord* phRecord);
KResult KERecordReadFromMemory(HKERecord hRecord, const void* pBuffer, KSizeType bufferSize, KUInt32 flags,
                               KSizeType* pSize);  // only with KER_RELOADABLE
KResult KERecordLoad(HKERecord hRecord, const void* pBuffer, KSizeType bufferSize, KUInt32 flags,
                     KSizeType* pSize);
KResult KERecordWrite(HKERecord hRecord, void* pBuffer, KSizeType bufferSize, KUInt32 flags,
                      KBoolean sizeOnly, KSizeType* pSize);

// What the first bytes of a stored record tell.
KResult KERecordGetWidthFromMemory(const void* pBuffer, KSizeType bufferSize, KUInt16* pValue);
KResult KERecordGetHeightFromMemory(const void* pBuffer, KSizeType bufferSize, KUInt16* pValue);
KResult KERecordGetPositionFromMemory(const void* pBuffer, KSizeType bufferSize, KEPosition* pValue);
KResult KERecordGetQualityFromMemory(const void* pBuffer, KSizeType bufferSize, KUInt8* pValue);
KResult KERecordGetSizeFromMemory(const void* pBuffer, KSizeType bufferSize, KSizeType* pValue);
