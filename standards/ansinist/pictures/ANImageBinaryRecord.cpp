#include "standards/ansinist/pictures/ANImageBinaryRecord.h"

static constexpr KMember properties[] = {
    KPropertyOf<ANImageBinaryRecordGetImageScanResolution, ANImageBinaryRecordSetImageScanResolution>(
        u"ImageScanResolution"),
    KPropertyOf<ANImageBinaryRecordGetImageScanResolutionValue>(u"ImageScanResolutionValue"),
    KPropertyOf<ANImageBinaryRecordGetImageResolution>(u"ImageResolution"),
    KPropertyOf<ANImageBinaryRecordGetHorzLineLength, ANImageBinaryRecordSetHorzLineLength>(
        u"HorzLineLength"),
    KPropertyOf<ANImageBinaryRecordGetVertLineLength, ANImageBinaryRecordSetVertLineLength>(
        u"VertLineLength"),
};
K_OBJECT_TYPE(ANImageBinaryRecord, ANBinaryRecord, .properties = properties)

KResult ANImageBinaryRecord::CheckConsistency(const ANCheck& check) {
  if (Value(isrField) > 1)
    K_TRY(check.Report(isrField, -1, u"ISR field has invalid value in a image binary record"));
  if (!IsLineLength(HorzLineLength()))
    K_TRY(check.Report(hllField, -1, u"HLL field has invalid value in a image binary record"));
  if (!IsLineLength(VertLineLength()))
    K_TRY(check.Report(vllField, -1, u"VLL field has invalid value in a image binary record"));
  return ANBinaryRecord::CheckConsistency(check);
}

KResult ANImageBinaryRecord::MendLineLength() {
  constexpr KInt32 maxBytes = 0xFFFF / 8;
  const KInt32 length = HorzLineLength();
  if (!HasImageData() || data->size != KSizeType(length) * KSizeType(VertLineLength())) return 0;
  if (length > maxBytes) return KErrorReportW(keOverflow);
  StoreValue(hllField, length * 8);
  return 0;
}
KResult ANImageBinaryRecord::SetLineLengths(HKImage hImage) {
  K_TRY(SetValue(hllField, KInt32(hImage->width)));
  return SetValue(vllField, KInt32(hImage->height));
}

// ---- Its values ----

static KResult SetLineLength(HANImageBinaryRecord hRecord, KInt32 fieldNumber, KUInt16 value) {
  K_TRY(ANRecordCheckStandard(hRecord));
  K_VALID(hRecord->IsLineLength(value), value);
  return hRecord->SetValue(fieldNumber, value);
}
KResult ANImageBinaryRecordGetHorzLineLength(HANImageBinaryRecord hRecord, KUInt16* pValue) {
  return ANBinaryRecordGetValue(hRecord, ANImageBinaryRecord::hllField, pValue);
}
KResult ANImageBinaryRecordSetHorzLineLength(HANImageBinaryRecord hRecord, KUInt16 value) {
  return SetLineLength(hRecord, ANImageBinaryRecord::hllField, value);
}
KResult ANImageBinaryRecordGetVertLineLength(HANImageBinaryRecord hRecord, KUInt16* pValue) {
  return ANBinaryRecordGetValue(hRecord, ANImageBinaryRecord::vllField, pValue);
}
KResult ANImageBinaryRecordSetVertLineLength(HANImageBinaryRecord hRecord, KUInt16 value) {
  return SetLineLength(hRecord, ANImageBinaryRecord::vllField, value);
}

KResult ANImageBinaryRecordGetImageScanResolution(HANImageBinaryRecord hRecord, KBoolean* pValue) {
  return ANBinaryRecordGetValue(hRecord, ANImageBinaryRecord::isrField, pValue);
}
KResult ANImageBinaryRecordSetImageScanResolution(HANImageBinaryRecord hRecord, KBoolean value) {
  K_TRY(ANRecordCheckStandard(hRecord));
  return hRecord->SetValue(ANImageBinaryRecord::isrField, bool(value));
}
KResult ANImageBinaryRecordGetImageScanResolutionValue(HANImageBinaryRecord hRecord, KUInt32* pValue) {
  K_TRY(ANRecordCheckStandard(hRecord));
  K_NOT_NULL(pValue);
  return hRecord->GetScanResolution(pValue);
}
KResult ANImageBinaryRecordGetImageResolution(HANImageBinaryRecord hRecord, KUInt32* pValue) {
  K_TRY(ANRecordCheckStandard(hRecord));
  K_NOT_NULL(pValue);
  return hRecord->GetImageResolution(pValue);
}

KResult ANImageBinaryRecordToImage(HANImageBinaryRecord hRecord, KUInt32 flags, HKImage* phImage) {
  K_TRY(ANRecordCheckStandard(hRecord));
  K_NOT_NULL(phImage);
  return hRecord->ToImage(flags, phImage);
}
KResult ANImageBinaryRecordSetImage(HANImageBinaryRecord hRecord, HKImage hImage) {
  K_TRY(ANRecordCheckStandard(hRecord));
  K_NOT_NULL(hImage);
  return hRecord->SetImage(hImage);
}
