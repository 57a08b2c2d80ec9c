// Tasks in the order in which they are to run. A queue owns them, and each stands in one queue at a time, so
// that queueing needs no memory.

#pragma once

#include "core/services/tasks/KTask.h"

class KTaskQueue {
 public:
  bool IsEmpty() const { return !first; }

  void Push(KRef<KTask> task) {
    const HKTask hTask = task.Detach();
    hTask->next = nullptr;
    (first ? last->next : first) = hTask;
    last = hTask;
  }

  void PushFirst(KRef<KTask> task) {
    KTaskQueue one;
    one.Push(std::move(task));
    one.MoveBefore(*this);
  }

  KRef<KTask> Pop() {  // NULL: empty
    KRef<KTask> task;
    if (first) *task.Out() = std::exchange(first, first->next);
    return task;
  }

  void MoveBefore(KTaskQueue& other) {  // all of them, before those of the other
    if (IsEmpty()) return;
    last->next = other.first;
    if (other.IsEmpty()) other.last = last;
    other.first = std::exchange(first, nullptr);
  }

 private:
  HKTask first = nullptr, last = nullptr;
};
