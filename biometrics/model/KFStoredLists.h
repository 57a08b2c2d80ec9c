// What stored records of versions 2 and 3 end with: possible positions, quality blocks, and blocks of later
// extensions, which readers skip when they don't know them.

#pragma once

#include "biometrics/model/KFStoredRecord.h"

struct KFStoredLists {
  KInt32 positionCount = 0, qualityBlockCount = 0, extensionCount = 0;
};
KResult KFStoredListsGetSize(const KFSaving& saving, KInt64* pSize);
KInt32 KFStoredExtensionCount(const KFRecord& record);
KResult KFStoredListsSave(const KFSaving& saving, KFByteWriter& out);
KResult KFStoredListsLoad(KFLoading& loading, const KFStoredLists& lists, KFByteReader& in);

// Fields that came later, each with a type and a length.
KResult KFRecordGetExtensionFieldsSize(HKFRecord hRecord, KSizeType* pSize);
KResult KFRecordWriteExtensionFields(HKFRecord hRecord, void* pBuffer, KSizeType size);
KResult KFRecordReadExtensionFields(HKFRecord hRecord, const void* pBuffer, KSizeType length);
