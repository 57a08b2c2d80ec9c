// What a record keeps beside its features: scores of quality algorithms, the orientation of each block of the
// image, and the data of neural networks.

#pragma once

#include "biometrics/model/KFRecord.h"
#include "biometrics/model/Nfiq.h"

KResult KFRecordGetNfiq(HKFRecord hRecord, KUInt16 nfiqVersion, KUInt8* pValue);  // kbqUnknown: none
KResult KFRecordSetNfiq(HKFRecord hRecord, KUInt16 nfiqVersion, KUInt8 value);
KResult KFRecordGetQualityBlockIndex(HKFRecord hRecord, KUInt16 qualityAlgorithmVendorId,
                                     KUInt16 qualityAlgorithmId, KInt32* pIndex);  // -1: none
KResult KFRecordGetQualityScore(HKFRecord hRecord, KUInt16 qualityAlgorithmVendorId,
                                KUInt16 qualityAlgorithmId, KUInt8* pQualityScore);
KResult KFRecordSetQualityScore(HKFRecord hRecord, const KBiometricQualityBlock& block);  // kbqUnknown: none

KResult KFRecordGetBlockOrientationsWidth(HKFRecord hRecord, KInt32* pValue);
KResult KFRecordGetBlockOrientationsHeight(HKFRecord hRecord, KInt32* pValue);
KResult KFRecordGetBlockOrientations(HKFRecord hRecord, KUInt8* arValue, KInt32 valueLength);
KResult KFRecordSetBlockOrientations(HKFRecord hRecord, KInt32 boWidth, KInt32 boHeight,
                                     const KUInt8* arValue, KInt32 valueLength);
KResult KFRecordSetBlockOrientationsSize(HKFRecord hRecord, KInt32 boWidth, KInt32 boHeight);

KResult KFRecordAddFeatureBlock(HKFRecord hRecord, KUInt16 version, KUInt16 flags,
                                std::span<const KUInt8> data);
KResult KFRecordCopyExtraBlocks(HKFRecord hRecord, HKFRecord hSource);
inline std::span<KUInt8> KFRecordFeatureData(const KFRecord& record, const KFFeatureBlock& block) {
  return record.featureData.Span().subspan(KSizeType(block.offset), KSizeType(block.size));
}

// The quality algorithm that belongs to a generator of templates, as standard records name it; 0: none.
KResult KFQualityAlgorithmIdLookup(KUInt16 algorithmId, KUInt16* pAlgorihtmIdValue);
constexpr bool KFIsFirstFamilyProductType(KUInt16 value) {
  return value == 0 || (value >= 0x0100 && value <= 0x0107);
}
constexpr bool KFIsSecondFamilyProductType(KUInt16 value) {
  return value == 0 || value == 0x0200 || value == 0x0201;
}
constexpr bool KFIsOwnQualityVendor(KUInt16 value) { return value == 49; }
