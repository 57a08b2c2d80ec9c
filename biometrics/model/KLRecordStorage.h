// Face records as bytes.
//
// KObjectSaveToMemoryN(hRecord, flags, &hBuffer) saves, KLRecordCreateFromMemory loads.

#pragma once

#include "biometrics/model/KLRecord.h"

inline constexpr KUInt32 KLR_FIRST_SUBRECORD_ONLY = 0x00010000;  // for saving

// pSize may be NULL; it takes how many bytes the record had. The record keeps nothing of the buffer.
KResult KLRecordCreateFromMemory(const void* pBuffer, KSizeType bufferSize, KUInt32 flags, KSizeType* pSize,
                                 HKLRecord* phRecord);
KResult KLRecordReadFromMemory(HKLRecord hRecord, const void* pBuffer, KSizeType bufferSize, KUInt32 flags,
                               KSizeType* pSize);  // only with KLR_RELOADABLE
KResult KLRecordGetSize(HKLRecord hRecord, KUInt32 flags, KSizeType* pSize);
KResult KLRecordSaveToMemory(HKLRecord hRecord, void* pBuffer, KSizeType bufferSize, KUInt32 flags,
                             KSizeType* pSize);

// What the first bytes of a stored record tell.
KResult KLRecordCheckHeader(const void* pBuffer, KSizeType bufferSize, KUInt8* pMajor, KUInt8* pMinor);
KResult KLRecordGetSizeFromMemory(const void* pBuffer, KSizeType bufferSize, KSizeType* pValue);
KResult KLRecordGetQualityFromMemory(const void* pBuffer, KSizeType bufferSize, KUInt8* pValue);
KResult KLRecordGetEyeDistanceFromMemory(const void* pBuffer, KSizeType bufferSize, KUInt16* pValue);
