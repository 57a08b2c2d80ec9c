// Iris records as bytes: a header, the code, and blocks for what else is known.
//
//    0  3  "KER"                                 9  2  height
//    3  1  0x11: the version                    11  1  KEPosition
//    4  2  size of the whole                    12  1  quality, up to 100 (in 1.0: 255)
//    6  1  size of this header: 16              13  2  product type
//    7  2  width of the image                   15  1  count of blocks
//
// Numbers begin with their low byte. The first one or two blocks are the code's: the bytes of a row and the
// count of rows, 2 bytes each, and the rows. The others are
//
//    0  2  "CN"                                  6  1  size of this header: 10
//    2  2  type                                  7  1  format
//    4  2  size of the block                     8  2  size of the data, which end it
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
