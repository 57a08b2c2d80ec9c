#include "core/services/tasks/KTaskPool.h"

#include <algorithm>

KRef<KObject> KTaskPool::GetWorkerObject(KInt32 worker) {
  const std::lock_guard guard(lock);
  return workers[worker].object;
}

void KTaskPool::SetWorkerObject(KInt32 worker, HKObject hObject) {
  KRef<KObject> object(hObject);
  const std::lock_guard guard(lock);
  std::swap(workers[worker].object, object);
}

KRef<StatsdClient> KTaskPool::GetStatsdClient() {
  const std::lock_guard guard(lock);
  return statsdClient;
}

void KTaskPool::SetStatsdClient(HStatsdClient hClient) {
  KRef<StatsdClient> client(hClient);
  const std::lock_guard guard(lock);
  std::swap(statsdClient, client);
}

KTaskQueue& KTaskPool::QueueFor(const KTask& task, KTaskQueue& common) {  // a synchronous run has no workers
  return task.affinity >= 0 && task.affinity < workers.count ? workers[task.affinity].own : common;
}

// Nobody knows which thread waits for a pinned task. Of common ones each is for one thread, and whoever takes
// one wakes another thread while there are more.
void KTaskPool::Wake(bool isPinned) {
  if (isPinned)
    changed.notify_all();
  else
    changed.notify_one();
}

void KTaskPool::Start(KRef<KTask> task) {
  const std::lock_guard guard(lock);
  Wake(task->affinity >= 0);
  QueueFor(*task, fresh).Push(std::move(task));
}

void KTaskPool::AddChildren(KTaskQueue& children) {
  if (children.IsEmpty()) return;
  KInt32 count = 0;
  bool isPinned = false;
  {
    const std::lock_guard guard(lock);
    if (IsSynchronous()) children.MoveBefore(begun);
    for (; KRef<KTask> child = children.Pop(); count++) {
      isPinned |= child->affinity >= 0;
      QueueFor(*child, begun).Push(std::move(child));
    }
  }
  if (isPinned || count >= workers.count)
    changed.notify_all();
  else
    while (count-- > 0) changed.notify_one();
}

void KTaskPool::PushFirst(KRef<KTask> task) {
  Wake(task->affinity >= 0);
  QueueFor(*task, begun).PushFirst(std::move(task));
}

bool KTaskPool::Continue(KRef<KTask> task) {
  const std::lock_guard guard(lock);
  if (isClosed) return false;
  PushFirst(std::move(task));
  return true;
}

bool KTaskPool::Enter(const KRef<KTask>& task) {
  if (!task->isExclusive) return true;
  const std::lock_guard guard(lock);
  if (!exclusive) exclusive = task;
  if (exclusive == task) return true;
  waitingExclusive.Push(task);
  return false;
}

void KTaskPool::Leave(const KTask& task) {
  if (!task.isExclusive) return;
  const std::lock_guard guard(lock);
  if (exclusive == &task) AdmitNextExclusive();
}

void KTaskPool::AdmitNextExclusive() {
  KRef<KTask> task = waitingExclusive.Pop();
  exclusive = task;
  if (!task) return;
  const std::shared_ptr<KTaskPool> pool = task->pool;  // that of a synchronous run stays open for it
  if (pool.get() == this)
    PushFirst(std::move(task));
  else
    (void)pool->Continue(std::move(task));
}

KRef<KTask> KTaskPool::Next(KInt32 worker) {
  if (worker >= 0 && !workers[worker].own.IsEmpty()) return workers[worker].own.Pop();
  return begun.IsEmpty() ? fresh.Pop() : begun.Pop();
}

bool KTaskPool::IsIdle() const {
  return busyCount == 0 && begun.IsEmpty() && fresh.IsEmpty() &&
         std::all_of(workers.begin(), workers.end(), [](const Worker& w) { return w.own.IsEmpty(); });
}

KRef<KTask> KTaskPool::Take(KTaskContext& context) {
  std::unique_lock guard(lock);
  busyCount -= std::exchange(context.isBusy, false);
  while (true) {
    if (KRef<KTask> task = Next(context.worker)) {
      busyCount += context.isBusy = true;
      if (!begun.IsEmpty() || !fresh.IsEmpty()) Wake(false);
      return task;
    }
    if (!isClosing || !IsIdle()) {
      changed.wait(guard);
    } else if (waitingExclusive.IsEmpty()) {
      isClosed = true;
      changed.notify_all();
      return nullptr;
    } else {  // the one that runs waits for a child operation, which will find the pool closed
      AdmitNextExclusive();
    }
  }
}

void KTaskPool::Work(KInt32 worker) {
  KTaskContext context{worker};
  while (KRef<KTask> task = Take(context))
    if (Processor().Enter(task)) KTaskExecute(context, std::move(task));
}

void KTaskPool::Close() {
  const std::lock_guard guard(lock);
  isClosing = true;
  changed.notify_all();
}
