#include "platform/WaitObject.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <limits>
#include <mutex>
#include <new>
#include <utility>
#include <vector>

#include "platform/Thread.h"

namespace platform {

namespace {

enum class Kind { ManualEvent, AutoEvent, Mutex, Semaphore };
using ThreadMark = const char*;  // an address that only its thread has

thread_local const char threadMark = 0;
thread_local std::vector<WaitObject*>* ownedMutexes;  // freed by AbandonMutexes

}  // namespace

struct WaitObject {
  Kind kind;
  std::int32_t count =
      0;  // events: 1 when set; semaphores: what is left; mutexes: how often the owner holds it
  std::atomic<std::int32_t> references{1};
  ThreadMark owner = nullptr;
  bool abandoned = false;
  std::mutex lock;
  std::condition_variable changed;

  explicit WaitObject(Kind k) : kind(k) {}
  bool IsFree() const { return kind == Kind::Mutex ? owner == nullptr || owner == &threadMark : count > 0; }
  void Take();
};

namespace {

void Own(WaitObject* pMutex) {
  if (!ownedMutexes) {
    ownedMutexes = new std::vector<WaitObject*>;
    WatchThreadExit();
  }
  ownedMutexes->push_back(Share(pMutex));  // it may be closed while it is owned
  pMutex->owner = &threadMark;
}

void Disown(WaitObject* pMutex) {
  ownedMutexes->erase(std::find(ownedMutexes->begin(), ownedMutexes->end(), pMutex));
  pMutex->owner = nullptr;
}

Error Create(Kind kind, std::int32_t count, WaitObject** ppObject) {
  *ppObject = new (std::nothrow) WaitObject(kind);
  if (!*ppObject) return NotEnoughMemory;
  if (kind == Kind::Mutex && count) Own(*ppObject);
  (*ppObject)->count = count;
  return 0;
}

bool Is(const WaitObject* pObject, Kind kind) { return pObject && pObject->kind == kind; }

bool IsEvent(const WaitObject* pObject) {
  return Is(pObject, Kind::ManualEvent) || Is(pObject, Kind::AutoEvent);
}

}  // namespace

void WaitObject::Take() {
  switch (kind) {
    case Kind::ManualEvent:
      break;
    case Kind::Mutex:
      if (!owner) Own(this);
      count++;
      break;
    default:
      count--;
  }
}

Error CreateEvent(bool manualReset, bool signalled, WaitObject** ppObject) {
  return Create(manualReset ? Kind::ManualEvent : Kind::AutoEvent, signalled, ppObject);
}

Error CreateMutex(bool owned, WaitObject** ppObject) { return Create(Kind::Mutex, owned, ppObject); }

Error CreateSemaphore(std::int32_t count, WaitObject** ppObject) {
  return Create(Kind::Semaphore, count, ppObject);
}

WaitObject* Share(WaitObject* pObject) {
  pObject->references.fetch_add(1, std::memory_order_relaxed);
  return pObject;
}

void Close(WaitObject* pObject) {
  if (pObject->references.fetch_sub(1, std::memory_order_acq_rel) == 1) delete pObject;
}

Error Wait(WaitObject* pObject, std::int32_t milliseconds, WaitOutcome* pOutcome) {
  if (!pObject) return InvalidHandle;
  std::unique_lock guard(pObject->lock);
  const auto isFree = [=] { return pObject->IsFree(); };
  if (milliseconds < 0) {
    pObject->changed.wait(guard, isFree);
  } else if (!pObject->changed.wait_until(
                 guard, std::chrono::steady_clock::now() + std::chrono::milliseconds(milliseconds), isFree)) {
    *pOutcome = WaitOutcome::TimedOut;
    return 0;
  }
  pObject->Take();
  *pOutcome = std::exchange(pObject->abandoned, false) ? WaitOutcome::Abandoned : WaitOutcome::Signalled;
  return 0;
}

Error SetEvent(WaitObject* pObject) {
  if (!IsEvent(pObject)) return InvalidHandle;
  std::lock_guard guard(pObject->lock);  // told under the lock: a waiter may free the object at once
  pObject->count = 1;
  pObject->changed.notify_all();
  return 0;
}

Error ResetEvent(WaitObject* pObject) {
  if (!IsEvent(pObject)) return InvalidHandle;
  std::lock_guard guard(pObject->lock);
  pObject->count = 0;
  return 0;
}

Error ReleaseMutex(WaitObject* pObject) {
  if (!Is(pObject, Kind::Mutex)) return InvalidHandle;
  {
    std::lock_guard guard(pObject->lock);
    if (pObject->owner != &threadMark) return NotOwner;
    if (--pObject->count > 0) return 0;
    Disown(pObject);
    pObject->changed.notify_one();
  }
  Close(pObject);  // the owner's reference
  return 0;
}

Error ReleaseSemaphore(WaitObject* pObject) {
  if (!Is(pObject, Kind::Semaphore)) return InvalidHandle;
  std::lock_guard guard(pObject->lock);
  if (pObject->count == std::numeric_limits<std::int32_t>::max()) return TooManyPosts;
  pObject->count++;
  pObject->changed.notify_one();
  return 0;
}

void AbandonMutexes() {
  if (!ownedMutexes) return;
  for (WaitObject* pMutex : *ownedMutexes) {
    {
      std::lock_guard guard(pMutex->lock);
      pMutex->owner = nullptr;
      pMutex->count = 0;
      pMutex->abandoned = true;
      pMutex->changed.notify_one();
    }
    Close(pMutex);
  }
  delete std::exchange(ownedMutexes, nullptr);
}

}  // namespace platform
