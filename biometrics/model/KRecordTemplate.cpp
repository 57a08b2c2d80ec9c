#include "biometrics/model/KRecordTemplate.h"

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

}  // namespace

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
