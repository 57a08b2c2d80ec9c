#include "biometrics/model/KLTemplate.h"

#include "biometrics/model/KFBytes.h"
#include "biometrics/model/KLStoredRecord.h"
#include "core/object/KError.h"

constinit const KModality klModality{
    .letter = 'L',
    .templateTypeOf = KLTemplateTypeOf,
    .createRecord = KCreateRecordWith<KLRecordCreateFromMemory>,
    .minRecordSize = KLStoredRecord::minHeaderSize,
    .sizeOfRecord = [](const KUInt8* pRecord) { return KSizeType(KFBytesAt<KUInt32>(pRecord + 4)); },
    .getRecordSize = KLRecordGetSizeFromMemory};

K_RECORD_TEMPLATE(KLTemplate, KLRecord, klModality)

KResult KLTemplateConvertSize(HKLTemplate hSrcTemplate, KTemplateSize value, HKLTemplate* phDstTemplate) {
  K_NOT_NULL(hSrcTemplate);
  K_VALID_ENUM(value);
  K_NOT_NULL(phDstTemplate);
  KRef<KLTemplate> converted;
  K_TRY(KLTemplateCreateEx(0, converted.Out()));
  for (const KRef<KObject>& record : hSrcTemplate->records) {
    KRef<KLRecord> smaller;
    K_TRY(KLRecordConvertSize(static_cast<HKLRecord>(static_cast<HKObject>(record)), value, 0, true,
                              smaller.Out()));
    K_TRY(KLTemplateAddRecordEx(converted, smaller));
  }
  *phDstTemplate = converted.Detach();
  return 0;
}
