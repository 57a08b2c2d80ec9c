#include "core/object/KDateTime.h"

#include <chrono>

#include "core/base/KFormat.h"
#include "core/base/KFormatLetter.h"
#include "core/object/KError.h"
#include "core/object/KType.h"
#include "platform/System.h"

namespace {

using std::chrono::sys_days;
using std::chrono::year_month_day;

constexpr sys_days firstDay = sys_days(std::chrono::year(1) / 1 / 1);
constexpr KInt64 secondsBefore1970 = -firstDay.time_since_epoch().count() * 24 * 60 * 60;

year_month_day DateOf(KInt32 year, KInt32 month, KInt32 day) { return std::chrono::year(year) / month / day; }

// A year with the same calendar, which repeats, among those that the library knows.
std::chrono::year InFirstCycle(KInt32 year) { return std::chrono::year(year % 400); }

// The first part that no date has.
const KWChar* WrongPart(KInt32 year, KInt32 month, KInt32 day, KInt32 hour, KInt32 minute, KInt32 second,
                        KInt32 millisecond) {
  const struct {
    const KWChar* name;
    KInt32 value, first, last;
  } parts[] = {{u"year", year, 1, 9999},
               {u"month", month, 1, 12},
               {u"day", day, 1, KDateTimeGetDaysInMonth(year, month)},
               {u"hour", hour, 0, 23},
               {u"minute", minute, 0, 59},
               {u"second", second, 0, 59},
               {u"millisecond", millisecond, 0, 999}};
  for (const auto& part : parts)
    if (part.value < part.first || part.value > part.last) return part.name;
  return nullptr;
}

// Between universal time and the time on the wall; both sides count seconds since 1970 began.
using Conversion = platform::Error (*)(std::int64_t seconds, std::int64_t* pConverted);

KResult Convert(KDateTime dateTime, Conversion convert, const KWChar* call, KDateTime* pResult) {
  K_VALID(KDateTimeIsValid(dateTime), dateTime);
  K_NOT_NULL(pResult);
  const KInt64 seconds = KInt64(dateTime.ticks) / KTicksPerSecond - secondsBefore1970;
  std::int64_t converted;
  if (const auto error = convert(seconds, &converted))
    return KErrorReportWin32W(error, nullptr, nullptr, call);
  const KDateTime result = dateTime.ticks + KUInt64((converted - seconds) * KTicksPerSecond);
  if (!KDateTimeIsValid(result)) return KErrorReportW(keOverflow);
  *pResult = result;
  return 0;
}

// Each form is cut out of "2024-01-02 03:04:05.006".
struct Form {
  std::u16string_view letters;
  KSizeType start, length;
  KWChar separator = u' ';
};
constexpr Form forms[] = {{u"GF", 0, 19}, {u"gf", 0, 16},      {u"dD", 0, 10},       {u"T", 11, 8},
                          {u"t", 11, 5},  {u"s", 0, 19, u'T'}, {u"oO", 0, 23, u'T'}, {u"u", 0, 19}};
constexpr std::u16string_view letters = u"GFgfdDTtsoOu";

const Form& FormOf(KWChar letter) {
  const Form* form = forms;
  while (form->letters.find(letter) == form->letters.npos) form++;
  return *form;
}

}  // namespace

K_ENUM_TYPE(KDayOfWeek)
K_TYPE_GETTER(
    KDateTime, .kind = ktkBasic, .baseTypeOf = KUInt64TypeOf, .value = &KValueOperationsOf<KDateTime>,
    .abilities = ktaEquatable | ktaComparable, .typeCode = KTypeCode::DateTime,
    .toString = [](const void* pValue, HKString hFormat, HKString* phValue) {
      return KDateTimeToString(*static_cast<const KDateTime*>(pValue), hFormat, phValue);
    })

KResult KDateTimeFromParts(KInt32 year, KInt32 month, KInt32 day, KInt32 hour, KInt32 minute, KInt32 second,
                           KInt32 millisecond, KDateTime* pDateTime) {
  if (const KWChar* name = WrongPart(year, month, day, hour, minute, second, millisecond))
    return KErrorReportN(keArgumentOutOfRange, name + std::u16string(u" is out of range"), name);
  K_NOT_NULL(pDateTime);
  const KInt64 days = (sys_days(DateOf(year, month, day)) - firstDay).count();
  const KInt64 seconds = (KInt64(hour) * 60 + minute) * 60 + second;
  pDateTime->ticks =
      KUInt64(days * KTicksPerDay + seconds * KTicksPerSecond + millisecond * KTicksPerMillisecond);
  return 0;
}

KResult KDateTimeFromDate(KInt32 year, KInt32 month, KInt32 day, KDateTime* pDateTime) {
  return KDateTimeFromParts(year, month, day, 0, 0, 0, 0, pDateTime);
}

KResult KDateTimeGetParts(KDateTime dateTime, KInt32* pYear, KInt32* pDayOfYear, KInt32* pMonth, KInt32* pDay,
                          KDayOfWeek* pDayOfWeek, KInt32* pHour, KInt32* pMinute, KInt32* pSecond,
                          KInt32* pMillisecond) {
  K_VALID(KDateTimeIsValid(dateTime), dateTime);
  const KInt64 ticks = KInt64(dateTime.ticks);
  const sys_days day = firstDay + std::chrono::days(ticks / KTicksPerDay);
  const year_month_day date = day;
  const auto put = [](KInt32* pPart, auto value) {
    if (pPart) *pPart = KInt32(value);
  };
  put(pYear, int(date.year()));
  put(pDayOfYear, (day - sys_days(date.year() / 1 / 1)).count() + 1);
  put(pMonth, unsigned(date.month()));
  put(pDay, unsigned(date.day()));
  if (pDayOfWeek) *pDayOfWeek = KDayOfWeek(std::chrono::weekday(day).c_encoding());
  put(pHour, ticks / KTicksPerSecond / 3600 % 24);
  put(pMinute, ticks / KTicksPerSecond / 60 % 60);
  put(pSecond, ticks / KTicksPerSecond % 60);
  put(pMillisecond, ticks / KTicksPerMillisecond % 1000);
  return 0;
}

KResult KDateTimeGetDate(KDateTime dateTime, KDateTime* pValue) {
  K_VALID(KDateTimeIsValid(dateTime), dateTime);
  K_NOT_NULL(pValue);
  *pValue = dateTime.ticks - dateTime.ticks % KUInt64(KTicksPerDay);
  return 0;
}

KResult KDateTimeGetTicks(KDateTime dateTime, KUInt64* pValue) {
  K_VALID(KDateTimeIsValid(dateTime), dateTime);
  K_NOT_NULL(pValue);
  *pValue = dateTime.ticks;
  return 0;
}

KResult KDateTimeGetNow(KDateTime* pValue) {
  K_TRY(KDateTimeGetUtcNow(pValue));
  return KDateTimeToLocalTime(*pValue, pValue);
}

KResult KDateTimeGetUtcNow(KDateTime* pValue) {
  K_NOT_NULL(pValue);
  constexpr KInt64 nanosecondsInTick = 100;
  *pValue = KUInt64(platform::UniversalTime() / nanosecondsInTick + secondsBefore1970 * KTicksPerSecond);
  return 0;
}

KResult KDateTimeToLocalTime(KDateTime dateTime, KDateTime* pValue) {
  return Convert(dateTime, platform::ToLocalTime, u"   at SystemTimeToTzSpecificLocalTime\r\n", pValue);
}

KResult KDateTimeToUniversalTime(KDateTime dateTime, KDateTime* pResult) {
  return Convert(dateTime, platform::ToUniversalTime, u"   at TzSpecificLocalTimeToSystemTime\r\n", pResult);
}

KResult KDateTimeAdd(KDateTime dateTime, KTimeSpan timeSpan, KDateTime* pResult) {
  K_VALID(KDateTimeIsValid(dateTime), dateTime);
  KInt64 ticks;
  const bool overflows = __builtin_add_overflow(KInt64(dateTime.ticks), timeSpan.ticks, &ticks);
  K_ARGUMENT(!overflows && ticks >= 0 && KDateTimeIsValid(KUInt64(ticks)), timeSpan, keArgumentOutOfRange,
             "is out of range");
  K_NOT_NULL(pResult);
  *pResult = KUInt64(ticks);
  return 0;
}

KResult KDateTimeAddMilliseconds(KDateTime dateTime, KDouble milliseconds, KDateTime* pResult) {
  KTimeSpan timeSpan;
  K_TRY(KTimeSpanFromMilliseconds(milliseconds, &timeSpan));
  return KDateTimeAdd(dateTime, timeSpan, pResult);
}

KResult KDateTimeSubtract(KDateTime value1, KDateTime value2, KTimeSpan* pTimeSpan) {
  K_VALID(KDateTimeIsValid(value1), value1);
  K_VALID(KDateTimeIsValid(value2), value2);
  K_NOT_NULL(pTimeSpan);
  *pTimeSpan = KInt64(value1.ticks) - KInt64(value2.ticks);
  return 0;
}

bool KDateTimeIsLeapYear(KInt32 year) { return InFirstCycle(year).is_leap(); }

KInt32 KDateTimeGetDaysInMonth(KInt32 year, KInt32 month) {
  if (month < 1 || month > 12) return 0;
  return KInt32(unsigned((InFirstCycle(year) / month / std::chrono::last).day()));
}

bool KDateTimeIsValidParts(KInt32 year, KInt32 month, KInt32 day, KInt32 hour, KInt32 minute, KInt32 second,
                           KInt32 millisecond) {
  return !WrongPart(year, month, day, hour, minute, second, millisecond);
}

bool KDateTimeIsValidDate(KInt32 year, KInt32 month, KInt32 day) {
  return KDateTimeIsValidParts(year, month, day, 0, 0, 0, 0);
}

KResult KDateTimeToString(KDateTime dateTime, const KText& format, HKString* phValue) {
  K_VALID(KDateTimeIsValid(dateTime), dateTime);
  K_NOT_NULL(phValue);
  KWChar letter;
  K_TRY(KFormatLetterParse(KStringViewW(format), letters, u"KDateTime", &letter));
  const bool isUniversal = letter == u'u';
  if (isUniversal) K_TRY(KDateTimeToUniversalTime(dateTime, &dateTime));
  const Form& form = FormOf(letter);
  KInt32 year, month, day, hour, minute, second, millisecond;
  K_TRY(KDateTimeGetParts(dateTime, &year, nullptr, &month, &day, nullptr, &hour, &minute, &second,
                          &millisecond));
  KStringBuilder text;
  K_TRY(KStringBuilderAppendFormatW(&text, u"{I:D4}-{I:D2}-{I:D2}{C}{I:D2}:{I:D2}:{I:D2}.{I:D3}", year, month,
                                    day, form.separator, hour, minute, second, millisecond));
  std::u16string result(text.View().substr(form.start, form.length));
  if (isUniversal) result += u'Z';
  return KStringCreate(result, phValue);
}
