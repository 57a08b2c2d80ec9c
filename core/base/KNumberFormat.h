// Number format strings, shared by all numeric types: a letter, up to two digits of precision, modifiers.
//
//   "D3"  007       "H8"  000000FF    "F2"  1.50       "F2~"  1.5        "P0"  12%
//   "E2"  1.50E+000 "D+"  +5          "G!"  NaN may be written and read

#pragma once

#include "core/base/KValueText.h"

enum class KNumberKind { General, Decimal, Hexadecimal, Octal, Binary, Exponent, CharacterCode };

enum : KUInt32 {
  knfExact = 0x08,           // "=", off with "~": as many digits as the precision says, zeros included
  knfSign = 0x10,            // "+": a plus sign is written; a sign may be read
  knfLower = 0x20,           // the letter is in lower case, and so are those of the text
  knfPercent = 0x40,         // "%"
  knfSpecial = 0x80,         // "!": the words NaN and Infinity
  knfLeadingSpace = 0x100,   // "<": may be read, as with the next one
  knfTrailingSpace = 0x200,  // ">"
  knfReversed = 0x400,       // "^": of a character code, the first character in the highest byte
};

struct KNumberFormat {
  KNumberKind kind = KNumberKind::General;
  KUInt32 flags = 0;
  KInt32 precision = -1;  // none given

  bool Has(KUInt32 bits) const { return flags & bits; }
};

KResult KNumberFormatParse(std::u16string_view text, KNumberFormat* pFormat);

// No number has such a character in its text.
inline KTextDefect KNumberRefuse(KWChar c) {
  if (!c) return u"NULL character inside string";
  if (c > 127) return u"Non-ASCII character inside string";
  return {};
}
