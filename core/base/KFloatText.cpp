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
constexpr const KWChar* noDigits = u"No integer or fraction digits found in string";

// Rounds after the digit `last`. Digits count from `zero`, which is 0 or its character.
void Round(KUInt8* arDigits, KInt32 digitCount, KInt32* pExponent, KInt64 last, KUInt8 zero) {
  if (last >= digitCount - 1) return;
  KUInt8* const end = arDigits + digitCount;
  KUInt8* const dropped = arDigits + std::max<KInt64>(last + 1, 0);
  const KUInt8 five = zero + 5, nine = zero + 9;
  const bool isOdd = last >= 0 && (arDigits[last] - zero) % 2;
  const bool isAboveHalf =
      *dropped > five ||
      (*dropped == five && std::any_of(dropped + 1, end, [=](KUInt8 d) { return d != zero; }));
  const bool isUp = last >= -1 && (isAboveHalf || (*dropped == five && isOdd));
  std::fill(dropped, end, zero);
  if (!isUp) return;
  KUInt8* digit = dropped;
  while (digit > arDigits && digit[-1] == nine) *--digit = zero;
  if (digit > arDigits) {
    digit[-1]++;
  } else {  // a new first digit
    std::copy_backward(arDigits, end - 1, end);
    arDigits[0] = zero + 1;
    ++*pExponent;
  }
}

struct Digits {  // characters: d.ddd times ten to the exponent
  KUInt8 text[32];
  KInt32 count, exponent;

  KUInt8* Begin() { return text + 1; }
  void RoundAfter(KInt64 last) {
    Round(Begin(), count, &exponent, last, '0');
    while (count && Begin()[count - 1] == '0') count--;
    if (!count) exponent = 0;
  }
  // The digits from `begin` to before `end`; there are zeros on both sides of them.
  KWChar* Write(KInt32 begin, KInt32 end, KWChar* p) {
    for (KInt32 i = begin; i < end; i++) *p++ = i >= 0 && i < count ? Begin()[i] : u'0';
    return p;
  }
};

// The shortest digits that name the value; where they are too many, the nearest that are allowed.
template <class T>
void GetShortest(T value, Digits& digits) {
  char* text = reinterpret_cast<char*>(digits.text);  // d.ddde+xx, or three digits of an exponent
  const char* end = std::to_chars(text, std::end(digits.text) - digits.text + text, std::abs(value),
                                  std::chars_format::scientific)
                        .ptr;
  const char* e = end[-4] == 'e' ? end - 4 : end - 5;
  digits.exponent = 0;
  for (const char* p = e + 2; p < end; p++) digits.exponent = digits.exponent * 10 + *p - '0';
  if (e[1] == '-') digits.exponent = -digits.exponent;
  digits.count = std::max(KInt32(e - text) - 1, 1);
  *digits.Begin() = digits.text[0];  // over the point
  digits.RoundAfter(shapeOf<T>.digitCount - 1);
}

KResult AppendDigits(Digits& digits, bool isNegative, KInt32 digitCount, const KNumberFormat& format,
                     KStringBuilder& builder) {
  constexpr KInt32 everyDigit = 500;
  const bool isExact = format.Has(knfExact), isPrecise = format.precision >= 0;
  if (format.Has(knfPercent)) digits.exponent += 2;
  KInt32 precision = isPrecise ? format.precision : digitCount - 1;
  const bool isFixed =
      format.kind == KNumberKind::Decimal ||
      (format.kind == KNumberKind::General && digits.exponent > -5 && digits.exponent < precision);
  if (isFixed && !isPrecise) precision = isExact ? 2 : everyDigit;
  digits.RoundAfter(isFixed ? KInt64(precision) + digits.exponent : precision);

  const KInt32 last = digits.count - 1;
  const KInt32 units = isFixed ? digits.exponent : 0;  // the digit before the point
  const KInt32 start = builder.Length();
  KWChar* p;
  K_TRY(builder.Extend(KSizeType(std::abs(digits.exponent) + std::max(format.precision, 0) + 40), &p));
  const KWChar* begin = p;
  if (last >= 0 && (isNegative || format.Has(knfSign))) *p++ = isNegative ? u'-' : u'+';
  p = units < 0 ? digits.Write(-1, 0, p) : digits.Write(0, units + 1, p);
  if (isExact ? precision > 0 : last > units) *p++ = u'.';
  p = digits.Write(units + 1, units + 1 + (isExact ? precision : std::min(precision, last - units)), p);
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
  if (std::isfinite(value)) [[likely]] {
    Digits digits;
    GetShortest(value, digits);
    return AppendDigits(digits, std::signbit(value), shapeOf<T>.digitCount, format, builder);
  }
  K_VALID(format.Has(knfSpecial), value);
  if (std::isnan(value)) return builder.Append(nanName);
  if (value < 0 || format.Has(knfSign)) K_TRY(builder.Append(value < 0 ? u'-' : u'+'));
  return builder.Append(infinityName);
}

struct Decimal {  // a number with its point, times ten to the power
  std::u16string_view text;
  KInt64 digitCount = 0;  // from the first that is not zero
  KUInt64 number = 0;     // all digits as an integer, as long as they fit
  KInt64 power = 0;       // that goes with it

  KInt64 PointExponent() const { return digitCount + power; }  // of the point before the digits
};

constexpr KInt64 fittingCount = 19;
constexpr KDouble powersOfTen[] = {1e0,  1e1,  1e2,  1e3,  1e4,  1e5,  1e6,  1e7,  1e8,  1e9,  1e10, 1e11,
                                   1e12, 1e13, 1e14, 1e15, 1e16, 1e17, 1e18, 1e19, 1e20, 1e21, 1e22};

template <class T>
T NearestValue(const Decimal& decimal) {
  // Where the number and the power of ten are exact, one operation rounds once.
  constexpr KInt64 exactPower = sizeof(T) == sizeof(KDouble) ? 22 : 10;
  KInt64 power = decimal.power;
  if (decimal.digitCount <= fittingCount && decimal.number >> std::numeric_limits<T>::digits == 0 &&
      std::abs(power) <= exactPower) {
    const T number = T(decimal.number), factor = T(powersOfTen[std::abs(power)]);
    return power < 0 ? number / factor : number * factor;
  }
  // The middle between two doubles has 767 digits at the most: of what comes later, only whether there is
  // anything makes a difference.
  constexpr KInt32 maxCount = 800;
  char text[maxCount + 24];
  KInt32 count = 0;
  for (const KWChar c : decimal.text) {
    if (c == u'.' || (c == u'0' && !count)) continue;
    if (count < maxCount) {
      text[count++] = char(c);
    } else {
      text[maxCount - 1] |= c != u'0';
      power++;
    }
  }
  text[count] = 'e';
  const char* end = std::to_chars(text + count + 1, std::end(text), power).ptr;
  T value = 0;
  return std::from_chars(text, end, value).ec == std::errc() ? value : 0;  // too small for the type
}

// Takes the digits and the point off the text.
KTextDefect ParseDecimal(std::u16string_view& text, Decimal* pDecimal) {
  const std::u16string_view all = text;  // a copy, and the number beside it, stay in registers
  KUInt64 number = 0;
  KSizeType index = 0;
  const auto addDigits = [&] {
    const KSizeType start = index;
    for (; index < all.size() && KWCharIsDigit(all[index]); index++)
      number = number * 10 + KUInt64(all[index] - u'0');
    return KInt64(index - start);
  };
  const auto isPoint = [&] { return index < all.size() && all[index] == u'.'; };
  KInt64 count = addDigits(), power = 0;
  if (isPoint()) {
    index++;
    power = -addDigits();
    count -= power;
    if (isPoint()) return u"Unexpected period";
  }
  if (!count) return noDigits;
  for (KSizeType i = 0; i < index && (all[i] == u'0' || all[i] == u'.'); i++) count -= all[i] == u'0';
  *pDecimal = {all.substr(0, index), count, number, count ? power : 1};
  text.remove_prefix(index);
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
  for (; !text.empty() && KCharIsAsciiSpace(text.front()); text.remove_prefix(1))
    if (!mayLead) return u"Leading whitespace is not allowed";
  for (; !text.empty() && KCharIsAsciiSpace(text.back()); text.remove_suffix(1))
    if (!mayTrail) return u"Trailing whitespace is not allowed";
  return {};
}

bool IsWord(std::u16string_view text, std::u16string_view word) {
  return std::equal(text.begin(), text.end(), word.begin(), word.end(),
                    [](KWChar a, KWChar b) { return (a | 0x20) == (b | 0x20); });
}

template <class T>
KTextDefect ParseWord(std::u16string_view text, bool isAllowed, bool isNegative, T* pValue) {
  const bool isNaN = IsWord(text, nanName);
  if (!isNaN && !IsWord(text, infinityName)) return noDigits;
  if (!isAllowed) return isNaN ? u"NaN is not allowed" : u"Infinity is not allowed";
  constexpr T infinity = std::numeric_limits<T>::infinity();
  *pValue = isNaN ? std::numeric_limits<T>::quiet_NaN() : isNegative ? -infinity : infinity;
  return {};
}

template <class T>
KTextDefect ParseFloat(std::u16string_view text, const KNumberFormat& format, T* pValue) {
  const bool isGeneral = format.kind == KNumberKind::General;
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

  if (!text.empty() && text[0] > u'9') return ParseWord(text, format.Has(knfSpecial), isNegative, pValue);

  Decimal decimal;
  if (const KTextDefect defect = ParseDecimal(text, &decimal)) return defect;
  if (isPercent) decimal.power -= 2;
  const bool hasExponent = !text.empty();
  if (hasExponent)
    if (const KTextDefect defect =
            ParseExponent(text, isGeneral || format.kind == KNumberKind::Exponent, &decimal.power))
      return defect;
  const KInt64 exponent = decimal.PointExponent();
  constexpr Shape shape = shapeOf<T>;
  if (exponent > shape.highestExponent || (hasExponent && exponent < shape.lowestExponent))
    return {keOverflow, outOfRange};
  const T value = exponent < shape.lowestExponent ? 0 : NearestValue<T>(decimal);
  *pValue = isNegative ? -value : value;
  return {};
}

KTextDefect UnreadableCharacter(std::u16string_view text) {
  for (const KWChar c : text) {
    if (!c) return u"NULL character inside string";
    if (!KWCharIsAscii(c)) return u"Non-ASCII character inside string";
  }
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
      if (*pDefect)
        if (const KTextDefect earlier = UnreadableCharacter(text)) *pDefect = earlier;
      return KResult(0);
    }};

template <class T>
KResult GetDigits(T value, KUInt8* arDigits, KInt32 digitsLength, KBoolean* pIsNegative, KInt32* pExponent) {
  K_NOT_NULL(arDigits);
  K_NOT_NULL(pIsNegative);
  K_NOT_NULL(pExponent);
  if (digitsLength < shapeOf<T>.digitCount)
    return KErrorReportW(keArgumentOutOfRange, u"digitsLength is to small");
  Digits digits;
  GetShortest(value, digits);
  std::fill_n(arDigits, digitsLength, 0);
  std::transform(digits.Begin(), digits.Begin() + digits.count, arDigits, [](KUInt8 c) { return c - '0'; });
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
  std::u16string text;
  for (KInt32 i = 0; i < digitsLength; i++) text += KWChar(u'0' + arDigits[i]);
  std::u16string_view rest = text;
  Decimal decimal;
  (void)ParseDecimal(rest, &decimal);
  decimal.power = exponent - digitsLength;
  const T value = exponent < shapeOf<T>.lowestExponent ? 0 : NearestValue<T>(decimal);
  *pValue = isNegative ? -value : value;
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
  Round(arDigits, digitCount, pExponent, KInt64(position) + *pExponent, 0);
  KUInt8* const end = arDigits + digitCount;
  KUInt8* const first = std::find_if(arDigits, end, [](KUInt8 digit) { return digit != 0; });
  *pExponent = first == end ? 0 : *pExponent - KInt32(first - arDigits);
  if (first != arDigits && first != end) std::fill(std::copy(first, end, arDigits), end, 0);
  return 0;
}
