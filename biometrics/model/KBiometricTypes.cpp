#include "biometrics/model/KBiometricTypes.h"

#include "core/base/KFormat.h"
#include "core/object/KType.h"

static constexpr KMember qualityBlockFields[] = {
    KFieldOf<&KBiometricQualityBlock::score>(u"qualityScore"),
    KFieldOf<&KBiometricQualityBlock::vendorId>(u"qualityAlgorithmVendorId"),
    KFieldOf<&KBiometricQualityBlock::algorithmId>(u"qualityAlgorithmId"),
};

static KResult Text(const KBiometricQualityBlock& value, HKString* phString) {
  return KStringFormatW(phString,
                        u"{{QualityScore={BT}, QualityAlgorithmVendorId={US}, QualityAlgorithmId={US}}}",
                        value.score, value.vendorId, value.algorithmId);
}

K_ENUM_TYPE(KBiometricStatus)
K_ENUM_TYPE(KBiometricType)
K_ENUM_TYPE(KBiometricSubtype)
K_ENUM_TYPE(KBiometricCaptureOptions)
K_ENUM_TYPE(KBiometricOperations)
K_ENUM_TYPE(KMatchingSpeed)
K_ENUM_TYPE(KTemplateSize)
K_ENUM_TYPE(KMFusionType)
K_ENUM_TYPE(KAnomalousMatchingMode)
K_ENUM_TYPE(BiometricTemplateFormat)
K_STATIC_TYPE(KBiometricTypes)
K_STRUCT_TYPE(KBiometricQualityBlock, .toString = KTextOf<Text>, .fields = qualityBlockFields)

KResult KBiometricQualityToString(KUInt8 value, HKString* phString) {
  K_NOT_NULL(phString);
  if (value == kbqUnknown) return KStringCreate(u"Unknown", phString);
  if (value == kbqFailed) return KStringCreate(u"Failed", phString);
  return KStringFormatW(phString, value <= 100 ? u"{BT}%" : u"{BT}", value);
}

KResult KBiometricQualityBlockIsValid(const KBiometricQualityBlock* pValue, KBoolean* pIsValid) {
  K_NOT_NULL(pValue);
  K_NOT_NULL(pIsValid);
  constexpr KUInt16 standardVendorId = 0x0101;  // its algorithms are numbered from 1
  const bool isScoreValid = pValue->score <= 100 || pValue->score == kbqFailed;
  *pIsValid = isScoreValid && (pValue->vendorId == standardVendorId ? pValue->algorithmId != 0
                                                                    : pValue->algorithmId <= 0x7FFF);
  return 0;
}

KResult KBiometricQualityBlockCheckUnique(const KBiometricQualityBlock* arBlocks, KInt32 count,
                                          const KBiometricQualityBlock& block, KInt32 skipIndex) {
  for (KInt32 i = 0; i < count; i++)
    if (i != skipIndex && arBlocks[i].vendorId == block.vendorId &&
        arBlocks[i].algorithmId == block.algorithmId)
      return KErrorReportW(keArgument,
                           u"Biometric quality block of specified quality algorithm vendor Id and quality "
                           u"algorithm Id is already present");
  return 0;
}
