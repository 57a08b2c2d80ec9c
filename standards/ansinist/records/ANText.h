// What the traditional encoding is made of: texts, each with a separator behind it. Only the separator of the
// highest kind stands where several things end.

#pragma once

#include <charconv>

#include "core/services/lists/KList.h"

enum : KUInt8 { anEndOfRecord = 0x1C, anEndOfField = 0x1D, anEndOfSubField = 0x1E, anEndOfItem = 0x1F };
constexpr bool ANIsSeparator(KInt32 byte) { return byte >= anEndOfRecord && byte <= anEndOfItem; }

using ANTexts = KListOf<KRef<KString>>;

template <class T>  // digits and nothing else; a type without a sign takes none
bool ANReadNumber(std::string_view text, T* pValue, int base = 10) {
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), *pValue, base);
  return error == std::errc() && end == text.data() + text.size();
}
