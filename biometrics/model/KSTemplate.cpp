#include "biometrics/model/KSTemplate.h"

#include "biometrics/model/KFBytes.h"

namespace {

KSizeType SizeOfRecord(const KUInt8* pRecord) { return KFBytesAt<KUInt32>(pRecord + 4); }

KResult CreateRecord(const void* pBuffer, KSizeType bufferSize, KUInt32 flags, HKObject* phRecord) {
  HKSRecord hRecord;
  K_TRY(KSRecordCreateFromMemory(pBuffer, bufferSize, flags, nullptr, &hRecord));
  *phRecord = hRecord;
  return 0;
}

constexpr KCollectionMember collections[] = {K_OBJECT_COLLECTION_OF(KSTemplate, Record, Records, KSRecord)};

}  // namespace

K_OBJECT_TYPE(KSTemplate, KObject, .collections = collections)
K_OBJECT_COLLECTION(KSTemplate, hTemplate, Record, Records, KSRecord, hTemplate->records,
                    KRecordTemplateCheckRoom)

constinit const KModality ksModality{.letter = 'S',
                                     .templateTypeOf = KSTemplateTypeOf,
                                     .createRecord = CreateRecord,
                                     .minRecordSize = 19,
                                     .sizeOfRecord = SizeOfRecord,
                                     .getRecordSize = KSRecordGetSizeFromMemory};

KResult KSTemplateCreateEx(KUInt32, HKSTemplate* phTemplate) {
  K_NOT_NULL(phTemplate);
  return KCreate(phTemplate);
}

KResult KSTemplateCreateFromMemory(const void* pBuffer, KSizeType bufferSize, KUInt32 flags, KSizeType* pSize,
                                   HKSTemplate* phTemplate) {
  if (pSize) *pSize = 0;
  K_NOT_NULL(phTemplate);
  KRef<KRecordTemplate> created;
  K_TRY(KRecordTemplateCreateFromMemory(ksModality, pBuffer, bufferSize, flags, pSize, created.Out()));
  *phTemplate = static_cast<HKSTemplate>(created.Detach());
  return 0;
}

KResult KSTemplateCalculateSize(KInt32 recordCount, const KSizeType* arRecordSizes, KSizeType* pSize) {
  return KRecordTemplateCalculateSize(ksModality, recordCount, arRecordSizes, pSize);
}

KResult KSTemplatePack(KInt32 recordCount, const void* const* arpRecords, const KSizeType* arRecordSizes,
                       void* pBuffer, KSizeType bufferSize, KSizeType* pSize) {
  return KRecordTemplatePack(ksModality, false, recordCount, arpRecords, arRecordSizes, pBuffer, bufferSize,
                             pSize);
}

KResult KSTemplateParseBuffer(const void* pBuffer, KSizeType bufferSize, KUInt16* pVersion, KSizeType* pSize,
                              KSizeType* pHeaderSize, KInt32* pRecordCount, const void** arpRecords,
                              KSizeType* arRecordSizes) {
  KStoredTemplate stored;
  K_TRY(KRecordTemplateParse(ksModality, pBuffer, bufferSize, &stored, arpRecords, arRecordSizes));
  stored.Tell(pVersion, pSize, pHeaderSize);
  if (pRecordCount) *pRecordCount = stored.partCount;
  return 0;
}

KResult KSTemplateGetSizeFromMemory(const void* pBuffer, KSizeType bufferSize, KSizeType* pValue) {
  K_NOT_NULL(pValue);
  KStoredTemplate stored;
  K_TRY(KRecordTemplateParse(ksModality, pBuffer, bufferSize, &stored));
  *pValue = stored.size;
  return 0;
}
