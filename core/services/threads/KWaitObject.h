// Objects that threads wait for: mutexes, semaphores and events. Times are milliseconds, -1 without limit.
// Whoever has waited for over a millisecond isn't overtaken, not even by a look that takes no time. A mutex
// that another thread had when this process was forked is abandoned.

#pragma once

#include "core/object/KObject.h"
#include "platform/WaitObject.h"

struct KWaitObject : KObject {
  platform::WaitObject* handle = nullptr;

  ~KWaitObject() override;
  virtual KResult WaitFor(KInt32 timeOutMilliseconds, KBoolean* pResult);
};
using HKWaitObject = KWaitObject*;
K_DECLARE_TYPE(KWaitObject);

struct KMutex final : KWaitObject {};
using HKMutex = KMutex*;
K_DECLARE_TYPE(KMutex);

struct KSemaphore final : KWaitObject {};
using HKSemaphore = KSemaphore*;
K_DECLARE_TYPE(KSemaphore);

struct KSyncEvent final : KWaitObject {
  KResult Reset() override;
};
using HKSyncEvent = KSyncEvent*;
K_DECLARE_TYPE(KSyncEvent);

KResult KWaitObjectWait(HKWaitObject hWaitObject);
KResult KWaitObjectWaitFor(HKWaitObject hWaitObject, KInt32 timeOutMilliseconds, KBoolean* pResult);

KResult KMutexCreate(KBoolean initialOwner, HKMutex* phMutex);
KResult KMutexRelease(HKMutex hMutex);
KResult KSemaphoreCreate(KInt32 initialCount, HKSemaphore* phSemaphore);
KResult KSemaphoreRelease(HKSemaphore hSemaphore);
KResult KSyncEventCreate(KBoolean manualReset, KBoolean initialState, HKSyncEvent* phSyncEvent);
KResult KSyncEventSet(HKSyncEvent hSyncEvent);
KResult KSyncEventReset(HKSyncEvent hSyncEvent);
