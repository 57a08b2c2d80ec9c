#include "biometrics/model/KFRecordQuality.h"

#include <algorithm>

namespace {

struct NfiqAlgorithm {
  KUInt16 vendorId, id;
};
NfiqAlgorithm AlgorithmOf(KUInt16 nfiqVersion) {
  return nfiqVersion == nfiqVersion1 ? NfiqAlgorithm{nfiq1VendorId, nfiq1AlgorithmId}
                                     : NfiqAlgorithm{nfiq2VendorId, nfiq2AlgorithmId};
}

constexpr KInt32 maxBlockOrientationsSize = 128;  // in either direction

}  // namespace

KResult KFRecordGetNfiq(HKFRecord hRecord, KUInt16 nfiqVersion, KUInt8* pValue) {
  K_NOT_NULL(pValue);
  K_TRY(NfiqCheckVersion(nfiqVersion));
  const auto [vendorId, id] = AlgorithmOf(nfiqVersion);
  return KFRecordGetQualityScore(hRecord, vendorId, id, pValue);
}

KResult KFRecordSetNfiq(HKFRecord hRecord, KUInt16 nfiqVersion, KUInt8 value) {
  K_NOT_NULL(hRecord);
  KBoolean isValid;
  K_TRY(NfiqScoreIsValid(nfiqVersion, value, &isValid));
  if (!isValid)
    return KErrorReportW(keArgument,
                         nfiqVersion == nfiqVersion1 ? u"Invalid NFIQ1 value" : u"Invalid NFIQ2 value");
  const auto [vendorId, id] = AlgorithmOf(nfiqVersion);
  return KFRecordSetQualityScore(hRecord, {value, vendorId, id});
}

KResult KFRecordGetQualityBlockIndex(HKFRecord hRecord, KUInt16 qualityAlgorithmVendorId,
                                     KUInt16 qualityAlgorithmId, KInt32* pIndex) {
  K_NOT_NULL(pIndex);
  K_NOT_NULL(hRecord);
  const KListOf<KBiometricQualityBlock>& blocks = hRecord->qualityBlocks;
  const auto block = std::ranges::find_if(blocks, [=](const KBiometricQualityBlock& b) {
    return b.vendorId == qualityAlgorithmVendorId && b.algorithmId == qualityAlgorithmId;
  });
  *pIndex = block == blocks.end() ? -1 : KInt32(block - blocks.begin());
  return 0;
}

KResult KFRecordGetQualityScore(HKFRecord hRecord, KUInt16 qualityAlgorithmVendorId,
                                KUInt16 qualityAlgorithmId, KUInt8* pQualityScore) {
  K_NOT_NULL(pQualityScore);
  KInt32 index;
  K_TRY(KFRecordGetQualityBlockIndex(hRecord, qualityAlgorithmVendorId, qualityAlgorithmId, &index));
  *pQualityScore = index < 0 ? kbqUnknown : hRecord->qualityBlocks[index].score;
  return 0;
}

KResult KFRecordSetQualityScore(HKFRecord hRecord, const KBiometricQualityBlock& block) {
  KInt32 index;
  K_TRY(KFRecordGetQualityBlockIndex(hRecord, block.vendorId, block.algorithmId, &index));
  if (block.score == kbqUnknown) return index < 0 ? KResult(0) : KFRecordRemoveQualityBlockAt(hRecord, index);
  return index < 0 ? KFRecordAddQualityBlock(hRecord, &block)
                   : KFRecordSetQualityBlock(hRecord, index, &block);
}

KResult KFRecordGetBlockOrientationsWidth(HKFRecord hRecord, KInt32* pValue) {
  K_GET(hRecord, blockOrientationsWidth, pValue);
}
KResult KFRecordGetBlockOrientationsHeight(HKFRecord hRecord, KInt32* pValue) {
  K_GET(hRecord, blockOrientationsHeight, pValue);
}

KResult KFRecordGetBlockOrientations(HKFRecord hRecord, KUInt8* arValue, KInt32 valueLength) {
  K_NOT_NULL(hRecord);
  if (valueLength != 0) K_NOT_NULL(arValue);
  K_ARGUMENT(valueLength >= hRecord->blockOrientations.count, valueLength, keArgument, "is insufficient");
  std::ranges::copy(hRecord->blockOrientations, arValue);
  return 0;
}

KResult KFRecordSetBlockOrientations(HKFRecord hRecord, KInt32 boWidth, KInt32 boHeight,
                                     const KUInt8* arValue, KInt32 valueLength) {
  K_NOT_NULL(hRecord);
  if (valueLength != 0) K_NOT_NULL(arValue);
  K_TRY(KFRecordSetBlockOrientationsSize(hRecord, boWidth, boHeight));
  const KInt32 count = hRecord->blockOrientations.count;
  K_ARGUMENT(valueLength >= count, valueLength, keArgument, "is less than boWidth times boHeight");
  std::copy_n(arValue, count, hRecord->blockOrientations.begin());
  return 0;
}

KResult KFRecordSetBlockOrientationsSize(HKFRecord hRecord, KInt32 boWidth, KInt32 boHeight) {
  K_NOT_NULL(hRecord);
  K_NOT_NEGATIVE(boWidth);
  K_IN_RANGE(boWidth, 0, maxBlockOrientationsSize);
  K_NOT_NEGATIVE(boHeight);
  K_IN_RANGE(boHeight, 0, maxBlockOrientationsSize);
  KListOf<KUInt8>& values = hRecord->blockOrientations;
  const KInt32 count = boWidth * boHeight;
  if (values.capacity < count) K_TRY(KListSetCapacity(&values, count));
  K_TRY(values.SetCount(count));
  hRecord->blockOrientationsWidth = boWidth;
  hRecord->blockOrientationsHeight = boHeight;
  return 0;
}

KResult KFRecordAddFeatureBlock(HKFRecord hRecord, KUInt16 version, KUInt16 flags,
                                std::span<const KUInt8> data) {
  K_NOT_NULL(hRecord);
  const KFFeatureBlock block{version, flags, hRecord->featureData.count, KInt32(data.size())};
  K_TRY(hRecord->featureBlocks.Reserve(hRecord->featureBlocks.count + 1));
  K_TRY(hRecord->featureData.AddRange(data));
  return hRecord->featureBlocks.Add(block);
}

KResult KFRecordCopyExtraBlocks(HKFRecord hRecord, HKFRecord hSource) {
  K_NOT_NULL(hRecord);
  K_NOT_NULL(hSource);
  const KInt32 count = hSource->featureBlocks.count;  // the two records may be one
  for (KInt32 i = 0; i < count; i++) {
    const KFFeatureBlock block = hSource->featureBlocks[i];
    K_TRY(KFRecordAddFeatureBlock(hRecord, block.version, block.flags, KFRecordFeatureData(*hSource, block)));
  }
  hRecord->hasFingerFeatures = hSource->hasFingerFeatures;
  hRecord->featuresVersion = hSource->featuresVersion;
  return 0;
}

KResult KFQualityAlgorithmIdLookup(KUInt16 algorithmId, KUInt16* pAlgorihtmIdValue) {
  K_NOT_NULL(pAlgorihtmIdValue);
  static constexpr KUInt16 ofFirstFamily[] = {0,      0x0100, 0x0100, 0x0101,
                                              0x0101, 0x0102, 0x0103, 0x0103};  // from 0x0100 on
  const KInt32 index = algorithmId - 0x0100;
  *pAlgorihtmIdValue = index >= 0 && index < KInt32(std::size(ofFirstFamily)) ? ofFirstFamily[index]
                       : algorithmId == 0x0201                                ? KUInt16(0x0200)
                                                                              : KUInt16(0);
  return 0;
}
