// Elapsed time, in ticks of 100 nanoseconds.

#pragma once

#include "core/object/KObject.h"
#include "core/object/KTimeSpan.h"

struct KStopwatch final : KObject {
  KInt64 elapsed = 0;  // nanoseconds of the runs that have ended
  KInt64 start = 0;
  KBoolean isRunning = false;
};
using HKStopwatch = KStopwatch*;
K_DECLARE_TYPE(KStopwatch);

KResult KStopwatchCreate(HKStopwatch* phStopwatch);
KResult KStopwatchStartNew(HKStopwatch* phStopwatch);
KResult KStopwatchStart(HKStopwatch hStopwatch);
KResult KStopwatchStop(HKStopwatch hStopwatch);
KResult KStopwatchRestart(HKStopwatch hStopwatch);
KResult KStopwatchGetElapsedTicks(HKStopwatch hStopwatch, KInt64* pValue);
KResult KStopwatchGetElapsed(HKStopwatch hStopwatch, KTimeSpan* pValue);
KResult KStopwatchGetElapsedMilliseconds(HKStopwatch hStopwatch, KInt64* pValue);
KResult KStopwatchIsRunning(HKStopwatch hStopwatch, KBoolean* pValue);
KResult KStopwatchGetTimestamp(KInt64* pValue);
KResult KStopwatchTimestampToMilliseconds(KInt64 timestamp, KInt64* pValue);
