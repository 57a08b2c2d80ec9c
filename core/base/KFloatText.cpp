#include "core/base/KFloatText.h"

#include <algorithm>
#include <charconv>
#include <cmath>

#include "core/base/KCharacters.h"
#include "core/base/KDigits.h"
#include "core/base/KIntegerText.h"
#include "core/base/KNumberFormat.h"

namespace {

constexpr std::u16string_view nanName = u"NaN", infinityName = u"Infinity";
constexpr const KWChar* noDigits = u"No integer or fraction digits found in string";

KResult ReadFormat(std::u16string_view text, const KWChar* message, KNumberFormat* pFormat) {
  K_TRY(KNumberFormatParse(text, pFormat));
  const KNumberKind kind = pFormat->kind;
  return kind == KNumberKind::General || kind == KNumberKind::Decimal || kind == KNumberKind::Exponent
             ? KResult(0)
             : KErrorReportW(keArgumentFormat, message, u"szFormat");
}

KWChar* WriteExponent(KInt32 exponent, const KNumberFormat& format, KWChar* p) {
  *p++ = format.Has(knfLower) ? u'e' : u'E';
  *p++ = exponent < 0 ? u'-' : u'+';
  char text[3];
  const auto length = std::to_chars(text, std::end(text), std::abs(exponent)).ptr - text;
  if (format.Has(knfExact)) p = std::fill_n(p, 3 - length, u'0');
  return std::copy_n(text, length, p);
}

KResult AppendDigits(KDigits& digits, bool isNegative, KInt32 digitCount, const KNumberFormat& format,
                     KStringBuilder& builder) {
  constexpr KInt32 everyDigit = 500;
  const bool isExact = format.Has(knfExact), isPrecise = format.precision >= 0;
  if (format.Has(knfPercent) && digits.count) digits.exponent += 2;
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
  if (!isFixed && (isExact || digits.exponent)) p = WriteExponent(digits.exponent, format, p);
  if (format.Has(knfPercent)) *p++ = u'%';
  builder.Truncate(start + KInt32(p - begin));
  return 0;
}

template <class T>
KResult AppendFloat(T value, std::u16string_view formatText, KStringBuilder& builder) {
  KNumberFormat format;
  K_TRY(ReadFormat(formatText, u"Invalid floating-point number format string", &format));
  if (std::isfinite(value)) [[likely]] {
    KDigits digits;
    KDigitsGetShortest(value, digits);
    return AppendDigits(digits, std::signbit(value), KFloatShapeOf<T>.digitCount, format, builder);
  }
  K_VALID(format.Has(knfSpecial), value);
  if (std::isnan(value)) return builder.Append(nanName);
  if (value < 0 || format.Has(knfSign)) K_TRY(builder.Append(value < 0 ? u'-' : u'+'));
  return builder.Append(infinityName);
}

// Takes the digits and the point off the text.
KTextDefect ParseDecimal(std::u16string_view& text, KDecimal* pDecimal) {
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

  KDecimal decimal;
  if (const KTextDefect defect = ParseDecimal(text, &decimal)) return defect;
  if (isPercent) decimal.power -= 2;
  const bool hasExponent = !text.empty();
  if (hasExponent)
    if (const KTextDefect defect =
            ParseExponent(text, isGeneral || format.kind == KNumberKind::Exponent, &decimal.power))
      return defect;
  const KInt64 exponent = decimal.PointExponent();
  constexpr KFloatShape shape = KFloatShapeOf<T>;
  if (exponent > shape.highestExponent || (hasExponent && exponent < shape.lowestExponent))
    return {keOverflow, KFloatOutOfRange};
  const T value = exponent < shape.lowestExponent ? 0 : KDecimalGetNearest<T>(decimal);
  if (std::isinf(value)) return {keOverflow, KFloatOutOfRange};
  *pValue = isNegative ? -value : value;
  return {};
}

KTextDefect UnreadableCharacter(std::u16string_view text) {
  for (const KWChar c : text)
    if (const KTextDefect defect = KNumberRefuse(c)) return defect;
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
      K_TRY(ReadFormat(formatText, u"Invalid floating-point number parse format string", &format));
      *pDefect = ParseFloat(text, format, static_cast<T*>(pValue));
      if (*pDefect)
        if (const KTextDefect earlier = UnreadableCharacter(text)) *pDefect = earlier;
      return KResult(0);
    }};

}  // namespace

constexpr KValueText KDoubleText = textOf<KDouble>;
constexpr KValueText KSingleText = textOf<KSingle>;
