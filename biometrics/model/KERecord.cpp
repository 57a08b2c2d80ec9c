#include "biometrics/model/KERecord.h"

#include <algorithm>

#include "biometrics/model/KERecordStorage.h"
#include "core/object/KError.h"

static constexpr KMember properties[] = {
    KPropertyOf<KERecordGetWidth>(u"Width"),
    KPropertyOf<KERecordGetHeight>(u"Height"),
    KPropertyOf<KERecordGetPosition, KERecordSetPosition>(u"Position"),
    KPropertyOf<KERecordGetQuality, KERecordSetQuality>(u"Quality").Default(kbqUnknown),
    KPropertyOf<KERecordGetCbeffProductType, KERecordSetCbeffProductType>(u"CbeffProductType"),
};

K_OBJECT_TYPE(KERecord, KObject, .properties = properties)

KResult KERecord::AddBlock(KERecordBlock block) {
  if (blockCount == maxBlockCount) return KErrorReportW(keFailed);
  blocks[blockCount++] = std::move(block);
  return 0;
}

KResult KERecord::AddExtension(KUInt16 extensionType, KUInt8 format, std::span<const KUInt8> data) {
  KERecordExtension extension{extensionType, format, {}};
  K_TRY(KBufferCreate(data.size(), extension.data.Out()));
  std::ranges::copy(data, KBufferBytes(extension.data).begin());
  K_TRY(extensions.Add(extension));
  if (extensionType == kerMatchingSupplement && data.size() == kerMatchingSupplementSize) {
    std::ranges::copy(data, matchingSupplement);
    hasMatchingSupplement = true;
  }
  return 0;
}

KResult KERecord::Clone(HKObject* phClone) {
  KRef<KERecord> clone;
  K_TRY(KERecordCreate(width, height, flags, clone.Out()));
  clone->cbeffProductType = cbeffProductType;
  clone->quality = quality;
  clone->position = position;
  for (KInt32 i = 0; i < blockCount; i++)
    K_TRY(clone->blocks[i].CopyFrom(blocks[i].data, blocks[i].width, blocks[i].height));
  clone->blockCount = blockCount;
  for (const KERecordExtension& e : extensions)
    K_TRY(clone->AddExtension(e.type, e.format, KBufferBytes(e.data)));
  clone->hasInnerBoundary = hasInnerBoundary;
  clone->hasOuterBoundary = hasOuterBoundary;
  clone->innerBoundary = innerBoundary;
  clone->outerBoundary = outerBoundary;
  clone->curves = curves;
  *phClone = clone.Detach();
  return 0;
}

KResult KERecord::GetSize(KUInt32 saveFlags, KSizeType* pSize) {
  return KERecordWrite(this, nullptr, 0, saveFlags, true, pSize);
}

KResult KERecord::SaveToMemory(void* pBuffer, KSizeType bufferSize, KUInt32 saveFlags, KSizeType* pSize) {
  return KERecordWrite(this, pBuffer, bufferSize, saveFlags, false, pSize);
}

KResult KERecordCreate(KUInt16 width, KUInt16 height, KUInt32 flags, HKERecord* phRecord) {
  K_NOT_NULL(phRecord);
  KRef<KERecord> record;
  K_TRY(KCreate(record.Out()));
  record->flags |= flags & kerKeptFlags;
  record->width = width;
  record->height = height;
  *phRecord = record.Detach();
  return 0;
}

KResult KERecordClone(HKERecord hObject, HKERecord* phClonedObject) {
  K_NOT_NULL(hObject);
  K_NOT_NULL(phClonedObject);
  HKObject hClone;
  K_TRY(KObjectClone(hObject, &hClone));
  *phClonedObject = static_cast<HKERecord>(hClone);
  return 0;
}

KResult KERecordGetWidth(HKERecord hRecord, KUInt16* pValue) { K_GET(hRecord, width, pValue); }
KResult KERecordGetHeight(HKERecord hRecord, KUInt16* pValue) { K_GET(hRecord, height, pValue); }
KResult KERecordGetPosition(HKERecord hRecord, KEPosition* pValue) { K_GET(hRecord, position, pValue); }
KResult KERecordGetQuality(HKERecord hRecord, KUInt8* pValue) { K_GET(hRecord, quality, pValue); }
KResult KERecordGetCbeffProductType(HKERecord hRecord, KUInt16* pValue) {
  K_GET(hRecord, cbeffProductType, pValue);
}

KResult KERecordSetPosition(HKERecord hRecord, KEPosition value) {
  K_NOT_NULL(hRecord);
  K_ARGUMENT(KEPositionIsEye(value), value, keArgumentEnum, "is an invalid enum value");
  hRecord->position = value;
  return 0;
}

KResult KERecordSetQuality(HKERecord hRecord, KUInt8 value) {
  K_NOT_NULL(hRecord);
  K_VALID_QUALITY(value);
  hRecord->quality = value;
  return 0;
}

KResult KERecordSetCbeffProductType(HKERecord hRecord, KUInt16 value) {
  K_NOT_NULL(hRecord);
  hRecord->cbeffProductType = value;
  return 0;
}

KResult KEIrisCodeMirror(HKERecord hRecord) {
  K_NOT_NULL(hRecord);
  KERecordBlock* const blocks = hRecord->blocks;
  if (hRecord->blockCount == 1) return KEIrisCompactCodeMirror(&blocks[0]);
  if (hRecord->blockCount != 2) return KErrorReportW(keArgumentFormat);
  if (!KERecordBlockIsHalf(blocks[1])) return KErrorReportW(keArgument);  // before the other one is turned
  K_TRY(KEIrisFullCodeMirror(&blocks[0]));
  return KEIrisHalfCodeMirror(&blocks[1]);
}
