#include "biometrics/model/KSTemplate.h"

#include "biometrics/model/KFBytes.h"

constinit const KModality ksModality{
    .letter = 'S',
    .templateTypeOf = KSTemplateTypeOf,
    .createRecord = KCreateRecordWith<KSRecordCreateFromMemory>,
    .minRecordSize = 19,
    .sizeOfRecord = [](const KUInt8* pRecord) { return KSizeType(KFBytesAt<KUInt32>(pRecord + 4)); },
    .getRecordSize = KSRecordGetSizeFromMemory};

K_RECORD_TEMPLATE(KSTemplate, KSRecord, ksModality)
