#include "core/base/KNames.h"

#include "core/base/KIntegerText.h"

namespace {

constexpr std::u16string_view trueName = u"True", falseName = u"False";

KResult AppendNames(const KEnumText& enumeration, KInt32 value, KStringBuilder& builder) {
  const KInt32 start = builder.Length();
  KInt32 rest = value;
  for (const KNamedValue& constant : enumeration.constants) {
    const KInt32 bits = KInt32(constant.value);
    if ((bits & value) != bits || !(bits & rest)) continue;  // more than the value, or nothing new
    if (builder.Length() > start) K_TRY(builder.Append(u", "));
    K_TRY(builder.Append(constant.name));
    rest &= ~bits;
  }
  if (!rest && value) return 0;
  builder.Truncate(start);
  return KInt32Text.append(&value, {}, builder);
}

KTextDefect ParseOne(const KEnumText& enumeration, std::u16string_view text, KInt32* pValue) {
  for (const KNamedValue& constant : enumeration.constants)
    if (constant.name == text) {
      *pValue = KInt32(constant.value);
      return {};
    }
  KTextDefect defect;
  if (KInt32Text.parse(text, {}, pValue, &defect) < 0 || defect)
    return u"Unknown name of an enumeration value";
  return {};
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

KResult KEnumAppendName(const KEnumText& enumeration, KInt32 value, KStringBuilder& builder) {
  for (const KNamedValue& constant : enumeration.constants)
    if (constant.value == value) return builder.Append(constant.name);
  return enumeration.isSet ? AppendNames(enumeration, value, builder)
                           : KInt32Text.append(&value, {}, builder);
}

KTextDefect KEnumParseName(const KEnumText& enumeration, std::u16string_view text, KInt32* pValue) {
  constexpr std::u16string_view separator = u", ";
  KInt32 joined = 0;
  for (;;) {
    const KSizeType end = enumeration.isSet ? text.find(separator) : text.npos;
    KInt32 value;
    if (const KTextDefect defect = ParseOne(enumeration, text.substr(0, end), &value)) return defect;
    joined |= value;
    if (end == text.npos) break;
    text.remove_prefix(end + separator.size());
  }
  *pValue = joined;
  return {};
}
