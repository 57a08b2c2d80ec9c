// Classes of characters, their case and their worth as digits. Only 0 to 9 are digits, only A to F and a to f
// hexadecimal letters. Letters and case are those of Unicode on every machine.

#pragma once

#include "core/base/KValueText.h"

K_VALUE_TEXT(KAChar, KAChar);
K_VALUE_TEXT(KWChar, KWChar);

constexpr bool KWCharIsAscii(KWChar ch) { return ch < 128; }
constexpr bool KWCharIsDigit(KWChar ch) { return ch >= u'0' && ch <= u'9'; }
constexpr KInt32 KWCharToHexDigit(KWChar ch) {  // -1, here and below: no digit
  if (KWCharIsDigit(ch)) return ch - u'0';
  const KWChar lower = ch | 0x20;
  return lower >= u'a' && lower <= u'f' ? lower - u'a' + 10 : -1;
}
constexpr bool KWCharIsHexDigit(KWChar ch) { return KWCharToHexDigit(ch) >= 0; }
constexpr KInt32 KWCharToDigit(KWChar ch) { return KWCharIsDigit(ch) ? ch - u'0' : -1; }
constexpr KInt32 KWCharToBinaryDigit(KWChar ch) { return ch == u'0' || ch == u'1' ? ch - u'0' : -1; }
constexpr KWChar KWCharFromDigit(KInt32 digit) {  // NUL, here and below: no such digit
  return digit >= 0 && digit <= 9 ? KWChar(u'0' + digit) : u'\0';
}
constexpr KAChar KCharFromHexDigit(KInt32 digit, KBoolean isLowerCase) {
  return digit < 0 || digit > 15 ? '\0' : (isLowerCase ? "0123456789abcdef" : "0123456789ABCDEF")[digit];
}
constexpr bool KCharIsAsciiSpace(KWChar ch) { return ch == u' ' || (ch >= u'\t' && ch <= u'\r'); }

bool KWCharIsLetter(KWChar ch);
bool KWCharIsLower(KWChar ch);
bool KWCharIsUpper(KWChar ch);
bool KWCharIsWhiteSpace(KWChar ch);
KWChar KWCharToLower(KWChar ch);
KWChar KWCharToUpper(KWChar ch);

// A narrow character above 127 is a part of one: it belongs to no class and has no case.
constexpr bool KACharIsAscii(KAChar ch) { return KUInt8(ch) < 128; }
constexpr bool KACharIsDigit(KAChar ch) { return KWCharIsDigit(KUInt8(ch)); }
constexpr bool KACharIsLetter(KAChar ch) { return (ch >= 'A' && ch <= 'Z') || (ch >= 'a' && ch <= 'z'); }
constexpr KInt32 KACharToDigit(KAChar ch) { return KWCharToDigit(KUInt8(ch)); }
constexpr KInt32 KACharToHexDigit(KAChar ch) { return KWCharToHexDigit(KUInt8(ch)); }
constexpr KAChar KACharFromDigit(KInt32 digit) { return KAChar(KWCharFromDigit(digit)); }
constexpr KAChar KACharToUpper(KAChar ch) { return ch >= 'a' && ch <= 'z' ? KAChar(ch - 'a' + 'A') : ch; }
