// One payload of a data file, such as a recognition model: what it is called, where it lies, and the objects
// that were made of it.

#pragma once

#include "core/object/KBuffer.h"
#include "core/object/KModule.h"
#include "core/services/streams/KBinaryReader.h"

// Makes an object of the payload, or none. What it has read must be the whole payload: its checksum is held
// against the stored one. The reader's positions count from the payload's first byte, and it moves forwards.
using KDataLoadProc = KResult (*)(HKBinaryReader hReader, KUInt32 payloadSize, void* pParam,
                                  HKObject* phObject);

struct KDataRecord final : KObject {
  struct LoadedObject {
    KDataLoadProc loadProc;
    void* param;
    HKModule module;  // that asked for it; NULL: none
    KRef<KObject> object;
  };

  KRef<KString> id;
  KUInt16 version = 0, revision = 0;  // the major version stands in the high byte
  KUInt32 size = 0;
  KUInt32 crc32 = 0, crc32C = 0;
  KUInt32 flags = 0;
  KInt64 payloadOffset = 0;
  KRef<KBuffer> buffer;    // that holds the data file, or
  KRef<KString> fileName;  // where it lies
  KInt64 loadTime = 0;     // ticks that the last load took; 0: never loaded
  std::vector<LoadedObject> loadedObjects;

  KResult Equals(HKObject hOther, KBoolean* pResult) override;
};
using HKDataRecord = KDataRecord*;
K_DECLARE_TYPE(KDataRecord);

inline constexpr KInt32 KDataRecordStoredSize = 140;  // of its entry in the data file's table

KResult KDataRecordCreate(HKDataRecord* phValue);
KResult KDataRecordRead(HKBinaryReader hReader, KInt64 payloadOffset, HKDataRecord* phRecord);

KResult KDataRecordGetId(HKDataRecord hRecord, HKString* phValue);
KResult KDataRecordSetId(HKDataRecord hRecord, const KText& value);
KResult KDataRecordSetVersion(HKDataRecord hRecord, KUInt16 value);
KResult KDataRecordGetSize(HKDataRecord hRecord, KUInt32* pValue);
KResult KDataRecordGetBuffer(HKDataRecord hRecord, HKBuffer* phBuffer);
KResult KDataRecordSetBuffer(HKDataRecord hRecord, HKBuffer hBuffer);
KResult KDataRecordGetFileName(HKDataRecord hRecord, HKString* phValue);
KResult KDataRecordSetFileName(HKDataRecord hRecord, const KText& value);

// The record keeps what it loads, for two callers at the most. `hStream` is the whole data file.
KResult KDataRecordLoad(HKDataRecord hRecord, HKStream hStream, KDataLoadProc pLoadProc, void* pParam,
                        KModuleOfProc pModuleOf, HKObject* phObject);
KResult KDataRecordGetLoadedObject(HKDataRecord hRecord, KDataLoadProc pLoadProc, void* pParam,
                                   HKObject* phObject);  // NULL: not loaded this way
KResult KDataRecordRemoveLoadedObject(HKDataRecord hRecord, HKModule hModule);

// By id, with the newest version and revision of each first.
KResult KDataRecordsSort(HKDataRecord* arhRecords, KInt32 recordCount);
KResult KDataRecordsFind(const HKDataRecord* arhRecords, KInt32 recordCount, HKDataRecord hRecord,
                         KInt32* pMatchIndex);  // the newest revision of its id and version; -1: none
