#include "core/object/KVersion.h"

#include "core/base/KFormat.h"
#include "core/base/KIntegerText.h"
#include "core/object/KType.h"

namespace {

KTextDefect ParseVersion(std::u16string_view text, KVersion* pValue) {
  const KSizeType point = text.find(u'.');
  if (point == text.npos) return u"No major/minor version separator";
  KUInt8 major, minor;
  KTextDefect defect;
  if (KUInt8Text.parse(text.substr(0, point), {}, &major, &defect) < 0 || defect)
    return u"Major version invalid";
  if (KUInt8Text.parse(text.substr(point + 1), {}, &minor, &defect) < 0 || defect)
    return u"Minor version invalid";
  *pValue = KVersion(major, minor);
  return {};
}

constexpr KAttributes attributes = KAttributes::Public | KAttributes::SignNeutral;

}  // namespace

constexpr KValueText KVersionText{
    sizeof(KVersion),
    [](const void* pValue, std::u16string_view, KStringBuilder& builder) {
      const auto& version = *static_cast<const KVersion*>(pValue);
      return KStringBuilderAppendFormatW(&builder, u"{I}.{I}", version.Major(), version.Minor());
    },
    [](std::u16string_view text, std::u16string_view, void* pValue, KTextDefect* pDefect) {
      *pDefect = ParseVersion(text, static_cast<KVersion*>(pValue));
      return KResult(0);
    }};

K_TYPE_GETTER(KVersion, .kind = ktkBasic, .baseTypeOf = KUInt16TypeOf, .value = &KValueOperationsOf<KVersion>,
              .abilities = ktaEquatable | ktaComparable | ktaParsable, .attributes = attributes,
              .toString = KTextToString<KVersionText>, .parse = KTextParse<KVersionText>)
K_TYPE_GETTER(
    KVersionRange, .kind = ktkBasic, .baseTypeOf = KUInt32TypeOf, .value = &KValueOperationsOf<KVersionRange>,
    .abilities = ktaEquatable, .attributes = attributes,
    .toString = [](const void* pValue, HKString hFormat, HKString* phValue) {
      return KVersionRangeToStringN(*static_cast<const KVersionRange*>(pValue), hFormat, phValue);
    })

KResult KVersionRangeToStringN(const KVersionRange& value, const KText& format, HKString* phValue) {
  const KVersion first = value.first, last = value.last;
  if (first == last) return KVersionToStringN(first, format, phValue);
  return KStringFormatW(phValue, u"{I}.{I}-{I}.{I}", first.Major(), first.Minor(), last.Major(),
                        last.Minor());
}
