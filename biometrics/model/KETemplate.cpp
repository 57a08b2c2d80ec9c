#include "biometrics/model/KETemplate.h"

#include "biometrics/model/KFBytes.h"

namespace {

KSizeType SizeOfRecord(const KUInt8* pRecord) { return KFBytesAt<KUInt16>(pRecord + 4); }

KResult CreateRecord(const void* pBuffer, KSizeType bufferSize, KUInt32 flags, HKObject* phRecord) {
  HKERecord hRecord;
  K_TRY(KERecordCreateFromMemory(pBuffer, bufferSize, flags, nullptr, &hRecord));
  *phRecord = hRecord;
  return 0;
}

constexpr KCollectionMember collections[] = {K_OBJECT_COLLECTION_OF(KETemplate, Record, Records, KERecord)};

}  // namespace

K_OBJECT_TYPE(KETemplate, KObject, .collections = collections)
K_OBJECT_COLLECTION(KETemplate, hTemplate, Record, Records, KERecord, hTemplate->records,
                    KRecordTemplateCheckRoom)

constinit const KModality keModality{.letter = 'E',
                                     .templateTypeOf = KETemplateTypeOf,
                                     .createRecord = CreateRecord,
                                     .minRecordSize = 16,
                                     .sizeOfRecord = SizeOfRecord,
                                     .getRecordSize = KERecordGetSizeFromMemory};

KResult KETemplateCreateEx(KUInt32, HKETemplate* phTemplate) {
  K_NOT_NULL(phTemplate);
  return KCreate(phTemplate);
}

KResult KETemplateCreateFromMemory(const void* pBuffer, KSizeType bufferSize, KUInt32 flags, KSizeType* pSize,
                                   HKETemplate* phTemplate) {
  if (pSize) *pSize = 0;
  K_NOT_NULL(phTemplate);
  KRef<KRecordTemplate> created;
  K_TRY(KRecordTemplateCreateFromMemory(keModality, pBuffer, bufferSize, flags, pSize, created.Out()));
  *phTemplate = static_cast<HKETemplate>(created.Detach());
  return 0;
}

KResult KETemplateCalculateSize(KInt32 recordCount, const KSizeType* arRecordSizes, KSizeType* pSize) {
  return KRecordTemplateCalculateSize(keModality, recordCount, arRecordSizes, pSize);
}

KResult KETemplatePack(KInt32 recordCount, const void* const* arpRecords, const KSizeType* arRecordSizes,
                       void* pBuffer, KSizeType bufferSize, KSizeType* pSize) {
  return KRecordTemplatePack(keModality, false, recordCount, arpRecords, arRecordSizes, pBuffer, bufferSize,
                             pSize);
}

KResult KETemplateParseBuffer(const void* pBuffer, KSizeType bufferSize, KUInt16* pVersion, KSizeType* pSize,
                              KSizeType* pHeaderSize, KInt32* pRecordCount, const void** arpRecords,
                              KSizeType* arRecordSizes) {
  KStoredTemplate stored;
  K_TRY(KRecordTemplateParse(keModality, pBuffer, bufferSize, &stored, arpRecords, arRecordSizes));
  stored.Tell(pVersion, pSize, pHeaderSize);
  if (pRecordCount) *pRecordCount = stored.partCount;
  return 0;
}

KResult KETemplateGetSizeFromMemory(const void* pBuffer, KSizeType bufferSize, KSizeType* pValue) {
  K_NOT_NULL(pValue);
  KStoredTemplate stored;
  K_TRY(KRecordTemplateParse(keModality, pBuffer, bufferSize, &stored));
  *pValue = stored.size;
  return 0;
}
