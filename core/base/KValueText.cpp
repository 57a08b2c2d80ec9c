#include "core/base/KValueText.h"

#include <cstring>

namespace {

template <class C>
KResult CopyChars(std::basic_string_view<C> text, C* szValue, KInt32 valueLength) {
  if (szValue) {
    K_ARGUMENT(valueLength >= 0 && KSizeType(valueLength) >= text.size(), valueLength, keArgument,
               "is insufficient");
    text.copy(szValue, text.size());
  }
  return KInt32(text.size());
}

KResult ParseView(const KValueText& type, std::u16string_view text, const KText& format, bool isTry,
                  void* pValue, KBoolean* pResult) {
  K_NOT_NULL(pValue);
  if (isTry) K_NOT_NULL(pResult);
  KTextDefect defect;
  K_TRY(type.parse(text, KStringViewW(format), pValue, &defect));
  if (defect) std::memset(pValue, 0, type.valueSize);
  if (isTry) *pResult = !defect;
  return !defect || isTry ? KResult(0) : KErrorReportW(defect.code, defect.message);
}

template <class C>
KResult CheckChars(const C* arValue, KInt32 valueLength, std::basic_string_view<C>* pText) {
  K_ARGUMENT(valueLength >= -1, valueLength, keArgumentOutOfRange, "is less than minus one");
  if (valueLength > 0) K_NOT_NULL(arValue);
  if (arValue)
    *pText = valueLength == -1 ? std::basic_string_view<C>(arValue)
                               : std::basic_string_view<C>(arValue, KSizeType(valueLength));
  return 0;
}

}  // namespace

KResult KValueText::ToString(const void* pValue, const KText& format, HKString* phValue) const {
  K_NOT_NULL(phValue);
  KStringBuilder builder;
  K_TRY(append(pValue, KStringViewW(format), builder));
  return builder.ToString(phValue);
}

KResult KValueText::ToChars(const void* pValue, const KText& format, KAChar* szValue,
                            KInt32 valueLength) const {
  KStringBuilder builder;
  K_TRY(append(pValue, KStringViewW(format), builder));
  return CopyChars<KAChar>(KToNarrow(builder.View()), szValue, valueLength);
}

KResult KValueText::ToChars(const void* pValue, const KText& format, KWChar* szValue,
                            KInt32 valueLength) const {
  KStringBuilder builder;
  K_TRY(append(pValue, KStringViewW(format), builder));
  return CopyChars(builder.View(), szValue, valueLength);
}

KResult KValueText::Parse(const KText& text, const KText& format, bool isTry, void* pValue,
                          KBoolean* pResult) const {
  return ParseView(*this, KStringViewW(text), format, isTry, pValue, pResult);
}

KResult KValueText::Parse(const KAChar* arValue, KInt32 valueLength, const KText& format, bool isTry,
                          void* pValue, KBoolean* pResult) const {
  std::string_view text;
  K_TRY(CheckChars(arValue, valueLength, &text));
  KStringBuilder wide;
  K_TRY(wide.Append(text));
  return ParseView(*this, wide.View(), format, isTry, pValue, pResult);
}

KResult KValueText::Parse(const KWChar* arValue, KInt32 valueLength, const KText& format, bool isTry,
                          void* pValue, KBoolean* pResult) const {
  std::u16string_view text;
  K_TRY(CheckChars(arValue, valueLength, &text));
  return ParseView(*this, text, format, isTry, pValue, pResult);
}
