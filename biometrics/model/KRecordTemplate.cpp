#include "biometrics/model/KRecordTemplate.h"

#include <algorithm>

#include "core/services/streams/KObjectSaving.h"

namespace {

using Bytes = std::span<const KUInt8>;

KResult FindRecords(const KModality& modality, const KStoredTemplate& stored, const KUInt8* pBuffer,
                    const void** arpRecords, KSizeType* arRecordSizes) {
  const auto refuse = [&](const KWChar* message) {
    return KStoredTemplateRefuse(modality.letter, keFormat, message);
  };
  Bytes rest(pBuffer + stored.headerSize, pBuffer + stored.size);
  for (KInt32 i = 0; i < stored.partCount; i++) {
    if (rest.size() < modality.minRecordSize)
      return refuse(u"Invalid stored KFTemplate size: no space for KFRecord header");
    const KUInt8* const pRecord = rest.data();
    if (!modality.IsRecord(pRecord)) return refuse(u"KFTemplate record is not a KFRecord");
    if (modality.IsPalmRecord(pRecord) != stored.isPalm)
      return refuse(u"Palm KFTemplate contains finger KFRecord or vice versa");
    const KSizeType size = modality.sizeOfRecord(pRecord);
    if (size > rest.size()) return refuse(u"Invalid stored KFTemplate size: no space for KFRecord");
    if (arpRecords) arpRecords[i] = pRecord;
    if (arRecordSizes) arRecordSizes[i] = size;
    rest = rest.subspan(size);
  }
  return rest.empty() ? KResult(0) : refuse(u"KFTemplate size is greater than expected");
}

std::span<const KRef<KObject>> RecordsFor(const KRecordTemplate& t, KUInt32 flags) {
  const auto records = t.records.Span();
  return flags & KT_FIRST_RECORD_ONLY && !records.empty() ? records.first(1) : records;
}

}  // namespace

KResult KRecordTemplate::Clone(HKObject* phClone) {
  KRef<KRecordTemplate> clone;
  K_TRY(KCreateAs(modality.templateTypeOf, clone.Out()));
  clone->isPalm = isPalm;
  for (const KRef<KObject>& record : records) {
    KRef<KObject> copy;
    K_TRY(KObjectClone(record, copy.Out()));
    K_TRY(clone->records.Add(copy));
  }
  *phClone = clone.Detach();
  return 0;
}

KResult KRecordTemplate::GetSize(KUInt32 saveFlags, KSizeType* pSize) {
  KSizeType sizes[kMaxTemplateRecordCount];
  KInt32 count = 0;
  for (const KRef<KObject>& record : RecordsFor(*this, saveFlags))
    K_TRY(KObjectGetSize(record, saveFlags, &sizes[count++]));
  return KRecordTemplateCalculateSize(modality, count, sizes, pSize);
}

KResult KRecordTemplate::SaveToMemory(void* pBuffer, KSizeType bufferSize, KUInt32 saveFlags,
                                      KSizeType* pSize) {
  const void* saved[kMaxTemplateRecordCount];
  KSizeType size, sizes[kMaxTemplateRecordCount];
  K_TRY(GetSize(saveFlags, &size));
  K_ARGUMENT(bufferSize >= size, bufferSize, keArgument, "is insufficient");
  const auto counted = RecordsFor(*this, saveFlags);
  K_TRY(KStoredTemplateSaveParts(counted, saveFlags, pBuffer, bufferSize, saved, sizes));
  return KRecordTemplatePack(modality, isPalm, KInt32(counted.size()), saved, sizes, pBuffer, bufferSize,
                             pSize);
}

KResult KRecordTemplateCheckRoom(KRecordTemplate* hTemplate, HKObject, KInt32 replacedIndex) {
  if (replacedIndex >= 0 || hTemplate->records.count < kMaxTemplateRecordCount) return 0;
  return KStoredTemplateRefuse(hTemplate->modality.letter, keInvalidOperation,
                               u"KFTemplate already contains KFT_MAX_RECORD_COUNT records");
}

KResult KRecordTemplateCreateFromMemory(const KModality& modality, const void* pBuffer, KSizeType bufferSize,
                                        KUInt32 flags, KSizeType* pSize, KRecordTemplate** phTemplate) {
  KStoredTemplate stored;
  const void* records[kMaxTemplateRecordCount];
  KSizeType sizes[kMaxTemplateRecordCount];
  K_TRY(KRecordTemplateParse(modality, pBuffer, bufferSize, &stored, records, sizes));
  KRef<KRecordTemplate> created;
  K_TRY(KCreateAs(modality.templateTypeOf, created.Out()));
  created->isPalm = stored.isPalm;
  const KInt32 maxCount = flags & KT_FIRST_RECORD_ONLY ? 1 : kMaxTemplateRecordCount;
  for (KInt32 i = 0; i < std::min(stored.partCount, maxCount); i++) {
    KRef<KObject> record;
    K_TRY(modality.createRecord(records[i], sizes[i], flags, record.Out()));
    K_TRY(created->records.Add(record));
  }
  if (pSize) *pSize = stored.size;
  *phTemplate = created.Detach();
  return 0;
}

KResult KRecordTemplateCalculateSize(const KModality& modality, KInt32 recordCount,
                                     const KSizeType* arRecordSizes, KSizeType* pSize) {
  K_NOT_NEGATIVE(recordCount);
  if (recordCount > kMaxTemplateRecordCount)
    return KStoredTemplateRefuse(modality.letter, keArgumentOutOfRange,
                                 u"recordCount is greater than KFT_MAX_RECORD_COUNT", u"recordCount");
  if (recordCount > 0) K_NOT_NULL(arRecordSizes);
  K_NOT_NULL(pSize);
  KSizeType size = KStoredTemplate::minHeaderSize;
  for (const KSizeType recordSize : std::span(arRecordSizes, KSizeType(recordCount))) {
    if (recordSize < modality.minRecordSize)
      return KErrorReportW(keArgument, u"One of arRecordSizes elements is less than minimal possible value",
                           u"arRecordSizes");
    K_TRY(KStoredTemplateAddSize(modality.letter, recordSize, &size));
  }
  *pSize = size;
  return 0;
}

KResult KRecordTemplatePack(const KModality& modality, bool isPalm, KInt32 recordCount,
                            const void* const* arpRecords, const KSizeType* arRecordSizes, void* pBuffer,
                            KSizeType bufferSize, KSizeType* pSize) {
  if (recordCount != 0) K_NOT_NULL(arpRecords);
  if (bufferSize != 0) K_NOT_NULL(pBuffer);
  K_NOT_NULL(pSize);
  KSizeType size;
  K_TRY(KRecordTemplateCalculateSize(modality, recordCount, arRecordSizes, &size));
  K_ARGUMENT(bufferSize >= size, bufferSize, keArgument, "is insufficient");
  const auto refuse = [&](const KWChar* message, const KWChar* param = u"arpRecords") {
    return KStoredTemplateRefuse(modality.letter, keArgument, message, param);
  };
  const KAChar identifier[] = {'K', isPalm ? 'P' : modality.letter, 'T'};
  KUInt8* at = KStoredTemplateWriteHeader(identifier, size, recordCount, pBuffer);
  for (KInt32 i = 0; i < recordCount; i++) {
    const KUInt8* const pRecord = static_cast<const KUInt8*>(arpRecords[i]);
    if (!pRecord) return refuse(u"One of arpRecords elements is NULL");
    if (!modality.IsRecord(pRecord)) return refuse(u"One of arpRecords elements does not specify a KFRecord");
    if (modality.IsPalmRecord(pRecord) != isPalm)
      return refuse(u"One of arPRecords elements specifies finger KFRecord in palm KFTemplate or vice versa");
    if (modality.sizeOfRecord(pRecord) != arRecordSizes[i])
      return refuse(u"One of arRecordSizes elements value is not equal to corresponding KFRecord stored size",
                    u"arRecordSizes");
    at = KStoredTemplateWritePart(pRecord, arRecordSizes[i], at);
  }
  *pSize = size;
  return 0;
}

KResult KRecordTemplateParse(const KModality& modality, const void* pBuffer, KSizeType bufferSize,
                             KStoredTemplate* pTemplate, const void** arpRecords, KSizeType* arRecordSizes) {
  K_NOT_NULL(pBuffer);
  if (bufferSize < 3) return KErrorReportW(keEndOfStream);
  const KUInt8* const p = static_cast<const KUInt8*>(pBuffer);
  KStoredTemplate stored;
  if (modality.IsRecord(p)) {
    K_TRY(modality.getRecordSize(pBuffer, bufferSize, &stored.size));
    stored.isPalm = modality.IsPalmRecord(p);
    stored.partCount = 1;
    if (arpRecords) arpRecords[0] = pBuffer;
    if (arRecordSizes) arRecordSizes[0] = bufferSize;
  } else {
    stored.isPalm = modality.isPalmRecord && p[1] == 'P';
    if (p[0] != 'K' || !(stored.isPalm || p[1] == KUInt8(modality.letter)) || p[2] != 'T')
      return KStoredTemplateRefuse(modality.letter, keFormat, u"Invalid KFTemplate format identifier");
    K_TRY(KStoredTemplateReadHeader(modality.letter, {p, bufferSize}, &stored));
    if (arpRecords || arRecordSizes) K_TRY(FindRecords(modality, stored, p, arpRecords, arRecordSizes));
  }
  *pTemplate = stored;
  return 0;
}
