// Events, mutexes, semaphores and the ends of threads: one counted object that can be waited for.

#pragma once

#include <cstdint>

#include "platform/SystemError.h"

namespace platform {

struct WaitObject;

enum class WaitOutcome {
  Signalled,
  TimedOut,
  Abandoned
};  // abandoned: the mutex's owner ended without releasing

Error CreateEvent(bool manualReset, bool signalled, WaitObject** ppObject);
Error CreateMutex(bool owned, WaitObject** ppObject);
Error CreateSemaphore(std::int32_t count, WaitObject** ppObject);
WaitObject* Share(WaitObject* pObject);  // one more reference
void Close(WaitObject* pObject);         // one less

Error Wait(WaitObject* pObject, std::int32_t milliseconds, WaitOutcome* pOutcome);  // -1: without limit
Error SetEvent(WaitObject* pObject);
Error ResetEvent(WaitObject* pObject);
Error ReleaseMutex(WaitObject* pObject);
Error ReleaseSemaphore(WaitObject* pObject);

void AbandonMutexes();  // of the calling thread, which ends

}  // namespace platform
