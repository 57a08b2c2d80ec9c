#include "examples/verify/KNamedImage.h"

#include <cstdio>

#include "core/object/KError.h"

int KFail(const std::string& what, const char* why) {
  KRef<KError> error;
  (void)KErrorGetLast(0, error.Out());
  std::fprintf(stderr, "%s: %s (%s)\n", what.c_str(), why,
               error ? std::string(KStringViewA(error->message)).c_str() : "?");
  return 1;
}

double KMillisecondsOf(HKStopwatch hStopwatch) {
  constexpr double ticksPerMillisecond = 10000;
  KInt64 ticks = 0;
  (void)KStopwatchGetElapsedTicks(hStopwatch, &ticks);
  return double(ticks) / ticksPerMillisecond;
}
