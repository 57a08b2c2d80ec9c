#include "biometrics/model/KETemplate.h"

#include "biometrics/model/KFBytes.h"

// KFR_DECODE_ON_DEMAND has the same bit: whoever loads a whole person with it may drop the buffer.
static KResult CreateRecord(const void* pBuffer, KSizeType bufferSize, KUInt32 flags, HKObject* phRecord) {
  return KCreateRecordWith<KERecordCreateFromMemory>(pBuffer, bufferSize, flags & ~KER_SHARES_BUFFER,
                                                     phRecord);
}

constinit const KModality keModality{
    .letter = 'E',
    .templateTypeOf = KETemplateTypeOf,
    .createRecord = CreateRecord,
    .minRecordSize = 16,
    .sizeOfRecord = [](const KUInt8* pRecord) { return KSizeType(KFBytesAt<KUInt16>(pRecord + 4)); },
    .getRecordSize = KERecordGetSizeFromMemory};

K_RECORD_TEMPLATE(KETemplate, KERecord, keModality)
