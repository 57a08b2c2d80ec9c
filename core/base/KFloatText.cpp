#include "core/base/KFloatText.h"

#include <algorithm>
#include <charconv>
#include <cmath>

#include "core/base/KCharacters.h"
#include "core/base/KIntegerText.h"
#include "core/base/KNumberFormat.h"

namespace {

struct Shape {  // what one body needs to know of a floating-point type
  KInt32 digitCount;
  KInt32 lowestExponent, highestExponent;  // that may be read, of the point before the first digit
};
template <class T>
constexpr Shape shapeOf{16, -324, 308};
template <>
constexpr Shape shapeOf<KSingle>{7, -45, 38};

constexpr std::u16string_view nanName = u"NaN", infinityName = u"Infinity";
constexpr const KWChar* outOfRange = u"Value is either to small or to large";

struct Digits {  // d.ddd times ten to the exponent
  KUInt8 digits[17] = {};
  KInt32 exponent = 0;

  KUInt8 At(KInt32 index) const { return index >= 0 && index < KInt32(sizeof(digits)) ? digits[index] : 0; }
};

// The shortest digits that name the value; where they are too many, the nearest that are allowed.
template <class T>
Digits DigitsOf(T value) {
  char text[32];
  const char* end = std::to_chars(text, std::end(text), std::abs(value), std::chars_format::scientific).ptr;
  Digits result;
  KInt32 count = 0;
  const char* p = text;
  for (; *p != 'e'; p++)
    if (*p != '.') result.digits[count++] = KUInt8(*p - '0');
  std::from_chars(p[1] == '+' ? p + 2 : p + 1, end, result.exponent);
  const KInt32 allowed = shapeOf<T>.digitCount;
  if (count > allowed)
    (void)KDigitsRound(result.digits, count, &result.exponent, allowed - 1 - result.exponent);
  return result;
}

KResult AppendDigits(Digits digits, bool isNegative, KInt32 digitCount, const KNumberFormat& format,
                     KStringBuilder& builder) {
  constexpr KInt32 everyDigit = 500;
  const bool isExact = format.Has(knfExact), isPrecise = format.precision >= 0;
  if (format.Has(knfPercent)) digits.exponent += 2;
  KInt32 precision = isPrecise ? format.precision : digitCount - 1;
  const bool isFixed =
      format.kind == KNumberKind::Decimal ||
      (format.kind == KNumberKind::General && digits.exponent > -5 && digits.exponent < precision);
  if (isFixed && !isPrecise) precision = isExact ? 2 : everyDigit;
  K_TRY(KDigitsRound(digits.digits, digitCount, &digits.exponent,
                     isFixed ? precision : precision - digits.exponent));

  KInt32 last = digitCount - 1;  // that is not zero
  while (last >= 0 && !digits.digits[last]) last--;
  const KInt32 units = isFixed ? digits.exponent : 0;  // the digit before the point
  const KInt32 start = builder.Length();
  KWChar* p;
  K_TRY(builder.Extend(KSizeType(std::abs(digits.exponent) + std::max(format.precision, 0) + 40), &p));
  const KWChar* begin = p;
  if (last >= 0 && (isNegative || format.Has(knfSign))) *p++ = isNegative ? u'-' : u'+';
  *p++ = KWChar(u'0' + digits.At(std::min(units, 0)));
  for (KInt32 i = 1; i <= units; i++) *p++ = KWChar(u'0' + digits.At(i));
  if (isExact ? precision > 0 : last > units) *p++ = u'.';
  for (KInt32 i = 1; i <= precision && (isExact || units + i <= last); i++)
    *p++ = KWChar(u'0' + digits.At(units + i));
  if (!isFixed && (isExact || digits.exponent)) {
    *p++ = format.Has(knfLower) ? u'e' : u'E';
    *p++ = digits.exponent < 0 ? u'-' : u'+';
    char text[3];
    const auto length = std::to_chars(text, std::end(text), std::abs(digits.exponent)).ptr - text;
    if (isExact) p = std::fill_n(p, 3 - length, u'0');
    p = std::copy_n(text, length, p);
  }
  if (format.Has(knfPercent)) *p++ = u'%';
  builder.Truncate(start + KInt32(p - begin));
  return 0;
}

template <class T>
KResult AppendFloat(T value, std::u16string_view formatText, KStringBuilder& builder) {
  KNumberFormat format;
  K_TRY(KNumberFormatParse(formatText, &format));
  if (format.kind != KNumberKind::General && format.kind != KNumberKind::Decimal &&
      format.kind != KNumberKind::Exponent)
    return KErrorReportW(keArgumentFormat, u"Invalid floating-point number format string", u"szFormat");
  if (std::isfinite(value)) [[likely]]
    return AppendDigits(DigitsOf(value), std::signbit(value), shapeOf<T>.digitCount, format, builder);
  K_VALID(format.Has(knfSpecial), value);
  if (std::isnan(value)) return builder.Append(nanName);
  if (value < 0 || format.Has(knfSign)) K_TRY(builder.Append(value < 0 ? u'-' : u'+'));
  return builder.Append(infinityName);
}

// Digits on their way to a value, nearest to all of them however many there are: beyond so many, only whether
// there are more makes a difference.
class Mantissa {
 public:
  void Add(int digit) {
    if (count < maxCount)
      text[count++] = char('0' + digit);
    else if (digit)
      text[maxCount - 1] |= 1;
  }
  bool IsEmpty() const { return !count; }

  template <class T>
  T Value(KInt32 exponent, bool isNegative) {  // of the point before the first digit
    text[count] = 'e';
    const char* end = std::to_chars(text + count + 1, std::end(text), exponent - count).ptr;
    T value = 0;
    if (std::from_chars(text, end, value).ec != std::errc()) value = 0;  // too small for the type
    return isNegative ? -value : value;
  }

 private:
  static constexpr KInt32 maxCount = 800;  // a point half-way between two doubles has no more than 767
  KInt32 count = 0;
  char text[maxCount + 16];
};

// Takes the digits and the point off the text. The exponent is that of the point before the first digit.
KTextDefect ParseMantissa(std::u16string_view& text, Mantissa& mantissa, KInt64* pExponent) {
  bool hasPoint = false, hasDigits = false;
  KInt64 exponent = 0;
  for (; !text.empty(); text.remove_prefix(1)) {
    if (text[0] == u'.') {
      if (hasPoint) return u"Unexpected period";
      hasPoint = true;
      continue;
    }
    const KInt32 digit = KWCharToDigit(text[0]);
    if (digit < 0) break;
    hasDigits = true;
    if (digit || !mantissa.IsEmpty()) {
      mantissa.Add(digit);
      exponent += !hasPoint;
    } else {
      exponent -= hasPoint;
    }
  }
  if (!hasDigits) return u"No integer or fraction digits found in string";
  *pExponent = mantissa.IsEmpty() ? 1 : exponent;
  return {};
}

KTextDefect ParseExponent(std::u16string_view text, bool isAllowed, KInt64* pExponent) {
  if (!isAllowed || (text[0] | 0x20) != u'e')
    return u"Number string ending either is not exponent or exponential form is not allowed";
  KInt32 exponent;
  KTextDefect defect;
  if (KInt32Text.parse(text.substr(1), u"D+", &exponent, &defect) < 0 || defect)
    return u"Number exponent is not a valid integer string";
  *pExponent += exponent;
  return {};
}

KTextDefect TrimSpace(std::u16string_view& text, bool mayLead, bool mayTrail) {
  const auto isSpace = [](KWChar c) { return KCharIsAsciiSpace(c); };
  const auto first = std::find_if_not(text.begin(), text.end(), isSpace);
  if (first != text.begin() && !mayLead) return u"Leading whitespace is not allowed";
  text.remove_prefix(KSizeType(first - text.begin()));
  const auto last = std::find_if_not(text.rbegin(), text.rend(), isSpace);
  if (last != text.rbegin() && !mayTrail) return u"Trailing whitespace is not allowed";
  text.remove_suffix(KSizeType(last - text.rbegin()));
  return {};
}

bool IsWord(std::u16string_view text, std::u16string_view word) {
  return std::equal(text.begin(), text.end(), word.begin(), word.end(),
                    [](KWChar a, KWChar b) { return (a | 0x20) == (b | 0x20); });
}

template <class T>
KTextDefect ParseFloat(std::u16string_view text, const KNumberFormat& format, T* pValue) {
  const bool isGeneral = format.kind == KNumberKind::General;
  for (const KWChar c : text) {
    if (!c) return u"NULL character inside string";
    if (!KWCharIsAscii(c)) return u"Non-ASCII character inside string";
  }
  if (const KTextDefect defect = TrimSpace(text, isGeneral || format.Has(knfLeadingSpace),
                                           isGeneral || format.Has(knfTrailingSpace)))
    return defect;
  bool isNegative = false;
  if (!text.empty() && (text[0] == u'+' || text[0] == u'-')) {
    if (!isGeneral && !format.Has(knfSign)) return u"Sign is not allowed";
    isNegative = text[0] == u'-';
    text.remove_prefix(1);
  }
  const bool isPercent = format.Has(knfPercent);
  if (isPercent && text.ends_with(u'%')) text.remove_suffix(1);

  if (IsWord(text, nanName)) {
    if (!format.Has(knfSpecial)) return u"NaN is not allowed";
    *pValue = std::numeric_limits<T>::quiet_NaN();
    return {};
  }
  if (IsWord(text, infinityName)) {
    if (!format.Has(knfSpecial)) return u"Infinity is not allowed";
    *pValue = isNegative ? -std::numeric_limits<T>::infinity() : std::numeric_limits<T>::infinity();
    return {};
  }

  Mantissa mantissa;
  KInt64 exponent;
  if (const KTextDefect defect = ParseMantissa(text, mantissa, &exponent)) return defect;
  if (isPercent) exponent -= 2;
  const bool hasExponent = !text.empty();
  if (hasExponent)
    if (const KTextDefect defect =
            ParseExponent(text, isGeneral || format.kind == KNumberKind::Exponent, &exponent))
      return defect;
  constexpr Shape shape = shapeOf<T>;
  if (exponent > shape.highestExponent || (hasExponent && exponent < shape.lowestExponent))
    return {keOverflow, outOfRange};
  const bool isZero = mantissa.IsEmpty() || exponent < shape.lowestExponent;
  *pValue = isZero ? (isNegative ? -T(0) : T(0)) : mantissa.Value<T>(KInt32(exponent), isNegative);
  return {};
}

template <class T>
constexpr KValueText textOf{
    sizeof(T),
    [](const void* pValue, std::u16string_view format, KStringBuilder& builder) {
      return AppendFloat(*static_cast<const T*>(pValue), format, builder);
    },
    [](std::u16string_view text, std::u16string_view formatText, void* pValue, KTextDefect* pDefect) {
      KNumberFormat format;
      K_TRY(KNumberFormatParse(formatText, &format));
      if (format.kind != KNumberKind::General && format.kind != KNumberKind::Decimal &&
          format.kind != KNumberKind::Exponent)
        return KErrorReportW(keArgumentFormat, u"Invalid floating-point number parse format string",
                             u"szFormat");
      *pDefect = ParseFloat(text, format, static_cast<T*>(pValue));
      return KResult(0);
    }};

template <class T>
KResult GetDigits(T value, KUInt8* arDigits, KInt32 digitsLength, KBoolean* pIsNegative, KInt32* pExponent) {
  K_NOT_NULL(arDigits);
  K_NOT_NULL(pIsNegative);
  K_NOT_NULL(pExponent);
  if (digitsLength < shapeOf<T>.digitCount)
    return KErrorReportW(keArgumentOutOfRange, u"digitsLength is to small");
  const Digits digits = DigitsOf(value);
  for (KInt32 i = 0; i < digitsLength; i++) arDigits[i] = digits.At(i);
  *pIsNegative = std::signbit(value);
  *pExponent = digits.exponent;
  return 0;
}

template <class T>
KResult FromDigits(const KUInt8* arDigits, KInt32 digitsLength, KInt32 exponent, bool isNegative, T* pValue) {
  K_NOT_NULL(arDigits);
  K_NOT_NULL(pValue);
  K_ARGUMENT(digitsLength >= 1, digitsLength, keArgumentOutOfRange, "is less than one");
  if (exponent > shapeOf<T>.highestExponent) return KErrorReportW(keOverflow, outOfRange);
  Mantissa mantissa;
  for (KInt32 i = 0; i < digitsLength; i++) mantissa.Add(arDigits[i]);
  *pValue = exponent < shapeOf<T>.lowestExponent ? (isNegative ? -T(0) : T(0))
                                                 : mantissa.Value<T>(exponent, isNegative);
  return 0;
}

}  // namespace

constexpr KValueText KDoubleText = textOf<KDouble>;
constexpr KValueText KSingleText = textOf<KSingle>;

KResult KDoubleGetDigits(KDouble value, KUInt8* arDigits, KInt32 digitsLength, KBoolean* pIsNegative,
                         KInt32* pExponent) {
  return GetDigits(value, arDigits, digitsLength, pIsNegative, pExponent);
}
KResult KSingleGetDigits(KSingle value, KUInt8* arDigits, KInt32 digitsLength, KBoolean* pIsNegative,
                         KInt32* pExponent) {
  return GetDigits(value, arDigits, digitsLength, pIsNegative, pExponent);
}
KResult KDoubleFromDigits(const KUInt8* arDigits, KInt32 digitsLength, KInt32 exponent, KBoolean isNegative,
                          KDouble* pValue) {
  return FromDigits(arDigits, digitsLength, exponent, isNegative, pValue);
}
KResult KSingleFromDigits(const KUInt8* arDigits, KInt32 digitsLength, KInt32 exponent, KBoolean isNegative,
                          KSingle* pValue) {
  return FromDigits(arDigits, digitsLength, exponent, isNegative, pValue);
}

KResult KDigitsRound(KUInt8* arDigits, KInt32 digitCount, KInt32* pExponent, KInt32 position) {
  K_NOT_NULL(arDigits);
  K_NOT_NULL(pExponent);
  K_ARGUMENT(digitCount >= 1, digitCount, keArgumentOutOfRange, "is less than one");
  KUInt8* const end = arDigits + digitCount;
  const auto isZero = [](KUInt8 digit) { return digit == 0; };
  const KInt64 last = KInt64(position) + *pExponent;  // the last digit that stays
  if (last < digitCount - 1) {
    KUInt8* const dropped = arDigits + std::max<KInt64>(last + 1, 0);
    const bool isOdd = last >= 0 && arDigits[last] % 2;
    const bool isAboveHalf = *dropped > 5 || (*dropped == 5 && !std::all_of(dropped + 1, end, isZero));
    const bool isUp = last >= -1 && (isAboveHalf || (*dropped == 5 && isOdd));
    std::fill(dropped, end, 0);
    if (isUp) {
      KUInt8* digit = dropped;
      while (digit > arDigits && digit[-1] == 9) *--digit = 0;
      if (digit > arDigits) {
        digit[-1]++;
      } else {  // a new first digit
        std::copy_backward(arDigits, end - 1, end);
        arDigits[0] = 1;
        ++*pExponent;
      }
    }
  }
  KUInt8* const first = std::find_if_not(arDigits, end, isZero);
  *pExponent = first == end ? 0 : *pExponent - KInt32(first - arDigits);
  if (first != arDigits && first != end) std::fill(std::copy(first, end, arDigits), end, 0);
  return 0;
}
