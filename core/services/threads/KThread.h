// Threads that run a callback, and any thread as an object.

#pragma once

#include "core/object/KCallback.h"
#include "core/services/threads/KWaitObject.h"
#include "platform/Thread.h"

struct KThread final : KObject {
  KRef<KCallback> threadStart, parameterizedThreadStart;
  KRef<KObject> parameter;
  platform::WaitObject* handle = nullptr;  // signalled when the thread has ended
  std::atomic<KInt32> id{-1};              // -1: not known
  const platform::HomeProcess process;

  ~KThread() override;
};
using HKThread = KThread*;
K_DECLARE_TYPE(KThread);

using KThreadStartProc = KResult (*)(void* pParam);  // a negative result is told as a suppressed error
using KParameterizedThreadStartProc = KResult (*)(HKObject hParameter, void* pParam);

// The thread runs at once, and has its id when these return.
KResult KThreadCreate(KThreadStartProc pThreadStart, void* pParam, HKThread* phThread);
KResult KThreadCreateEx(HKCallback hThreadStart, HKCallback hParameterizedThreadStart, HKObject hParameter,
                        HKThread* phThread);
KResult KThreadFromHandle(platform::WaitObject* handle, KInt32 id, HKThread* phThread);  // shares the handle
KResult KThreadGetCurrent(HKThread* phValue);
KResult KThreadGetCurrentId(KSizeType* pValue);
KResult KThreadGetId(HKThread hThread, KInt32* pValue);
KResult KThreadJoin(HKThread hThread);  // at once for a thread of the process that forked this one
KResult KThreadSleep(KInt32 milliseconds);
