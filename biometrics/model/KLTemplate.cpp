#include "biometrics/model/KLTemplate.h"

#include "biometrics/model/KFBytes.h"
#include "biometrics/model/KLStoredRecord.h"

constinit const KModality klModality{
    .letter = 'L',
    .templateTypeOf = KLTemplateTypeOf,
    .createRecord = KCreateRecordWith<KLRecordCreateFromMemory>,
    .minRecordSize = KLStoredRecord::minHeaderSize,
    .sizeOfRecord = [](const KUInt8* pRecord) { return KSizeType(KFBytesAt<KUInt32>(pRecord + 4)); },
    .getRecordSize = KLRecordGetSizeFromMemory};

K_RECORD_TEMPLATE(KLTemplate, KLRecord, klModality)
