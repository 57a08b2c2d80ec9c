#include "standards/iso/common/BdifTypes.h"

#include <algorithm>

#include "core/object/KType.h"

K_ENUM_TYPE(BdifStandard, .upperName = u"BDIF_Standard")
K_ENUM_TYPE(BdifCertificationSchemeId, .upperName = u"BDIF_Certification_Scheme_Id")
K_ENUM_TYPE(BdifGender, .upperName = u"BDIF_Gender")
K_ENUM_TYPE(BdifScaleUnits, .upperName = u"BDIF_Scale_Units")
K_ENUM_TYPE(BdifImageSourceType, .upperName = u"BDIF_Image_Source_Type")
K_ENUM_TYPE(BdifFPAnnotationCode, .upperName = u"Bdif_FP_Annotation_Code")
K_ENUM_TYPE(BdifFPCaptureDeviceTechnology, .upperName = u"Bdif_FP__Capture_Device_Technology")
K_ENUM_TYPE(BdifFPImpressionType, .upperName = u"BDIF_FP_Impression_Type")
K_ENUM_TYPE(BdifFPMinutiaRidgeEndingType, .upperName = u"Bdif_FP_Minutia_Ridge_Ending_Type")
K_ENUM_TYPE(BdifFPMinutiaType, .upperName = u"BDIF_FP_Minutia_Type")
K_ENUM_TYPE(BdifFPPosition, .upperName = u"BDIF_FP_Position")
K_ENUM_TYPE(BdifFPSegmentationStatus, .upperName = u"Bdif_FP_Segmentation_Status")
K_ENUM_TYPE(BdifFPatternClass, .upperName = u"BDIF_F_Pattern_Class")
K_ENUM_TYPE(BdifEyeColor, .upperName = u"BDIF_Eye_Color")
K_ENUM_TYPE(BdifHairColor, .upperName = u"BDIF_Hair_Color")
K_ENUM_TYPE(BdifFaceExpressionBitMask, .upperName = u"BDIF_Face_Expression_Bit_Mask")
K_ENUM_TYPE(BdifFaceExpression, .upperName = u"BDIF_Face_Expression")
K_ENUM_TYPE(BdifFaceFeaturePointType, .upperName = u"BDIF_Face_Feature_Point_Type")
K_ENUM_TYPE(BdifFacePostAcquisitionProcessing, .upperName = u"Bdif_Face_Post_Acquisition_Processing")
K_ENUM_TYPE(BdifFaceProperties, .upperName = u"BDIF_Face_Properties")
K_ENUM_TYPE(BdifFaceTemporalSemantics, .upperName = u"Bdif_Face_Temporal_Semantics")
K_ENUM_TYPE(BdifFaceSpatialSamplingRateLevel, .upperName = u"Bdif_Face_Spatial_Sampling_Rate_Level")
K_ENUM_TYPE(BdifEyePosition, .upperName = u"BDIF_Eye_Position")
K_ENUM_TYPE(BdifIrisImageFormat, .upperName = u"BDIF_Iris_Image_Format")
K_ENUM_TYPE(BdifIrisOrientation, .upperName = u"BDIF_Iris_Orientation")
K_ENUM_TYPE(BdifIrisScanType, .upperName = u"BDIF_Iris_Scan_Type")

KResult BdifVersionToString(KVersion version, KAChar* szValue) {
  K_NOT_NULL(szValue);
  szValue[0] = KAChar('0' + version.Major() / 10 % 10);
  szValue[1] = KAChar('0' + version.Major() % 10);
  szValue[2] = version.Minor() < 10 ? KAChar('0' + version.Minor()) : '\0';
  szValue[3] = '\0';
  return 0;
}

KResult BdifIsDeviceUniqueIdentifierValid(const KText& hText, KBoolean requireSixteen, KBoolean* pResult) {
  K_NOT_NULL(pResult);
  constexpr std::size_t fullLength = 16;
  const std::u16string_view text = KStringViewW(hText);
  const bool isLengthValid = requireSixteen ? text.size() == fullLength : text.size() <= fullLength;
  const bool isAscii = std::ranges::all_of(text, [](KWChar c) { return c < 128; });
  const bool isNone = std::ranges::all_of(text, [](KWChar c) { return c == u'0'; });
  *pResult = isLengthValid && isAscii && (isNone || text[0] == u'D' || text[0] == u'M' || text[0] == u'P');
  return 0;
}

KResult BdifDictionaryLookup(const KText& hName, const KNamedValue* arDictionary, KInt32 dictionaryLength,
                             KInt32* pValue, KBoolean* pResult) {
  K_NOT_NEGATIVE(dictionaryLength);
  if (dictionaryLength > 0) K_NOT_NULL(arDictionary);
  K_NOT_NULL(pValue);
  K_NOT_NULL(pResult);
  const std::span entries(arDictionary, KSizeType(dictionaryLength));
  const auto entry = std::ranges::find(entries, KStringViewW(hName), &KNamedValue::name);
  *pResult = entry != entries.end();
  if (*pResult) *pValue = KInt32(entry->value);
  return 0;
}
