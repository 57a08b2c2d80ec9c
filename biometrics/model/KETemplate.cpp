#include "biometrics/model/KETemplate.h"

#include "biometrics/model/KFBytes.h"

constinit const KModality keModality{
    .letter = 'E',
    .templateTypeOf = KETemplateTypeOf,
    .createRecord = KCreateRecordWith<KERecordCreateFromMemory>,
    .minRecordSize = 16,
    .sizeOfRecord = [](const KUInt8* pRecord) { return KSizeType(KFBytesAt<KUInt16>(pRecord + 4)); },
    .getRecordSize = KERecordGetSizeFromMemory};

K_RECORD_TEMPLATE(KETemplate, KERecord, keModality)
