// Durations, in ticks of 100 nanoseconds.
//
// Formats of their text, shown for 90 minutes and 1.5 seconds:
//
//   "c" (or none)  01:30:00        00:00:01.5000000        days only when there are some: 2.01:30:00
//   "g"            1:30:00         0:00:01.5
//   "G"            0.01:30:00.0000000

#pragma once

#include <compare>

#include "core/base/KString.h"

struct KTimeSpan {
  KInt64 ticks = 0;

  constexpr KTimeSpan() = default;
  constexpr KTimeSpan(KInt64 t) : ticks(t) {}

  auto operator<=>(const KTimeSpan&) const = default;
};
K_DECLARE_TYPE(KTimeSpan);

inline constexpr KInt64 KTicksPerMillisecond = 10000;
inline constexpr KInt64 KTicksPerSecond = 1000 * KTicksPerMillisecond;
inline constexpr KInt64 KTicksPerDay = 24 * 60 * 60 * KTicksPerSecond;

KResult KTimeSpanFromMilliseconds(KDouble value, KTimeSpan* pTimeSpan);  // to the nearest millisecond
KResult KTimeSpanFromSeconds(KDouble value, KTimeSpan* pTimeSpan);
KResult KTimeSpanFromTicks(KInt64 ticks, KTimeSpan* pTimeSpan);
KResult KTimeSpanGetTotalMilliseconds(KTimeSpan timeSpan, KDouble* pValue);
KResult KTimeSpanSubtract(KTimeSpan value1, KTimeSpan value2, KTimeSpan* pResult);
constexpr bool KTimeSpanIsValid(KInt64) { return true; }
KResult KTimeSpanToString(KTimeSpan timeSpan, const KText& format, HKString* phValue);
