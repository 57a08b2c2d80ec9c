// What the threads of a task processor share: the tasks that wait, and the rules by which they are taken.
//
// A synchronous run has a pool of its own, whose only thread is the caller; its tasks run depth first. Tasks
// hold their pool: a child operation may end when the processor has gone.

#pragma once

#include <condition_variable>

#include "core/services/tasks/KTaskExecution.h"
#include "core/services/tasks/StatsdClient.h"

class KTaskPool {
 public:
  KTaskPool() = default;
  KTaskPool(std::shared_ptr<KTaskPool> pool, bool mayShare) : processor(std::move(pool)), shares(mayShare) {}

  bool IsSynchronous() const { return processor != nullptr; }
  KTaskPool& Processor() { return processor ? *processor : *this; }
  // For the children that a synchronous run leaves to the workers; NULL: it runs them itself.
  std::shared_ptr<KTaskPool> SharedPool() const { return shares ? processor : nullptr; }

  KResult SetWorkerCount(KInt32 value) { return workers.SetCount(value); }
  KInt32 GetWorkerCount() const { return workers.count; }
  KRef<KObject> GetWorkerObject(KInt32 worker);
  void SetWorkerObject(KInt32 worker, HKObject hObject);
  KRef<StatsdClient> GetStatsdClient();
  void SetStatsdClient(HStatsdClient hClient);

  void Start(KRef<KTask> task);  // when nothing waits that has begun
  void AddChildren(KTaskQueue& children);
  bool Continue(KRef<KTask> task);  // before all others; false: the pool is closed
  void Leave(const KTask& task);    // it has ended; another exclusive one may run

  void Work(KInt32 worker);  // the calling thread runs tasks until the pool is closed
  void Close();              // when all tasks have run

 private:
  struct Worker {
    KTaskQueue own;  // that no other may take
    KRef<KObject> object;
  };

  KTaskQueue& QueueFor(const KTask& task, KTaskQueue& common);
  void Wake(bool isPinned);
  void PushFirst(KRef<KTask> task);
  KRef<KTask> Next(KInt32 worker);
  KRef<KTask> Take(KTaskContext& context);  // waits; NULL: the pool is closed
  bool IsIdle() const;
  bool Enter(const KRef<KTask>& task);  // false: it waits until another exclusive task has ended
  void AdmitNextExclusive();

  const std::shared_ptr<KTaskPool> processor;  // of a synchronous run
  const bool shares = false;                   // whether that leaves children to the workers

  std::mutex lock;  // guards what follows
  std::condition_variable changed;
  KListOf<Worker> workers;
  KTaskQueue begun, fresh;
  KInt32 busyCount = 0;  // threads that run a task
  bool isClosing = false, isClosed = false;
  const KTask* exclusive = nullptr;  // the one that runs
  KTaskQueue waitingExclusive;
  KRef<StatsdClient> statsdClient;
};
