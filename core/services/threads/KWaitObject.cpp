#include "core/services/threads/KWaitObject.h"

#include "core/object/KError.h"
#include "core/object/KType.h"

namespace {

KResult Report(platform::Error error, const KWChar* call) {
  return error ? KErrorReportWin32W(error, nullptr, nullptr, call) : KResult(0);
}

template <class T, class Open>
KResult Create(T** phObject, const KWChar* call, Open open) {
  KRef<T> object;
  K_TRY(KCreate(object.Out()));
  K_TRY(Report(open(&object->handle), call));
  *phObject = object.Detach();
  return 0;
}

}  // namespace

K_OBJECT_TYPE(KWaitObject, KObject, .attributes = KAttributes::Public | KAttributes::Abstract)
K_OBJECT_TYPE(KMutex, KWaitObject)
K_OBJECT_TYPE(KSemaphore, KWaitObject)
K_OBJECT_TYPE(KSyncEvent, KWaitObject)

KWaitObject::~KWaitObject() {
  if (handle) platform::Close(handle);
}

KResult KWaitObject::WaitFor(KInt32 timeOutMilliseconds, KBoolean* pResult) {
  K_ARGUMENT(timeOutMilliseconds >= -1, timeOutMilliseconds, keArgumentOutOfRange, "is less than minus one");
  K_NOT_NULL(pResult);
  platform::WaitOutcome outcome;
  K_TRY(Report(platform::Wait(handle, timeOutMilliseconds, &outcome), u"   at WaitForSingleObject\r\n"));
  if (outcome == platform::WaitOutcome::Abandoned) {
    (void)platform::ReleaseMutex(handle);  // the next one can have it
    return KErrorReportW(keAbandonedMutex);
  }
  *pResult = outcome == platform::WaitOutcome::Signalled;
  return 0;
}

KResult KWaitObjectWait(HKWaitObject hWaitObject) {
  KBoolean isSignalled;
  return KWaitObjectWaitFor(hWaitObject, -1, &isSignalled);
}

KResult KWaitObjectWaitFor(HKWaitObject hWaitObject, KInt32 timeOutMilliseconds, KBoolean* pResult) {
  K_NOT_NULL(hWaitObject);
  return hWaitObject->WaitFor(timeOutMilliseconds, pResult);
}

KResult KMutexCreate(KBoolean initialOwner, HKMutex* phMutex) {
  K_NOT_NULL(phMutex);
  return Create(phMutex, u"   at CreateMutexW\r\n",
                [=](platform::WaitObject** pp) { return platform::CreateMutex(initialOwner, pp); });
}

KResult KMutexRelease(HKMutex hMutex) {
  K_NOT_NULL(hMutex);
  return Report(platform::ReleaseMutex(hMutex->handle), u"   at ReleaseMutex\r\n");
}

KResult KSemaphoreCreate(KInt32 initialCount, HKSemaphore* phSemaphore) {
  K_NOT_NEGATIVE(initialCount);
  K_NOT_NULL(phSemaphore);
  return Create(phSemaphore, u"   at CreateSemaphoreW\r\n",
                [=](platform::WaitObject** pp) { return platform::CreateSemaphore(initialCount, pp); });
}

KResult KSemaphoreRelease(HKSemaphore hSemaphore) {
  K_NOT_NULL(hSemaphore);
  return Report(platform::ReleaseSemaphore(hSemaphore->handle), u"   at ReleaseSemaphore\r\n");
}

KResult KSyncEventCreate(KBoolean manualReset, KBoolean initialState, HKSyncEvent* phSyncEvent) {
  K_NOT_NULL(phSyncEvent);
  return Create(phSyncEvent, u"   at CreateEventW\r\n", [=](platform::WaitObject** pp) {
    return platform::CreateEvent(manualReset, initialState, pp);
  });
}

KResult KSyncEventSet(HKSyncEvent hSyncEvent) {
  K_NOT_NULL(hSyncEvent);
  return Report(platform::SetEvent(hSyncEvent->handle), u"   at SetEvent\r\n");
}

KResult KSyncEventReset(HKSyncEvent hSyncEvent) { return KObjectReset(hSyncEvent); }

KResult KSyncEvent::Reset() { return Report(platform::ResetEvent(handle), u"   at ResetEvent\r\n"); }
