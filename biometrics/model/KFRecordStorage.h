// Records as bytes, in three versions: 2 is for fingers, 3 for palms, 1 only for those who still need it.
//
// KObjectSaveToMemoryN(hRecord, flags, &hBuffer) saves, KFRecordCreateFromMemory loads.

#pragma once

#include "biometrics/model/KFRecord.h"

enum : KUInt32 {  // for saving and for loading
  KFR_SKIP_RIDGE_COUNTS = 0x00010000,
  KFR_SKIP_SINGULAR_POINTS = 0x00020000,
  KFR_SAVE_BLOCK_ORIENTATIONS = 0x00040000,  // they are not saved without it
  KFR_SKIP_BLOCK_ORIENTATIONS = 0x00040000,  // for loading
  KFR_SKIP_QUALITIES = 0x00100000,
  KFR_SKIP_CURVATURES = 0x00200000,
  KFR_SKIP_GS = 0x00400000,
  KFR_SKIP_EXTRA_SUB_RECORDS = 0x01000000,  // for loading, as is the next one
  KFR_DECODE_ON_DEMAND = 0x08000000,        // minutiae are read, and checked, when they are needed:
                                            // only one thread at a time may use the record, also to read
  KFR_SAVE_V1 = 0x10000000,                 // without a version: the one for the record's position
  KFR_SAVE_V2 = 0x20000000,
  KFR_SAVE_V3 = 0x30000000,
};

// pSize may be NULL; it takes how many bytes the record had.
KResult KFRecordCreateFromMemory(const void* pBuffer, KSizeType bufferSize, KUInt32 flags, KSizeType* pSize,
                                 HKFRecord* phRecord);
KResult KFRecordReadFromMemory(HKFRecord hRecord, const void* pBuffer, KSizeType bufferSize, KUInt32 flags,
                               KSizeType* pSize);  // only with KFR_PACKED_NEIGHBORS

// What the first bytes of a stored record tell. Version 1 knows neither position nor size: both are 0.
KResult KFRecordGetFormatVersion(const void* pBuffer, KSizeType bufferSize, KUInt8* pMajor, KUInt8* pMinor);
KResult KFRecordGetPositionFromMemory(const void* pBuffer, KSizeType bufferSize, KFPosition* pValue);
KResult KFRecordGetSizeFromMemory(const void* pBuffer, KSizeType bufferSize, KSizeType* pValue);
