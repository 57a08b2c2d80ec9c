#include "media/capture/KMediaFormat.h"

#include <algorithm>

#include "core/base/KIntegerText.h"
#include "core/object/KError.h"

static constexpr KMember properties[] = {
    KPropertyOf<KMediaFormatGetMediaType>(u"MediaType"),
    KPropertyOf<KMediaFormatGetMediaSubtype, KMediaFormatSetMediaSubtype>(u"MediaSubtype"),
};

K_ENUM_TYPE(KMediaType)
K_STATIC_TYPE(KMediaTypes)
K_OBJECT_TYPE(KMediaFormat, KExpandableObject, .attributes = KAttributes::Public | KAttributes::Abstract,
              .properties = properties)

KResult KMediaFormat::IsCompatibleWith(HKMediaFormat, bool, KBoolean*) {
  return KErrorReportW(keNotImplemented);
}

KResult KMediaFormat::Equals(HKObject hOther, KBoolean* pResult) {
  auto* other = dynamic_cast<HKMediaFormat>(hOther);
  *pResult = false;
  return other && other->mediaType == mediaType ? IsCompatibleWith(other, true, pResult) : KResult(0);
}

KResult KMediaFormat::GetHashCode(KInt32* pValue) {
  *pValue = KInt32(KUInt32(mediaType) << 16 ^ mediaSubtype);
  return 0;
}

KResult KMediaFormat::SubtypeToString(std::span<const KNamedValue> names, HKString* phValue) const {
  constexpr KUInt32 fourCharacters = 0x1000000;  // from here on the value spells its own name
  const auto name = std::ranges::find(names, KInt64(mediaSubtype), &KNamedValue::value);
  return mediaSubtype < fourCharacters && name != names.end() ? KStringCreate(name->name, phValue)
                                                              : KUInt32ToStringN(mediaSubtype, u"C", phValue);
}

KResult KMediaFormatGetMediaType(HKMediaFormat hFormat, KMediaType* pValue) {
  K_GET(hFormat, mediaType, pValue);
}
KResult KMediaFormatGetMediaSubtype(HKMediaFormat hFormat, KUInt32* pValue) {
  K_GET(hFormat, mediaSubtype, pValue);
}

KResult KMediaFormatSetMediaType(HKMediaFormat hFormat, KMediaType value) {
  K_NOT_NULL(hFormat);
  K_ARGUMENT(value == KMediaType::Audio || value == KMediaType::Video, value, keArgumentEnum,
             "is an invalid enum value");
  hFormat->mediaType = value;
  return 0;
}

KResult KMediaFormatSetMediaSubtype(HKMediaFormat hFormat, KUInt32 value) {
  K_NOT_NULL(hFormat);
  return KSet(hFormat, hFormat->mediaSubtype, value, u"MediaSubtype");
}

KResult KMediaFormatIsCompatibleWith(HKMediaFormat hFormat, HKMediaFormat hOtherFormat, KBoolean exact,
                                     KBoolean* pResult) {
  if (pResult) *pResult = false;
  K_NOT_NULL(hFormat);
  K_NOT_NULL(pResult);
  return hFormat->IsCompatibleWith(hOtherFormat, exact, pResult);
}

KResult KMediaFormatCopy(HKMediaFormat hFormat, HKMediaFormat* phCopy) {
  HKObject hCopy;
  K_TRY(KObjectClone(hFormat, &hCopy));
  *phCopy = static_cast<HKMediaFormat>(hCopy);
  return 0;
}

bool KMediaFieldsMatch(std::span<const KUInt32> fields, std::span<const KUInt32> otherFields, bool exact) {
  return std::ranges::equal(fields, otherFields,
                            [=](KUInt32 a, KUInt32 b) { return a == b || (!exact && (a == 0 || b == 0)); });
}
