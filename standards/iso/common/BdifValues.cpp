#include "standards/iso/common/BdifValues.h"

#include <algorithm>

#include "core/base/KFormat.h"
#include "core/base/KStringOperations.h"
#include "core/object/KType.h"

namespace {

constexpr KMember certificationFields[] = {
    KFieldOf<&BdifCertificationBlock::certificationAuthorityId>(u"certificationAuthorityId"),
    KFieldOf<&BdifCertificationBlock::certificationSchemeId>(u"certificationSchemeId"),
};
constexpr KMember annotationFields[] = {
    KFieldOf<&BdifFPAnnotation::fingerPosition>(u"FingerPosition"),
    KFieldOf<&BdifFPAnnotation::annotationCode>(u"AnnotationCode"),
};
constexpr KMember extendedDataFields[] = {
    KFieldOf<&BdifFPExtendedData::code>(u"Code"),
    KFieldOf<&BdifFPExtendedData::data>(u"HData"),
};
constexpr KMember neighborFields[] = {
    KFieldOf<&BdifFPMinutiaNeighbor::index>(u"Index"),
    KFieldOf<&BdifFPMinutiaNeighbor::ridgeCount>(u"RidgeCount"),
};

KResult CertificationText(const BdifCertificationBlock& value, HKString* phString) {
  return KStringFormatW(phString, u"{{CertificationAuthorityId={US}, CertificationSchemeId={BT}}}",
                        value.certificationAuthorityId, value.certificationSchemeId);
}
KResult AnnotationText(const BdifFPAnnotation& value, HKString* phString) {
  return KStringFormatW(phString, u"{{fingerPosition={V}, annotationCode={V}}}", BdifFPPositionTypeOf,
                        &value.fingerPosition, sizeof value.fingerPosition, BdifFPAnnotationCodeTypeOf,
                        &value.annotationCode, sizeof value.annotationCode);
}
KResult ExtendedDataText(const BdifFPExtendedData& value, HKString* phString) {
  return KStringFormatW(phString, u"{{code={US}, hData={O}}}", value.code, value.data);
}
KResult NeighborText(const BdifFPMinutiaNeighbor& value, HKString* phString) {
  return KStringFormatW(phString, u"{{Index={I}, RidgeCount={BT}}}", value.index, value.ridgeCount);
}

KResult AngleText(KInt32 angle, KInt32 largest, KDouble degreesPerUnit, HKString* phValue) {
  return angle <= largest ? KStringFormatW(phValue, u"{D:F1~}\u00B0", angle * degreesPerUnit)
                          : KStringFormatW(phValue, u"{I}", angle);
}

}  // namespace

K_STRUCT_TYPE(BdifCertificationBlock, .toString = KTextOf<CertificationText>, .fields = certificationFields)
K_STRUCT_TYPE(BdifFPAnnotation, .toString = KTextOf<AnnotationText>, .fields = annotationFields)
K_STRUCT_TYPE(BdifFPExtendedData, .toString = KTextOf<ExtendedDataText>, .fields = extendedDataFields)
K_STRUCT_TYPE(BdifFPMinutiaNeighbor, .toString = KTextOf<NeighborText>, .fields = neighborFields)

KResult BdifCheckCertificationBlock(HKObject, const BdifCertificationBlock& value, KInt32, bool) {
  if (KEnumIsValid(value.certificationSchemeId)) return 0;
  return KErrorReportW(keFailed, u"Certification block's scheme Id is invalid");
}

bool BdifFPExtendedData::operator==(const BdifFPExtendedData& other) const {
  return code == other.code && std::ranges::equal(KBufferBytes(data), KBufferBytes(other.data));
}

KResult BdifMinutiaAngleToString(KInt32 angle, const KText& hFormat, HKString* phValue) {
  K_NOT_NULL(phValue);
  if (angle == kfNoAngle) return KStringCreate(u"None", phValue);
  if (angle < 0) return KStringFormatW(phValue, u"{I}", angle);
  const auto ansi = [=](HKString* phText) { return AngleText(angle, 179, 2, phText); };
  const auto iso = [=](HKString* phText) { return AngleText(angle, 255, 180 / 128., phText); };
  KBoolean isAnsi, isIso;
  K_TRY(KStringEquals(hFormat, u"ANSI", true, &isAnsi));
  K_TRY(KStringEquals(hFormat, u"ISO", true, &isIso));
  if (isAnsi) return ansi(phValue);
  if (isIso) return iso(phValue);
  KRef<KString> ansiText, isoText;
  K_TRY(ansi(ansiText.Out()));
  K_TRY(iso(isoText.Out()));
  return KStringFormatW(phValue, u"{{ANSI: {NS}, ISO: {NS}}}", ansiText, isoText);
}
