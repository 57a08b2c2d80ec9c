#include "biometrics/model/KFTemplate.h"

#include "biometrics/model/KFBytes.h"

namespace {

bool IsVersion3(const KUInt8* pRecord) { return pRecord[3] >= 0x30; }

KSizeType SizeOfRecord(const KUInt8* pRecord) {
  return IsVersion3(pRecord) ? KFBytesAt<KUInt32>(pRecord + 4) : KFBytesAt<KUInt16>(pRecord + 4);
}

bool IsPalmRecord(const KUInt8* pRecord) {
  return IsVersion3(pRecord) && KFPositionIsPalm(KFPosition(pRecord[11]));
}

KResult CreateRecord(const void* pBuffer, KSizeType bufferSize, KUInt32 flags, HKObject* phRecord) {
  HKFRecord hRecord;
  K_TRY(KFRecordCreateFromMemory(pBuffer, bufferSize, flags, nullptr, &hRecord));
  *phRecord = hRecord;
  return 0;
}

constexpr KMember properties[] = {KPropertyOf<KFTemplateGetIsPalm>(u"IsPalm")};
constexpr KCollectionMember collections[] = {K_OBJECT_COLLECTION_OF(KFTemplate, Record, Records, KFRecord)};

}  // namespace

K_OBJECT_TYPE(KFTemplate, KObject, .properties = properties, .collections = collections)
K_OBJECT_COLLECTION(KFTemplate, hTemplate, Record, Records, KFRecord, hTemplate->records,
                    KRecordTemplateCheckRoom)

constinit const KModality kfModality{.letter = 'F',
                                     .templateTypeOf = KFTemplateTypeOf,
                                     .createRecord = CreateRecord,
                                     .minRecordSize = 19,
                                     .sizeOfRecord = SizeOfRecord,
                                     .getRecordSize = KFRecordGetSizeFromMemory,
                                     .isPalmRecord = IsPalmRecord};

KResult KFTemplate::GetSize(KUInt32 saveFlags, KSizeType* pSize) {
  if (saveFlags >> 28 == KFR_SAVE_V1 >> 28)
    return KErrorReportW(keArgument, u"flags specify V1 for KFRecord", u"flags");
  return KRecordTemplate::GetSize(saveFlags, pSize);
}

KResult KFTemplateCreateEx(KBoolean isPalm, KUInt32, HKFTemplate* phTemplate) {
  K_NOT_NULL(phTemplate);
  K_TRY(KCreate(phTemplate));
  (*phTemplate)->isPalm = isPalm;
  return 0;
}

KResult KFTemplateCreateFromMemory(const void* pBuffer, KSizeType bufferSize, KUInt32 flags, KSizeType* pSize,
                                   HKFTemplate* phTemplate) {
  if (pSize) *pSize = 0;
  K_NOT_NULL(phTemplate);
  KRef<KRecordTemplate> created;
  K_TRY(KRecordTemplateCreateFromMemory(kfModality, pBuffer, bufferSize, flags, pSize, created.Out()));
  *phTemplate = static_cast<HKFTemplate>(created.Detach());
  return 0;
}

KResult KFTemplateGetIsPalm(HKFTemplate hTemplate, KBoolean* pValue) { K_GET(hTemplate, isPalm, pValue); }

KResult KFTemplateCalculateSize(KBoolean, KInt32 recordCount, const KSizeType* arRecordSizes,
                                KSizeType* pSize) {
  return KRecordTemplateCalculateSize(kfModality, recordCount, arRecordSizes, pSize);
}

KResult KFTemplatePack(KBoolean isPalm, KInt32 recordCount, const void* const* arpRecords,
                       const KSizeType* arRecordSizes, void* pBuffer, KSizeType bufferSize,
                       KSizeType* pSize) {
  return KRecordTemplatePack(kfModality, isPalm, recordCount, arpRecords, arRecordSizes, pBuffer, bufferSize,
                             pSize);
}

KResult KFTemplateParseBuffer(const void* pBuffer, KSizeType bufferSize, KBoolean* pIsPalm, KUInt16* pVersion,
                              KSizeType* pSize, KSizeType* pHeaderSize, KInt32* pRecordCount,
                              const void** arpRecords, KSizeType* arRecordSizes) {
  KStoredTemplate stored;
  K_TRY(KRecordTemplateParse(kfModality, pBuffer, bufferSize, &stored, arpRecords, arRecordSizes));
  stored.Tell(pVersion, pSize, pHeaderSize);
  if (pIsPalm) *pIsPalm = stored.isPalm;
  if (pRecordCount) *pRecordCount = stored.partCount;
  return 0;
}

KResult KFTemplateGetSizeFromMemory(const void* pBuffer, KSizeType bufferSize, KSizeType* pValue) {
  K_NOT_NULL(pValue);
  KStoredTemplate stored;
  K_TRY(KRecordTemplateParse(kfModality, pBuffer, bufferSize, &stored));
  *pValue = stored.size;
  return 0;
}

KResult KFTemplateIsPalmFromMemory(const void* pBuffer, KSizeType bufferSize, KBoolean* pValue) {
  K_NOT_NULL(pBuffer);
  K_NOT_NULL(pValue);
  if (bufferSize < 3) return KErrorReportW(keEndOfStream);
  const std::string_view identifier(static_cast<const char*>(pBuffer), 3);
  if (identifier == "KFR") {
    KFPosition position;
    K_TRY(KFRecordGetPositionFromMemory(pBuffer, bufferSize, &position));
    *pValue = KFPositionIsPalm(position);
    return 0;
  }
  if (identifier != "KFT" && identifier != "KPT")
    return KErrorReportW(keFormat, u"Invalid KFTemplate format identifier");
  if (bufferSize < 4) return KErrorReportW(keEndOfStream);
  if (static_cast<const KUInt8*>(pBuffer)[3] >> 4 != 1)
    return KErrorReportW(keFormat, u"Invalid KFTemplate major version");
  *pValue = identifier == "KPT";
  return 0;
}
