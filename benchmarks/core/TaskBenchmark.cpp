// 10,000 pieces of work of about 50 microseconds each, on all processors: as child tasks, and with oneTBB.

#include <benchmark/benchmark.h>
#include <tbb/parallel_for.h>

#include <atomic>

#include "core/services/tasks/KTaskProcessor.h"

namespace {

// Times the same taskCount calls of Work under the default task processor and under
// tbb::parallel_for, with a single call on its own as the yardstick. A root task runs RunAll,
// which adds one child for each piece; each child gets its index back as the seed and hands it to
// Work. The atomic sum is the only state that the pieces share.
constexpr KSizeType taskCount = 10000;
std::atomic<KUInt64> sum;

void Work(KSizeType seed) {
  KUInt64 value = seed;
  // Each round needs the value of the round before, and unsigned overflow simply wraps modulo
  // 2^64.
  for (int i = 0; i < 38000; i++) value = value * 6364136223846793005 + 1442695040888963407;
  // Storing the result where others can see it keeps the compiler from dropping the loop.
  sum += value;
}

void OnePiece(benchmark::State& state) {
  for (auto _ : state) Work(1);
}
BENCHMARK(OnePiece)->Unit(benchmark::kMicrosecond);

KResult RunPiece(HKTask hTask) {
  KSizeType seed;
  K_TRY(KTaskGetExecutionInfo(hTask, nullptr, nullptr, &seed, nullptr));
  Work(seed);
  return 0;
}

KResult RunAll(HKTask hTask) {
  KInt32 count;
  K_TRY(KTaskGetChildCount(hTask, &count));
  // Only a task without children gets them, so another call on the same task adds nothing.
  if (count == 0)
    for (KSizeType i = 0; i < taskCount; i++)
      K_TRY(KTaskAddChildFromCallback(hTask, RunPiece, nullptr, i, nullptr, -1));
  return 0;
}

void RunWithTaskProcessor(benchmark::State& state) {
  KRef<KTaskProcessor> processor;
  if (KTaskProcessorGetDefault(processor.Out()) < 0) return state.SkipWithError("no processor");
  for (auto _ : state) {
    KRef<KTask> task;
    KRef<KAsyncOperation> operation;
    // A new root for each iteration, because RunAll fills only a childless task.
    if (KTaskCreate(RunAll, -1, nullptr, task.Out()) < 0 ||
        KTaskProcessorStartAsync(processor, task, operation.Out()) < 0 || KAsyncOperationWait(operation) < 0)
      return state.SkipWithError("not run");
  }
  state.SetItemsProcessed(state.iterations() * KInt64(taskCount));
}
BENCHMARK(RunWithTaskProcessor)->Unit(benchmark::kMillisecond)->UseRealTime();

void RunWithTbb(benchmark::State& state) {
  for (auto _ : state) tbb::parallel_for(KSizeType(0), taskCount, Work);
  state.SetItemsProcessed(state.iterations() * KInt64(taskCount));
}
BENCHMARK(RunWithTbb)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
