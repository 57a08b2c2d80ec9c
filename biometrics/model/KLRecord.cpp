#include "biometrics/model/KLRecord.h"

#include <algorithm>

#include "biometrics/model/KLLevels.h"
#include "biometrics/model/KLRecordStorage.h"
#include "core/object/KError.h"

static constexpr KMember properties[] = {
    KPropertyOf<KLRecordGetQuality, KLRecordSetQuality>(u"Quality").Default(kbqFailed),
    KPropertyOf<KLRecordGetCbeffProductType, KLRecordSetCbeffProductType>(u"CbeffProductType"),
};

K_OBJECT_TYPE(KLRecord, KObject, .properties = properties)

KResult KLRecord::ClearFeatures() {
  K_TRY(featureBlocks.Clear());
  return featureValues.Clear();
}

KResult KLRecord::AddFeatures(KUInt16 formatVersion, KUInt8 modelMajor, std::span<const KSingle> values) {
  const KInt32 offset = featureValues.count;
  if (values.size() > KSizeType(K_INT_MAX - offset)) return KErrorReportW(keOverflow);
  K_TRY(featureValues.AddRange(values));
  return featureBlocks.Add({formatVersion, modelMajor, KInt32(values.size()), offset});
}

KResult KLRecord::Clone(HKObject* phClone) {
  HKLRecord hClone;
  K_TRY(KLRecordCloneEx(this, subRecordCount, templateSize, {}, &hClone));
  *phClone = hClone;
  return 0;
}

KResult KLRecord::GetSize(KUInt32 saveFlags, KSizeType* pSize) {
  return KLRecordGetSize(this, saveFlags, pSize);
}

KResult KLRecord::SaveToMemory(void* pBuffer, KSizeType bufferSize, KUInt32 saveFlags, KSizeType* pSize) {
  return KLRecordSaveToMemory(this, pBuffer, bufferSize, saveFlags, pSize);
}

KResult KLRecordCreateEx(KUInt32 flags, HKLRecord* phRecord) {
  K_NOT_NULL(phRecord);
  KRef<KLRecord> record;
  K_TRY(KCreate(record.Out()));
  record->flags |= flags & klrKeptFlags;
  *phRecord = record.Detach();
  return 0;
}

KResult KLRecordGetQuality(HKLRecord hRecord, KUInt8* pValue) { K_GET(hRecord, quality, pValue); }
KResult KLRecordGetCbeffProductType(HKLRecord hRecord, KUInt16* pValue) {
  K_GET(hRecord, cbeffProductType, pValue);
}

KResult KLRecordSetQuality(HKLRecord hRecord, KUInt8 value) {
  K_NOT_NULL(hRecord);
  K_VALID_QUALITY(value);
  hRecord->quality = value;
  return 0;
}

KResult KLRecordSetCbeffProductType(HKLRecord hRecord, KUInt16 value) {
  K_NOT_NULL(hRecord);
  hRecord->cbeffProductType = value;
  return 0;
}

KResult KLRecordCopyContents(HKLRecord pSrcRecord, KInt32 subrecordCount, KUInt32 templateSize,
                             std::span<const KUInt8> kinds, HKLRecord pDstRecord) {
  constexpr KUInt16 productTypeWithoutFeatures = 0x0303;
  K_NOT_NULL(pSrcRecord);
  K_NOT_NULL(pDstRecord);
  K_IN_RANGE(subrecordCount, 0, pSrcRecord->subRecordCount);
  const KLRecord& from = *pSrcRecord;
  KLRecord& to = *pDstRecord;
  if (&from == &to) return 0;
  to.quality = from.quality;
  to.formatByte = from.formatByte;
  to.cbeffProductType = from.cbeffProductType;
  to.eyeDistance = from.eyeDistance;
  to.isCompact = from.isCompact;
  to.templateSize = std::min(from.templateSize, templateSize);
  to.subRecordCount = 0;
  K_TRY(to.subRecords.Clear());
  for (; to.subRecordCount < subrecordCount; to.subRecordCount++)
    K_TRY(to.subRecords.AddRange(from.SubRecord(to.subRecordCount).first(to.templateSize)));
  K_TRY(to.ClearFeatures());
  for (const KLFeatureBlock& block : from.featureBlocks)
    if (kinds.empty() || std::ranges::find(kinds, block.Kind()) != kinds.end())
      K_TRY(to.AddFeatures(block.formatVersion, block.modelMajor, from.Values(block)));
  to.hasRectangle = from.hasRectangle;
  to.rectangle = from.rectangle;
  K_TRY(to.featurePoints.CopyFrom(from.featurePoints));
  if (to.featureBlocks.count == 0)
    to.cbeffProductType = std::min(to.cbeffProductType, productTypeWithoutFeatures);
  return 0;
}

KResult KLRecordCopy(HKLRecord pSrcRecord, HKLRecord pDstRecord) {
  K_NOT_NULL(pSrcRecord);
  return KLRecordCopyContents(pSrcRecord, pSrcRecord->subRecordCount, pSrcRecord->templateSize, {},
                              pDstRecord);
}

KResult KLRecordCloneEx(HKLRecord hRecord, KInt32 subrecordCount, KUInt32 templateSize,
                        std::span<const KUInt8> kinds, HKLRecord* phClonedRecord) {
  K_NOT_NULL(hRecord);
  K_NOT_NULL(phClonedRecord);
  KRef<KLRecord> clone;
  K_TRY(KLRecordCreateEx(hRecord->flags, clone.Out()));
  K_TRY(KLRecordCopyContents(hRecord, subrecordCount, templateSize, kinds, clone));
  *phClonedRecord = clone.Detach();
  return 0;
}

KResult KLRecordConvertSize(HKLRecord hSrcRecord, KTemplateSize dstTemplateSize, KInt32,
                            KBoolean allowCompact, HKLRecord* phDstRecord) {
  constexpr KUInt32 smallTemplateSize = 2268;
  static constexpr KUInt8 kinds[] = {0, 2};
  K_NOT_NULL(hSrcRecord);
  if (!KEnumIsValid(dstTemplateSize))
    return KErrorReportW(keArgumentEnum, u"Invalid destination template size", u"dstTemplateSize");
  if (dstTemplateSize == KTemplateSize::Compact && !allowCompact)
    return KErrorReportW(keNotImplemented,
                         u"Compact size face template (OCC) destination format is not implemented.");
  K_NOT_NULL(phDstRecord);
  if (hSrcRecord->templateSize == smallTemplateSize && dstTemplateSize != KTemplateSize::Compact)
    return KErrorReportW(keArgument, u"hSrcRecord already has smaller template size", u"hSrcRecord");
  const std::span kept(kinds, dstTemplateSize == KTemplateSize::Small ? 1 : std::size(kinds));
  KRef<KLRecord> record;
  K_TRY(KLRecordCloneEx(hSrcRecord, 0, 0, kept, record.Out()));
  bool isConverted = false;
  for (const KLFeatureBlock& block : record->featureBlocks) {
    if (!KLIsCompactable(block.Kind(), block.count)) continue;
    for (KSingle& value : record->Values(block)) value = KLValueOfLevel(KLLevelOf(value));
    isConverted = true;
  }
  if (!isConverted)
    return KErrorReportW(keArgument, u"Cannot create compact record from specified source record.");
  record->isCompact = true;
  *phDstRecord = record.Detach();
  return 0;
}
