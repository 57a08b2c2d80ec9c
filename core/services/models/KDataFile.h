// Data files (".kdf"): recognition models and other tables, each a record with an id and a version. The file
// begins with the table of its records; payloads are read when somebody loads them.

#pragma once

#include "core/services/lists/KList.h"
#include "core/services/models/KDataRecord.h"

struct KDataFile final : KObject {
  KRef<KString> fileName;
  KListOf<KRef<KDataRecord>> records;  // as they lie in the file

  KResult Equals(HKObject hOther, KBoolean* pResult) override;
};
using HKDataFile = KDataFile*;
K_DECLARE_TYPE(KDataFile);

// Whoever wants to load a payload next takes the stream; phStream may be NULL.
KResult KDataFileCreateFromFile(const KText& hFileName, HKStream* phStream, HKDataFile* phDataFile);
KResult KDataFileCreateFromBuffer(HKBuffer hBuffer, HKStream* phStream, HKDataFile* phDataFile);
KResult KDataFileLoad(HKStream hStream, HKBuffer hBuffer, const KText& hFileName, HKDataFile* phDataFile);

KResult KDataFileGetFileName(HKDataFile hDataFile, HKString* phValue);
KResult KDataFileGetRecordCount(HKDataFile hDataFile, KInt32* pValue);
KResult KDataFileGetRecord(HKDataFile hDataFile, KInt32 index, HKDataRecord* phValue);
KResult KDataFileGetRecords(HKDataFile hDataFile, HKDataRecord** parhRecords, KInt32* pCount);
