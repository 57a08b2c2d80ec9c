// Dates with their time of day, in ticks of 100 nanoseconds since midnight of 1 January of year 1. Whether a
// value is local or universal time is for its owner to know.
//
// Formats of their text, shown for the same moment:
//
//   "G" "F" (or none)  2024-01-02 03:04:05       "d" "D"  2024-01-02       "s"      2024-01-02T03:04:05
//   "g" "f"            2024-01-02 03:04          "T"      03:04:05         "o" "O"  2024-01-02T03:04:05.006
//   "u", from local    2024-01-02 03:04:05Z      "t"      03:04
//   to universal time

#pragma once

#include "core/object/KTimeSpan.h"

K_ENUM(KDayOfWeek, "KDOW", Sunday = 0, Monday = 1, Tuesday = 2, Wednesday = 3, Thursday = 4, Friday = 5,
       Saturday = 6);

struct KDateTime {
  KUInt64 ticks = 0;

  constexpr KDateTime() = default;
  constexpr KDateTime(KUInt64 t) : ticks(t) {}

  auto operator<=>(const KDateTime&) const = default;
};
K_DECLARE_TYPE(KDateTime);

inline constexpr KDateTime KDateTimeMax = 3155378975999999999;  // the last tick of year 9999
constexpr bool KDateTimeIsValid(KDateTime value) { return value <= KDateTimeMax; }

KResult KDateTimeFromParts(KInt32 year, KInt32 month, KInt32 day, KInt32 hour, KInt32 minute, KInt32 second,
                           KInt32 millisecond, KDateTime* pDateTime);
KResult KDateTimeFromDate(KInt32 year, KInt32 month, KInt32 day, KDateTime* pDateTime);
KResult KDateTimeGetParts(KDateTime dateTime, KInt32* pYear, KInt32* pDayOfYear, KInt32* pMonth, KInt32* pDay,
                          KDayOfWeek* pDayOfWeek, KInt32* pHour, KInt32* pMinute, KInt32* pSecond,
                          KInt32* pMillisecond);  // NULL for what isn't wanted
KResult KDateTimeGetDate(KDateTime dateTime, KDateTime* pValue);
KResult KDateTimeGetTicks(KDateTime dateTime, KUInt64* pValue);

KResult KDateTimeGetNow(KDateTime* pValue);  // local time
KResult KDateTimeGetUtcNow(KDateTime* pValue);
KResult KDateTimeToLocalTime(KDateTime dateTime, KDateTime* pValue);
KResult KDateTimeToUniversalTime(KDateTime dateTime, KDateTime* pResult);

KResult KDateTimeAdd(KDateTime dateTime, KTimeSpan timeSpan, KDateTime* pResult);
KResult KDateTimeAddMilliseconds(KDateTime dateTime, KDouble milliseconds, KDateTime* pResult);
KResult KDateTimeSubtract(KDateTime value1, KDateTime value2, KTimeSpan* pTimeSpan);

bool KDateTimeIsLeapYear(KInt32 year);
KInt32 KDateTimeGetDaysInMonth(KInt32 year, KInt32 month);  // 0: there is no such month
bool KDateTimeIsValidParts(KInt32 year, KInt32 month, KInt32 day, KInt32 hour, KInt32 minute, KInt32 second,
                           KInt32 millisecond);
bool KDateTimeIsValidDate(KInt32 year, KInt32 month, KInt32 day);

KResult KDateTimeToString(KDateTime dateTime, const KText& format, HKString* phValue);
