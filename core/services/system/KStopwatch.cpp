#include "core/services/system/KStopwatch.h"

#include "core/object/KType.h"
#include "platform/System.h"

namespace {

constexpr KInt64 nanosecondsInTick = 100;

constexpr KMember properties[] = {
    KPropertyOf<KStopwatchGetElapsedTicks>(u"ElapsedTicks"),
    KPropertyOf<KStopwatchGetElapsed>(u"Elapsed"),
    KPropertyOf<KStopwatchGetElapsedMilliseconds>(u"ElapsedMilliseconds"),
    KPropertyOf<KStopwatchIsRunning>(u"IsRunning"),
};
constexpr KMethod constructors[] = {KMethodOf<KStopwatchCreate>(u"KStopwatchCreate")};

}  // namespace

K_OBJECT_TYPE(KStopwatch, KObject, .constructors = constructors, .properties = properties)

KResult KStopwatchCreate(HKStopwatch* phStopwatch) {
  K_NOT_NULL(phStopwatch);
  return KCreate(phStopwatch);
}

KResult KStopwatchStartNew(HKStopwatch* phStopwatch) {
  K_TRY(KStopwatchCreate(phStopwatch));
  return KStopwatchStart(*phStopwatch);
}

KResult KStopwatchStart(HKStopwatch hStopwatch) {
  K_NOT_NULL(hStopwatch);
  if (hStopwatch->isRunning) return 0;
  hStopwatch->start = platform::MonotonicTime();
  hStopwatch->isRunning = true;
  return 0;
}

KResult KStopwatchStop(HKStopwatch hStopwatch) {
  K_NOT_NULL(hStopwatch);
  if (!hStopwatch->isRunning) return 0;
  hStopwatch->elapsed += platform::MonotonicTime() - hStopwatch->start;
  hStopwatch->isRunning = false;
  return 0;
}

KResult KStopwatchRestart(HKStopwatch hStopwatch) {
  K_NOT_NULL(hStopwatch);
  hStopwatch->elapsed = 0;
  hStopwatch->isRunning = false;
  return KStopwatchStart(hStopwatch);
}

KResult KStopwatchGetElapsedTicks(HKStopwatch hStopwatch, KInt64* pValue) {
  K_NOT_NULL(hStopwatch);
  K_NOT_NULL(pValue);
  const KInt64 current = hStopwatch->isRunning ? platform::MonotonicTime() - hStopwatch->start : 0;
  *pValue = (hStopwatch->elapsed + current) / nanosecondsInTick;
  return 0;
}

KResult KStopwatchGetElapsed(HKStopwatch hStopwatch, KTimeSpan* pValue) {
  K_NOT_NULL(hStopwatch);
  K_NOT_NULL(pValue);
  return KStopwatchGetElapsedTicks(hStopwatch, &pValue->ticks);
}

KResult KStopwatchGetElapsedMilliseconds(HKStopwatch hStopwatch, KInt64* pValue) {
  K_TRY(KStopwatchGetElapsedTicks(hStopwatch, pValue));
  *pValue /= KTicksPerMillisecond;
  return 0;
}

KResult KStopwatchIsRunning(HKStopwatch hStopwatch, KBoolean* pValue) {
  K_GET(hStopwatch, isRunning, pValue);
}

KResult KStopwatchGetTimestamp(KInt64* pValue) {
  K_NOT_NULL(pValue);
  *pValue = platform::MonotonicTime();
  return 0;
}

KResult KStopwatchTimestampToMilliseconds(KInt64 timestamp, KInt64* pValue) {
  K_NOT_NULL(pValue);
  *pValue = timestamp / nanosecondsInTick / KTicksPerMillisecond;
  return 0;
}
