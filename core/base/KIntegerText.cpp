#include "core/base/KIntegerText.h"

#include <charconv>
#include <cstring>

#include "core/base/KCharacters.h"
#include "core/base/KNumberFormat.h"

namespace {

struct Shape {  // what one body needs to know of an integer type
  KInt32 byteCount;
  bool isSigned;
  bool isPointer = false;

  KUInt64 Mask() const { return ~KUInt64(0) >> (64 - 8 * byteCount); }
};

constexpr int radixes[] = {10, 10, 16, 8, 2, 10, 16};  // of the number kinds

KResult ReadFormat(std::u16string_view text, const KWChar* message, KNumberFormat* pFormat) {
  K_TRY(KNumberFormatParse(text, pFormat));
  return pFormat->kind == KNumberKind::Exponent ? KErrorReportW(keArgumentFormat, message, u"szFormat")
                                                : KResult(0);
}

KResult AppendCode(KUInt64 code, KInt32 byteCount, bool isReversed, KStringBuilder& builder) {
  KWChar* room;
  K_TRY(builder.Extend(KSizeType(byteCount), &room));
  for (KInt32 i = 0; i < byteCount; i++, code >>= 8) room[isReversed ? byteCount - 1 - i : i] = code & 0xFF;
  return 0;
}

// `value` is extended to 64 bits with its sign.
KResult AppendInteger(KUInt64 value, Shape shape, std::u16string_view formatText, KStringBuilder& builder) {
  KNumberFormat format;
  K_TRY(ReadFormat(formatText, u"Invalid integer number format string", &format));
  const KUInt64 bits = value & shape.Mask();
  if (format.kind == KNumberKind::CharacterCode) {
    if (bits >> (8 * shape.byteCount - 8))
      return AppendCode(bits, shape.byteCount, format.Has(knfReversed), builder);
    format.precision = 2 * shape.byteCount;
  }
  if (format.kind == KNumberKind::General && shape.isPointer) {
    format.kind = KNumberKind::Hexadecimal;
    if (format.precision < 0) format.precision = 8;
  }

  const int radix = radixes[KInt32(format.kind)];
  const bool isNegative = radix == 10 && shape.isSigned && KInt64(value) < 0;
  const bool hasSign = isNegative || (radix == 10 && format.Has(knfSign));
  char digits[64];
  const auto digitCount =
      std::to_chars(digits, std::end(digits), isNegative ? 0 - value : bits, radix).ptr - digits;
  const auto zeroCount = std::max<std::ptrdiff_t>(format.precision - digitCount, 0);
  KWChar* room;
  K_TRY(builder.Extend(KSizeType(hasSign + zeroCount + digitCount), &room));
  if (hasSign) *room++ = isNegative ? u'-' : u'+';
  room = std::fill_n(room, zeroCount, u'0');
  for (std::ptrdiff_t i = 0; i < digitCount; i++)
    room[i] = KWChar(digits[i] >= 'a' && !format.Has(knfLower) ? digits[i] - 'a' + 'A' : digits[i]);
  return 0;
}

const KTextDefect overflow{keOverflow, nullptr};

// Multiplies by the radix and adds the digit unless that passes the limit.
bool AddDigit(KUInt64& value, int radix, int digit, KUInt64 limit) {
  if (value > (limit - KUInt64(digit)) / KUInt64(radix)) return false;
  value = value * KUInt64(radix) + KUInt64(digit);
  return true;
}

KTextDefect CheckEnd(std::u16string_view end, bool isAllowed) {  // it begins with white space
  if (end.empty()) return {};
  if (!isAllowed) return u"Trailing whitespace is not allowed";
  for (const KWChar c : end) {
    if (const KTextDefect defect = KNumberRefuse(c)) return defect;
    if (!KCharIsAsciiSpace(c)) return u"Unexpected non-whitespace";
  }
  return {};
}

// Here and below, a defect of what follows the number comes before those of the number as a whole.
KTextDefect ParseDigits(std::u16string_view text, Shape shape, int radix, bool mayHaveSign,
                        const KTextDefect& later, KUInt64* pValue) {
  const bool isSignedDecimal = radix == 10 && shape.isSigned;
  const KUInt64 limit = isSignedDecimal ? shape.Mask() / 2 + 1 : shape.Mask();
  KUInt64 value = 0;
  bool isNegative = false, hasDigits = false;
  for (const KWChar& c : text) {
    if (const KTextDefect defect = KNumberRefuse(c)) return defect;
    if (const int digit = KWCharToHexDigit(c); digit >= 0 && digit < radix) {
      if (!AddDigit(value, radix, digit, limit)) return overflow;
      hasDigits = true;
    } else if ((c == u'+' || c == u'-') && &c == text.data()) {
      if (!mayHaveSign) return u"Sign is not allowed";
      isNegative = c == u'-';
      if (isNegative && !shape.isSigned) return u"Negative sign character is not allowed";
    } else {
      return u"Unexpected non-digit character";
    }
  }
  if (later) return later;
  if (!hasDigits) return u"No digits found in string";
  if (isSignedDecimal && !isNegative && value == limit) return overflow;
  *pValue = isNegative ? 0 - value : value;
  return {};
}

// As many characters as the type has bytes are the code itself; else the text is a hexadecimal number.
KTextDefect ParseCode(std::u16string_view text, Shape shape, bool isReversed, const KTextDefect& later,
                      KUInt64* pValue) {
  KUInt64 code = 0, number = 0;
  bool isNumber = true;
  KInt32 count = 0;
  for (const KWChar c : text) {
    if (const KTextDefect defect = KNumberRefuse(c)) return defect;
    const int digit = KWCharToHexDigit(c);
    isNumber = isNumber && digit >= 0;
    if (count >= shape.byteCount && !isNumber) return u"Unexpected non-digit character";
    if (isNumber && !AddDigit(number, 16, digit, shape.Mask())) return overflow;
    if (count < shape.byteCount) code |= KUInt64(c) << 8 * (isReversed ? shape.byteCount - 1 - count : count);
    count++;
  }
  if (later) return later;
  if (!count) return u"No digits found in string";
  if (count != shape.byteCount && !isNumber) return u"Invalid CC in string";
  *pValue = count == shape.byteCount ? code : number;
  return {};
}

KTextDefect ParseInteger(std::u16string_view text, Shape shape, const KNumberFormat& format,
                         KUInt64* pValue) {
  const bool isGeneral = format.kind == KNumberKind::General;
  const auto spaceAt = [&](KSizeType index) { return index < text.size() && KCharIsAsciiSpace(text[index]); };
  KSizeType begin = 0;
  while (spaceAt(begin)) begin++;
  KSizeType end = begin;
  while (end < text.size() && !spaceAt(end)) end++;
  if (begin && !isGeneral && !format.Has(knfLeadingSpace)) return u"Leading whitespace is not allowed";

  const auto number = text.substr(begin, end - begin);
  const KTextDefect later = CheckEnd(text.substr(end), isGeneral || format.Has(knfTrailingSpace));
  if (format.kind == KNumberKind::CharacterCode)
    return ParseCode(number, shape, format.Has(knfReversed), later, pValue);
  const int radix = isGeneral && shape.isPointer ? 16 : radixes[KInt32(format.kind)];
  const bool mayHaveSign = isGeneral ? !shape.isPointer : format.Has(knfSign);
  return ParseDigits(number, shape, radix, mayHaveSign, later, pValue);
}

template <class T>
KUInt64 Extended(T value) {
  return KUInt64(KInt64(value));
}
template <>
KUInt64 Extended(KPointer value) {
  return reinterpret_cast<std::uintptr_t>(value);
}

template <class T>
constexpr Shape shapeOf{sizeof(T), std::is_signed_v<T>};
template <>
constexpr Shape shapeOf<KPointer>{sizeof(KPointer), true, true};
template <>
constexpr Shape shapeOf<KResult> = shapeOf<KInt32>;

template <class T>
constexpr KValueText textOf{
    sizeof(T),
    [](const void* pValue, std::u16string_view format, KStringBuilder& builder) {
      return AppendInteger(Extended(*static_cast<const T*>(pValue)), shapeOf<T>, format, builder);
    },
    [](std::u16string_view text, std::u16string_view formatText, void* pValue, KTextDefect* pDefect) {
      KNumberFormat format;
      K_TRY(ReadFormat(formatText, u"Invalid integer number parse format string", &format));
      KUInt64 value;
      *pDefect = ParseInteger(text, shapeOf<T>, format, &value);
      if (!*pDefect) std::memcpy(pValue, &value, sizeof(T));  // the low bytes come first
      return KResult(0);
    }};

}  // namespace

constexpr KValueText KInt8Text = textOf<KInt8>;
constexpr KValueText KUInt8Text = textOf<KUInt8>;
constexpr KValueText KInt16Text = textOf<KInt16>;
constexpr KValueText KUInt16Text = textOf<KUInt16>;
constexpr KValueText KInt32Text = textOf<KInt32>;
constexpr KValueText KUInt32Text = textOf<KUInt32>;
constexpr KValueText KInt64Text = textOf<KInt64>;
constexpr KValueText KUInt64Text = textOf<KUInt64>;
constexpr KValueText KSizeTypeText = textOf<KSizeType>;
constexpr KValueText KSSizeTypeText = textOf<KSSizeType>;
constexpr KValueText KPointerText = textOf<KPointer>;
constexpr KValueText KResultText = textOf<KResult>;
