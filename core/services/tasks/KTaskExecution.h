// Runs tasks, and carries on those that waited for them.

#pragma once

#include "core/services/tasks/KTaskQueue.h"

struct KTaskContext {  // of a thread that runs tasks
  KInt32 worker;       // -1: the caller of a synchronous run
  bool isBusy = false;
  KTaskQueue children, sharedChildren;  // added by the running procedure: for its own pool, for the workers
};

void KTaskExecute(KTaskContext& context, KRef<KTask> task);               // one run
void KTaskSetResult(const KTask& task, KInt32 slot, KRef<KValue> value);  // of a child
void KTaskEndPart(KRef<KTask> task);  // a part of the task's run has ended
