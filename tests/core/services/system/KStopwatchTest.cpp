#include "core/services/system/KStopwatch.h"

#include "core/services/threads/KThread.h"
#include "tests/KTest.h"

TEST(KStopwatchTest, CountsOnlyWhileItRuns) {
  KRef<KStopwatch> stopwatch;
  K_OK(KStopwatchStartNew(stopwatch.Out()));
  K_OK(KThreadSleep(20));
  K_OK(KStopwatchStart(stopwatch));  // runs already
  K_OK(KStopwatchStop(stopwatch));
  KInt64 first, second, ticks;
  K_OK(KStopwatchGetElapsedMilliseconds(stopwatch, &first));
  EXPECT_GE(first, 20);
  K_OK(KThreadSleep(20));
  K_OK(KStopwatchStop(stopwatch));
  K_OK(KStopwatchGetElapsedMilliseconds(stopwatch, &second));
  EXPECT_EQ(second, first);
  K_OK(KStopwatchGetElapsedTicks(stopwatch, &ticks));
  EXPECT_EQ(ticks / 10000, first);
  KTimeSpan elapsed;
  K_OK(KStopwatchGetElapsed(stopwatch, &elapsed));
  EXPECT_EQ(elapsed, ticks);
}
