#include "core/services/tasks/KTaskProcessor.h"

#include "tests/KTerminal.h"
#include "tests/KTest.h"

// The workers of the default processor end with the core, and what they were given has run before.
TEST(KTaskProcessorTest, EndsWithTheCore) {
  int exitCode;
  const std::string shown = RunAtTerminal(
      [] {
        static std::atomic<int> runCount;
        KRef<KTaskProcessor> processor, same;
        EXPECT_EQ(KTaskProcessorGetDefault(processor.Out()), 0);
        EXPECT_EQ(KTaskProcessorGetDefault(same.Out()), 0);
        EXPECT_EQ(processor, same);
        for (int i = 0; i < 100; i++) {
          KRef<KTask> task;
          KRef<KAsyncOperation> operation;
          const KTaskProc count = [](HKTask) -> KResult {
            runCount++;
            return 0;
          };
          EXPECT_EQ(KTaskCreate(count, -1, nullptr, task.Out()), 0);
          EXPECT_EQ(KTaskProcessorStartAsync(processor, task, operation.Out()), 0);
        }
        processor = same = nullptr;
        EXPECT_EQ(KCoreShutdown(false), 0);
        EXPECT_EQ(runCount, 100);
      },
      &exitCode);
  EXPECT_EQ(exitCode, 0) << shown;
}
