#include "core/base/KNames.h"

#include "core/base/KIntegerText.h"

namespace {

constexpr std::u16string_view trueName = u"True", falseName = u"False";

// The names of the bits, or the number when a bit has none.
KResult AppendBits(const KEnumText& enumeration, KInt32 value, KStringBuilder& builder) {
  KInt32 rest = enumeration.isSet ? value : 0;
  for (const KNamedValue& constant : enumeration.constants) {
    const KInt32 bits = KInt32(constant.value);
    if ((bits & value) != bits || !(bits & rest)) continue;  // more than the value, or nothing new
    if (builder.Length()) K_TRY(builder.Append(u", "));
    K_TRY(builder.Append(constant.name));
    rest &= ~bits;
  }
  if (!rest && builder.Length()) return 0;
  builder.Truncate(0);
  return KInt32Text.append(&value, {}, builder);
}

KResult ParseOne(const KEnumText& enumeration, std::u16string_view text, KInt32* pValue) {
  for (const KNamedValue& constant : enumeration.constants)
    if (constant.name == text) {
      *pValue = KInt32(constant.value);
      return 0;
    }
  KTextDefect defect;
  K_TRY(KInt32Text.parse(text, {}, pValue, &defect));
  return defect ? KErrorReportW(keArgumentFormat, u"Unknown name of an enumeration constant") : KResult(0);
}

}  // namespace

constexpr KValueText KBooleanText{
    sizeof(KBoolean),
    [](const void* pValue, std::u16string_view, KStringBuilder& builder) {
      return builder.Append(*static_cast<const KBoolean*>(pValue) ? trueName : falseName);
    },
    [](std::u16string_view text, std::u16string_view, void* pValue, KTextDefect* pDefect) {
      if (text == trueName || text == falseName)
        *static_cast<KBoolean*>(pValue) = text == trueName;
      else
        *pDefect = u"The string is neither True nor False";
      return KResult(0);
    }};

KResult KEnumToString(const KEnumText& enumeration, KInt32 value, HKString* phValue) {
  for (const KNamedValue& constant : enumeration.constants)
    if (constant.value == value) return KStringCreate(constant.name, phValue);
  KStringBuilder builder;
  K_TRY(AppendBits(enumeration, value, builder));
  return builder.ToString(phValue);
}

KResult KEnumParse(const KEnumText& enumeration, const KText& text, KInt32* pValue) {
  K_NOT_NULL(pValue);
  constexpr std::u16string_view separator = u", ";
  std::u16string_view rest = KStringViewW(text);
  KInt32 joined = 0;
  for (;;) {
    const KSizeType end = enumeration.isSet ? rest.find(separator) : rest.npos;
    KInt32 value;
    K_TRY(ParseOne(enumeration, rest.substr(0, end), &value));
    joined |= value;
    if (end == rest.npos) break;
    rest.remove_prefix(end + separator.size());
  }
  *pValue = joined;
  return 0;
}
