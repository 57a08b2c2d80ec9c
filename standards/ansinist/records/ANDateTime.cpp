#include "standards/ansinist/records/ANDateTime.h"

#include <algorithm>

#include "core/base/KCharacters.h"
#include "core/base/KFormat.h"

// What is wrong with the text, or NULL.
static const KWChar* Read(std::string_view text, bool withTime, bool zoneOptional, bool twoDigitYear,
                          KDateTime* pValue) {
  const KSizeType longLength = withTime ? 14 : 8;
  const bool hasZone = withTime && text.size() % 2 == 1;
  const KSizeType length = text.size() - hasZone;
  const bool isShort = twoDigitYear && length == longLength - 2;
  if ((length != longLength && !isShort) || (withTime && !hasZone && !zoneOptional))
    return u"Date has incorrect length";
  if (hasZone && text.back() != 'Z') return u"Date has invalid format";
  text = text.substr(0, length);
  if (!std::ranges::all_of(text, KACharIsDigit)) return u"Date contains non-digit chars";
  const auto take = [&text](KSizeType count) {
    KInt32 number = 0;
    for (const KAChar c : text.substr(0, count)) number = number * 10 + c - '0';
    text.remove_prefix(std::min(count, text.size()));
    return number;
  };
  KInt32 year = take(isShort ? 2 : 4);
  if (isShort) year += year < 80 ? 2000 : 1900;
  const KInt32 month = take(2), day = take(2), hour = take(2), minute = take(2), second = take(2);
  if (!KDateTimeIsValidParts(year, month, day, hour, minute, second, 0)) return u"Date has invalid value";
  (void)KDateTimeFromParts(year, month, day, hour, minute, second, 0, pValue);
  return nullptr;
}

KResult ANDateTimeParse(const KText& value, KBoolean withTime, KBoolean zoneOptional, KBoolean twoDigitYear,
                        KDateTime* pValue) {
  K_NOT_NULL(pValue);
  const KWChar* const fault = Read(KStringViewA(value), withTime, zoneOptional, twoDigitYear, pValue);
  return fault ? KErrorReportW(keArgumentFormat, fault) : KResult(0);
}
KResult ANDateTimeTryParse(const KText& value, KBoolean withTime, KBoolean zoneOptional,
                           KBoolean twoDigitYear, KDateTime* pValue, KBoolean* pResult) {
  K_NOT_NULL(pValue);
  K_NOT_NULL(pResult);
  *pResult = !Read(KStringViewA(value), withTime, zoneOptional, twoDigitYear, pValue);
  return 0;
}
KResult ANDateTimeToString(KDateTime value, KBoolean withTime, HKString* phValue) {
  KInt32 year, month, day, hour, minute, second;
  K_TRY(KDateTimeGetParts(value, &year, nullptr, &month, &day, nullptr, &hour, &minute, &second, nullptr));
  return withTime ? KStringFormatW(phValue, u"{I:D4}{I:D2}{I:D2}{I:D2}{I:D2}{I:D2}Z", year, month, day, hour,
                                   minute, second)
                  : KStringFormatW(phValue, u"{I:D4}{I:D2}{I:D2}", year, month, day);
}

KResult ANDateEstimateRangeIsValid(const KText& value, KVersion version, KBoolean* pResult) {
  K_NOT_NULL(pResult);
  constexpr std::string_view letters = "YMD";
  std::string_view text = KStringViewA(value);
  *pResult = text.empty() || (text.size() >= (version == an50 ? 3u : 2u) && text.size() <= 9);
  for (KSizeType next = 0; *pResult && !text.empty();) {
    const KSizeType place = letters.find(text[0], next);
    text.remove_prefix(1);
    const KSizeType digits = std::min(text.find_first_not_of("0123456789"), text.size());
    *pResult = place != letters.npos && digits >= 1 && digits <= 2;
    next = place + 1;
    text.remove_prefix(digits);
  }
  return 0;
}
