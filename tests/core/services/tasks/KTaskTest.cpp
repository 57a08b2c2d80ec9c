#include "core/services/tasks/KTask.h"

#include <functional>
#include <thread>

#include "core/services/tasks/KTaskProcessor.h"
#include "core/services/tasks/KTaskRun.h"
#include "tests/KTest.h"

namespace {

using Body = std::function<KResult(HKTask)>;

// Runs the function that the task's state points to.
KResult RunBody(HKTask hTask) {
  void* pBody;
  K_TRY(KTaskGetExecutionInfo(hTask, nullptr, &pBody, nullptr, nullptr));
  return (*static_cast<const Body*>(pBody))(hTask);
}

KRef<KTask> NewTask(const Body& body, KInt32 affinity = -1) {
  KRef<KTask> task;
  void* pBody = const_cast<Body*>(&body);
  EXPECT_EQ(KTaskCreate(RunBody, affinity, nullptr, task.Out()), 0);
  EXPECT_EQ(KTaskSetState(task, &pBody, nullptr, nullptr), 0);
  return task;
}

KResult AddChild(HKTask hTask, const Body& body, KSizeType value = 0) {
  return KTaskAddChildFromCallback(hTask, RunBody, const_cast<Body*>(&body), value, nullptr, -1);
}

KResult SetNumber(HKTask hTask, KInt32 number) {
  KRef<KValue> value;
  K_TRY(KValueFromInt32(number, KAttributes::None, value.Out()));
  return KTaskSetObject(hTask, value);
}

KInt32 Number(HKValue hValue) {
  KInt32 number = -1;
  EXPECT_EQ(KValueToInt32(hValue, KAttributes::None, nullptr, &number), 0);
  return number;
}

KInt32 ChildNumber(HKTask hTask, KInt32 index) {
  KRef<KValue> value;
  EXPECT_EQ(KTaskGetChild(hTask, index, value.Out()), 0);
  return Number(value);
}

KSizeType Value1(HKTask hTask) {
  KSizeType value = 0;
  EXPECT_EQ(KTaskGetExecutionInfo(hTask, nullptr, nullptr, &value, nullptr), 0);
  return value;
}

KInt32 ChildCount(HKTask hTask) {
  KInt32 count = -1;
  EXPECT_EQ(KTaskGetChildCount(hTask, &count), 0);
  return count;
}

class KTaskTest : public testing::Test {
 protected:
  void SetUp() override { K_OK(KTaskProcessorCreate(4, processor.Out())); }

  KRef<KAsyncOperation> Start(const Body& body, KInt32 affinity = -1) {
    KRef<KAsyncOperation> operation;
    EXPECT_EQ(KTaskProcessorStartAsync(processor, NewTask(body, affinity), operation.Out()), 0);
    return operation;
  }
  KRef<KAsyncOperation> Run(const Body& body) {
    KRef<KAsyncOperation> operation;
    EXPECT_EQ(KTaskProcessorRun(processor, NewTask(body), operation.Out()), 0);
    return operation;
  }

  KRef<KTaskProcessor> processor;
};

KRef<KValue> ResultOf(HKAsyncOperation hOperation) {
  KRef<KValue> value;
  EXPECT_EQ(KAsyncOperationGetResult(hOperation, value.Out()), 0) << KTestLastError();
  return value;
}

}  // namespace

// The threads of each round end its parts at the same time: exactly one of them carries the task on.
TEST(KTaskRunTest, WhoeverEndsLastCarriesTheTaskOn) {
  constexpr int threadCount = 4, rounds = 2000;
  KTaskRun run;
  std::atomic<int> arrived = 0, continued = 0;
  for (int i = 1; i < threadCount; i++) run.AddChild();
  std::vector<std::thread> threads;
  for (int t = 0; t < threadCount; t++)
    threads.emplace_back([&] {
      for (int round = 1; round <= rounds; round++) {
        for (arrived++; arrived < round * threadCount;) std::this_thread::yield();
        if (run.End() == KTaskStep::Wait) {
          while (continued < round) std::this_thread::yield();
          continue;
        }
        EXPECT_FALSE(run.HasChildren());
        for (int i = 1; i < threadCount; i++) run.AddChild();
        continued++;
      }
    });
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(continued, rounds);
  for (int i = 1; i < threadCount; i++) EXPECT_EQ(run.End(), KTaskStep::Wait);
  EXPECT_EQ(run.End(), KTaskStep::Continue);
  EXPECT_EQ(run.End(), KTaskStep::Complete);
}

// One item is compared with many, on all threads and on one.
TEST_F(KTaskTest, FindsTheBestOfTenThousand) {
  constexpr KInt32 count = 10000;
  const Body compare = [](HKTask hTask) { return SetNumber(hTask, KInt32(Value1(hTask) * 7919 % 10007)); };
  const Body findBest = [&](HKTask hTask) -> KResult {
    if (ChildCount(hTask) == 0) {
      for (KSizeType i = 0; i < count; i++) K_TRY(AddChild(hTask, compare, i));
      return 0;
    }
    KInt32 best = 0;
    for (KInt32 i = 1; i < ChildCount(hTask); i++)
      if (ChildNumber(hTask, i) > ChildNumber(hTask, best)) best = i;
    return SetNumber(hTask, best);
  };
  KInt32 expected = 0;
  for (KInt32 i = 1; i < count; i++)
    if (i * 7919 % 10007 > expected * 7919 % 10007) expected = i;
  EXPECT_EQ(Number(ResultOf(Start(findBest))), expected);
  EXPECT_EQ(Number(ResultOf(Run(findBest))), expected);
}

TEST_F(KTaskTest, EachRunFindsTheResultsOfTheOneBefore) {
  const Body child = [](HKTask hTask) { return SetNumber(hTask, KInt32(Value1(hTask))); };
  std::vector<KInt32> counts;
  const Body parent = [&](HKTask hTask) -> KResult {
    counts.push_back(ChildCount(hTask));
    KBoolean hasAdded;
    K_TRY(KTaskGetRunFlag(hTask, &hasAdded));
    EXPECT_FALSE(hasAdded);
    const KSizeType run = counts.size();
    for (KSizeType i = 0; i < 4 - run; i++) K_TRY(AddChild(hTask, child, run * 10 + i));
    K_TRY(KTaskGetRunFlag(hTask, &hasAdded));
    EXPECT_EQ(hasAdded, run < 4);
    for (KInt32 i = 0; i < ChildCount(hTask); i++)  // the new children don't hide them
      EXPECT_EQ(ChildNumber(hTask, i), KInt32(run - 1) * 10 + i);
    KRef<KValue> none;
    K_FAILS("-12 index is out of range (index)", KTaskGetChild(hTask, ChildCount(hTask), none.Out()));
    return 0;
  };
  (void)ResultOf(Start(parent));
  EXPECT_EQ(counts, (std::vector<KInt32>{0, 3, 2, 1}));
  counts.clear();
  (void)ResultOf(Run(parent));
  EXPECT_EQ(counts, (std::vector<KInt32>{0, 3, 2, 1}));
}

// The whole tree ends at once with the error of the one that failed, wherever it stands.
TEST_F(KTaskTest, OneFailureEndsTheTree) {
  const Body leaf = [](HKTask hTask) -> KResult {
    return Value1(hTask) == 3 ? KErrorReportW(keIO, u"unreadable") : KResult(0);
  };
  const Body branch = [&](HKTask hTask) -> KResult {
    EXPECT_EQ(ChildCount(hTask), 0);  // it runs no second time
    for (KSizeType i = 0; i < 6; i++) K_TRY(AddChild(hTask, leaf, i));
    const auto add = Value1(hTask) ? KTaskAddChildAsync : [](HKTask, void*, HKTask) { return KResult(0); };
    K_TRY(add(hTask, nullptr, NewTask(leaf)));
    return Value1(hTask) == 2 ? KErrorReportW(keIO, u"unreadable") : KResult(0);  // drops its children
  };
  const Body root = [&](HKTask hTask) -> KResult {
    for (KSizeType i = 0; i < 3; i++) K_TRY(AddChild(hTask, branch, i));
    return 0;
  };
  for (int i = 0; i < 2000; i++) {
    const KRef<KAsyncOperation> operation = i % 10 ? Start(root) : Run(root);
    ASSERT_EQ(KAsyncOperationWait(operation), keAggregate);
    ASSERT_EQ(operation->error->code, keIO) << KTestText(operation->error->message);
  }
}

TEST_F(KTaskTest, ACanceledTreeEndsSoon) {
  constexpr int childCount = 50, treeCount = 3000;
  std::atomic<int> runCount = 0;
  const Body child = [&](HKTask hTask) -> KResult {
    runCount++;
    return Value1(hTask) == childCount / 2 ? KAsyncOperationCancel(hTask->operation, false) : KResult(0);
  };
  const Body root = [&](HKTask hTask) -> KResult {
    EXPECT_EQ(ChildCount(hTask), 0);
    for (KSizeType i = 0; i < childCount; i++) K_TRY(AddChild(hTask, child, i));
    return 0;
  };
  for (int i = 0; i < treeCount; i++) {
    const KRef<KAsyncOperation> operation = Start(root);
    if (i % 3 == 0) K_OK(KAsyncOperationCancel(operation, false));  // from outside, at any moment
    ASSERT_EQ(KAsyncOperationWait(operation), keAggregate);
    ASSERT_EQ(operation->status, KAsyncStatus::Canceled);
  }
  EXPECT_LT(runCount, treeCount * childCount * 9 / 10);
}

TEST_F(KTaskTest, WaitsForChildOperations) {
  using enum KAsyncStatus;
  enum When { Before, During, After, Never };
  struct Case {
    KAsyncStatus end;
    bool hasData;
    KAsyncStatus tree;
  };
  const Case cases[] = {{Completed, false, Completed}, {Faulted, false, Faulted},
                        {Canceled, false, Faulted},    {Completed, true, Completed},
                        {Faulted, true, Completed},    {Canceled, true, Canceled}};
  for (const Case& c : cases)
    for (const When when : {Before, During, After, Never}) {
      KRef<KAsyncOperation> child;
      KRef<KValue> five;
      K_OK(KAsyncOperationCreate(child.Out()));
      K_OK(KValueFromInt32(5, KAttributes::None, five.Out()));
      const auto end = [&] {
        KRef<KError> error;
        EXPECT_EQ(KErrorCreate(keIO, nullptr, nullptr, 0, nullptr, nullptr, 0, error.Out()), 0);
        EXPECT_EQ(KAsyncOperationSetStatus(child, five, error, c.end, nullptr), 0);
        EXPECT_EQ(KAsyncOperationRaiseCompleted(child, nullptr), 0);
      };
      bool isContinued = false;
      std::atomic<bool> isAdded = false;
      const Body body = [&](HKTask hTask) -> KResult {
        if (ChildCount(hTask) > 0) {
          KRef<KValue> result;
          K_TRY(KTaskGetChild(hTask, 0, result.Out()));
          isContinued =
              c.hasData ? result->valueType == KTypeArgument(KAsyncOperationTypeOf) : result == five;
          return 0;
        }
        if (when == Before) end();
        K_TRY(KTaskAddChildAsyncOperation(hTask, c.hasData ? &child : nullptr, child));
        if (when == During) end();
        isAdded = true;
        return 0;
      };
      const KRef<KAsyncOperation> operation = Start(body);
      if (when == After || when == Never) {
        while (!isAdded) std::this_thread::yield();
        KBoolean isCompleted;
        K_OK(KAsyncOperationWaitFor(operation, 1, &isCompleted));
        EXPECT_FALSE(isCompleted);
        if (when == After) end();
        child = nullptr;  // whoever forgets it can't end it any more
      }
      const KAsyncStatus expected = when == Never ? Canceled : c.tree;
      EXPECT_EQ(KAsyncOperationWait(operation), expected == Completed ? 0 : keAggregate);
      EXPECT_EQ(operation->status, expected) << &c - cases << " " << when;
      EXPECT_EQ(isContinued, expected == Completed) << &c - cases << " " << when;
    }
}

TEST_F(KTaskTest, ASynchronousRunStaysOnItsThread) {
  const std::thread::id self = std::this_thread::get_id();
  std::vector<int> order;
  const Body child = [&](HKTask hTask) -> KResult {
    EXPECT_EQ(std::this_thread::get_id(), self);
    const int value = int(Value1(hTask));
    if (ChildCount(hTask) == 0) order.push_back(value);
    if (value < 10 && ChildCount(hTask) == 0)
      for (int i = 1; i < 3; i++) K_TRY(AddChild(hTask, child, KSizeType(value * 10 + i)));
    return 0;
  };
  const Body root = [&](HKTask hTask) -> KResult {
    EXPECT_EQ(std::this_thread::get_id(), self);
    if (ChildCount(hTask) > 0) return SetNumber(hTask, 7);
    K_TRY(KTaskAddChildAsync(hTask, nullptr, NewTask(child)));
    K_TRY(AddChild(hTask, child, 1));
    return AddChild(hTask, child, 2);
  };
  EXPECT_EQ(Number(ResultOf(Run(root))), 7);
  EXPECT_EQ(order, (std::vector<int>{0, 1, 11, 12, 2, 21, 22, 1, 11, 12, 2, 21, 22}));
}

TEST_F(KTaskTest, ASynchronousRunLeavesQueuedChildrenToTheWorkers) {
  KRef<KTaskProcessor> lonely;
  K_OK(KTaskProcessorCreate(1, lonely.Out()));
  std::thread::id threads[2];
  const Body child = [&](HKTask hTask) -> KResult {
    threads[Value1(hTask)] = std::this_thread::get_id();
    return 0;
  };
  const KSizeType one = 1;
  const Body run = [&](HKTask hTask) -> KResult {
    if (ChildCount(hTask) > 0) return 0;
    const KRef<KTask> queued = NewTask(child);
    K_TRY(KTaskSetState(queued, nullptr, &one, nullptr));
    K_TRY(AddChild(hTask, child));
    return KTaskAddChildQueued(hTask, queued);
  };
  const Body nested = [&](HKTask) -> KResult {  // on the only worker, which must not wait for itself
    KRef<KAsyncOperation> operation;
    K_TRY(KTaskProcessorRun(lonely, NewTask(run), operation.Out()));
    return KAsyncOperationWait(operation);
  };
  KRef<KAsyncOperation> operation;
  K_OK(KTaskProcessorRun(lonely, NewTask(run), operation.Out()));
  EXPECT_EQ(threads[0], std::this_thread::get_id());
  EXPECT_NE(threads[1], threads[0]);
  K_OK(KTaskProcessorStartAsync(lonely, NewTask(nested), operation.Out()));
  K_OK(KAsyncOperationWait(operation));
  EXPECT_EQ(threads[1], threads[0]);
}

TEST_F(KTaskTest, PinnedTasksRunOnTheirWorker) {
  std::vector<KRef<KObject>> objects(4);
  for (KInt32 i = 0; i < 4; i++) {
    K_OK(KCreate(objects[KSizeType(i)].Out()));
    K_OK(KTaskProcessorSetWorkerObject(processor, i, objects[KSizeType(i)]));
  }
  K_FAILS("-12 index is out of range (index)", KTaskProcessorSetWorkerObject(processor, 4, nullptr));
  std::atomic<int> count = 0;
  const Body pinned = [&](HKTask hTask) -> KResult {
    KRef<KObject> object;
    K_TRY(KTaskGetContext(hTask, object.Out()));
    EXPECT_EQ(object, objects[KSizeType(hTask->affinity)]);
    count++;
    return 0;
  };
  const Body root = [&](HKTask hTask) -> KResult {
    if (ChildCount(hTask) > 0) return pinned(hTask);  // as its second run
    for (KInt32 i = 0; i < 40; i++)
      K_TRY(KTaskAddChildFromCallback(hTask, RunBody, const_cast<Body*>(&pinned), 0, nullptr, i % 4));
    K_FAILS("-1 Incorrect thread affinity", KTaskAddChild(hTask, NewTask(pinned, 4)));
    return 0;
  };
  for (int i = 0; i < 100; i++) (void)ResultOf(Start(root, i % 4));
  EXPECT_EQ(count, 4100);
  KRef<KAsyncOperation> operation;
  K_FAILS("-1 Incorrect thread affinity",
          KTaskProcessorStartAsync(processor, NewTask(pinned, 4), operation.Out()));
}

TEST_F(KTaskTest, ExclusiveTasksRunOneAfterAnother) {
  constexpr int taskCount = 50;
  std::atomic<int> inside = 0, ended = 0;
  const Body child = [&](HKTask) -> KResult {
    EXPECT_EQ(inside, 1);
    return 0;
  };
  const Body body = [&](HKTask hTask) -> KResult {
    if (ChildCount(hTask) > 0) {
      inside--;
      ended++;
      return 0;
    }
    EXPECT_EQ(inside++, 0);
    const KRef<KTask> exclusive = NewTask(child);
    K_TRY(KTaskSetExclusive(exclusive, true));
    K_FAILS("-7 An exclusive task can not wait for another one", KTaskAddChild(hTask, exclusive));
    return AddChild(hTask, child);
  };
  std::vector<KRef<KAsyncOperation>> operations(taskCount);
  for (auto& operation : operations) {
    const KRef<KTask> task = NewTask(body);
    K_OK(KTaskSetExclusive(task, true));
    K_OK(KTaskProcessorStartAsync(processor, task, operation.Out()));
  }
  processor = nullptr;  // ends when all have run
  EXPECT_EQ(ended, taskCount);
  for (auto& operation : operations) K_OK(KAsyncOperationWait(operation));
}

TEST_F(KTaskTest, ASynchronousRunStaysOnItsThreadWhenItHadToWait) {
  std::atomic<bool> isRunning = false, isWaiting = false;
  const Body first = [&](HKTask) -> KResult {
    isRunning = true;
    while (!isWaiting) std::this_thread::yield();
    return KThreadSleep(20);  // the other one gets as far as it can
  };
  const std::thread::id self = std::this_thread::get_id();
  const Body second = [&](HKTask hTask) -> KResult {
    EXPECT_EQ(std::this_thread::get_id(), self);
    KRef<KObject> context;
    return KTaskGetContext(hTask, context.Out());
  };
  const KRef<KTask> tasks[] = {NewTask(first), NewTask(second)};
  for (const KRef<KTask>& task : tasks) K_OK(KTaskSetExclusive(task, true));
  KRef<KAsyncOperation> operations[2];
  K_OK(KTaskProcessorStartAsync(processor, tasks[0], operations[0].Out()));
  while (!isRunning) std::this_thread::yield();
  isWaiting = true;
  K_OK(KTaskProcessorRun(processor, tasks[1], operations[1].Out()));
  for (const auto& operation : operations) K_OK(KAsyncOperationWait(operation));
}

TEST_F(KTaskTest, AProcessorMayEndOnItsOwnThread) {
  for (int i = 0; i < 100; i++) {
    std::atomic<int> runCount = 0;
    const Body child = [&](HKTask) -> KResult {
      runCount++;
      return 0;
    };
    const Body body = [&](HKTask hTask) -> KResult {
      if (ChildCount(hTask) == 0) {
        processor = nullptr;
        for (int k = 0; k < 10; k++) K_TRY(AddChild(hTask, child));
      }
      return 0;
    };
    K_OK(KTaskProcessorCreate(2, processor.Out()));
    KRef<KAsyncOperation> operation;
    const KRef<KTask> task = NewTask(body);
    std::atomic<bool> isStarted = false;
    const Body wait = [&](HKTask hTask) -> KResult {
      while (!isStarted) std::this_thread::yield();
      return ChildCount(hTask) == 0 ? KTaskAddChild(hTask, task) : KResult(0);
    };
    K_OK(KTaskProcessorStartAsync(processor, NewTask(wait), operation.Out()));
    isStarted = true;
    K_OK(KAsyncOperationWait(operation));
    EXPECT_EQ(runCount, 10);
  }
}

TEST_F(KTaskTest, AChildOperationMayOutliveTheProcessor) {
  KRef<KAsyncOperation> child;
  K_OK(KAsyncOperationCreate(child.Out()));
  const Body body = [&](HKTask hTask) {
    EXPECT_EQ(ChildCount(hTask), 0);
    return KTaskAddChildAsyncOperation(hTask, nullptr, child);
  };
  const Body after = [](HKTask hTask) { return SetNumber(hTask, 1); };
  KRef<KAsyncOperation> operations[2];
  for (int i = 0; i < 2; i++) {
    const KRef<KTask> task = NewTask(i == 0 ? body : after);
    K_OK(KTaskSetExclusive(task, true));
    K_OK(KTaskProcessorStartAsync(processor, task, operations[i].Out()));
  }
  processor = nullptr;
  EXPECT_EQ(Number(ResultOf(operations[1])), 1);  // which the first one kept waiting
  KAsyncOperationFinish(child, nullptr);
  EXPECT_EQ(KAsyncOperationWait(operations[0]), keAggregate);
  EXPECT_EQ(operations[0]->status, KAsyncStatus::Canceled);
}

TEST_F(KTaskTest, ErrorsOfOneTaskAreNotAnothers) {
  const Body careless = [](HKTask) -> KResult {
    (void)KErrorReportW(keIO, u"of somebody else");
    return 0;
  };
  const Body failing = [](HKTask) -> KResult { return keIO; };
  (void)KErrorReportW(keIO, u"of before");
  (void)ResultOf(Run(careless));
  const KRef<KAsyncOperation> operation = Run(failing);
  EXPECT_EQ(KTestLastError(), "-14 of before");
  EXPECT_EQ(KTestText(operation->error->message), "IO error occurred");
}

TEST_F(KTaskTest, TellsThatMemoryIsOut) {
  const Body tooLarge = [](HKTask) -> KResult { throw std::bad_alloc(); };
  const KRef<KAsyncOperation> operation = Start(tooLarge);
  EXPECT_EQ(KAsyncOperationWait(operation), keAggregate);
  EXPECT_EQ(operation->error->code, keOutOfMemory);
}

TEST_F(KTaskTest, ChecksWhatItIsGiven) {
  const Body body = [](HKTask) { return KResult(0); };
  const KRef<KTask> task = NewTask(body), child = NewTask(body);
  K_FAILS("-7 The task is not being executed", KTaskAddChildTask(task, RunBody, nullptr));
  K_FAILS("-7 The task is not being executed", KTaskAddChild(task, child));
  K_FAILS("-10 Invalid argument", KTaskSetMetricsName(task, std::string(33, 'n')));
  KRef<KAsyncOperation> operation, second;
  HKTaskProcessor hNone;
  K_FAILS("-12 threadCount is less than zero (threadCount)", KTaskProcessorCreate(-1, &hNone));
  K_OK(KTaskProcessorStartAsync(processor, task, operation.Out()));
  K_FAILS("-7 The task has already been started", KTaskProcessorStartAsync(processor, task, second.Out()));
  K_OK(KAsyncOperationWait(operation));
}

// Every way to run, add, fail and cancel, all at once: nobody waits for ever.
TEST_F(KTaskTest, WhateverHappensTogetherEnds) {
  std::atomic<unsigned> seed = 1;
  const auto below = [&](unsigned limit) {
    unsigned x = seed.fetch_add(0x9E3779B9u);
    x ^= x >> 16;
    x *= 0x85EBCA6Bu;
    x ^= x >> 13;
    return x % limit;
  };
  const Body body = [&](HKTask hTask) -> KResult {
    const KSizeType depth = Value1(hTask);
    if (below(300) == 0) return KErrorReportW(keIO);
    if (ChildCount(hTask) > 0 || depth == 0) return SetNumber(hTask, 1);
    const KSizeType childDepth = depth - 1;
    for (unsigned i = below(4); i > 0; i--) {
      const KRef<KTask> child = NewTask(body, below(5) == 0 ? KInt32(below(4)) : -1);
      K_TRY(KTaskSetState(child, nullptr, &childDepth, nullptr));
      const unsigned way = below(4);
      K_TRY(way == 0   ? KTaskAddChildAsync(hTask, nullptr, child)
            : way == 1 ? KTaskAddChildQueued(hTask, child)
                       : KTaskAddChild(hTask, child));
    }
    return 0;
  };
  const auto drive = [&] {
    for (int i = 0; i < 300; i++) {
      const KRef<KTask> task = NewTask(body);
      const KSizeType depth = 4;
      K_OK(KTaskSetState(task, nullptr, &depth, nullptr));
      K_OK(KTaskSetExclusive(task, below(3) == 0));
      KRef<KAsyncOperation> operation;
      if (below(2) == 0) {
        K_OK(KTaskProcessorRun(processor, task, operation.Out()));
      } else {
        K_OK(KTaskProcessorStartAsync(processor, task, operation.Out()));
        if (below(4) == 0) K_OK(KAsyncOperationCancel(operation, false));
      }
      KBoolean isCompleted = false;
      (void)KAsyncOperationWaitFor(operation, 20000, &isCompleted);
      ASSERT_TRUE(isCompleted);
    }
  };
  std::vector<std::thread> threads;
  for (int i = 0; i < 3; i++) threads.emplace_back(drive);
  for (std::thread& thread : threads) thread.join();
}
