#include "core/object/KEvent.h"

#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <vector>

#include "core/object/KError.h"
#include "core/object/KType.h"
#include "platform/Thread.h"

namespace {

// The callbacks of one moment: never changed, replaced as a whole, kept as long as a raise works through
// them.
struct Snapshot {
  std::vector<KRef<KCallback>> callbacks;
  std::vector<KInt32> callers;  // ids of the threads that work through them now
  Snapshot* older = nullptr;    // replaced before this one, and still worked through

  const HKCallback* Array() const { return reinterpret_cast<const HKCallback*>(callbacks.data()); }
  bool IsCalledByOthers() const {
    const KInt32 self = platform::CurrentThreadId();
    return std::any_of(callers.begin(), callers.end(), [=](KInt32 caller) { return caller != self; });
  }
};
static_assert(sizeof(KRef<KCallback>) == sizeof(HKCallback));

}  // namespace

struct KEventData {
  std::mutex lock;
  std::condition_variable callEnded;
  Snapshot* newest = nullptr;

  ~KEventData() {
    for (Snapshot* s = newest; s;) delete std::exchange(s, s->older);
  }
  bool IsBusy() const {
    for (const Snapshot* s = newest; s; s = s->older)
      if (!s->callers.empty()) return true;
    return false;
  }
  // Takes out the replaced snapshots that nobody works through, to be deleted without the lock.
  Snapshot* TakeIdle() {
    Snapshot* idle = nullptr;
    for (Snapshot** pp = &newest->older; *pp;)
      if ((*pp)->callers.empty())
        idle = std::exchange(*pp, std::exchange((*pp)->older, idle));
      else
        pp = &(*pp)->older;
    return idle;
  }
};

namespace {

void Delete(Snapshot* pSnapshots) {
  while (pSnapshots) delete std::exchange(pSnapshots, pSnapshots->older);
}

KResult DataOf(KEvent* pEvent, KEventData** ppData) {
  K_NOT_NULL(pEvent);
  *ppData = pEvent->data.load(std::memory_order_acquire);
  if (*ppData) return 0;
  auto* made = new (std::nothrow) KEventData;
  if (!made) return KErrorReportW(keOutOfMemory);
  made->newest = new Snapshot;
  if (pEvent->data.compare_exchange_strong(*ppData, made, std::memory_order_acq_rel))
    *ppData = made;
  else
    delete made;
  return 0;
}

}  // namespace

K_TYPE_GETTER(KEvent, .kind = ktkPrimitive)

KEvent::~KEvent() { delete data.load(); }

KResult KEventInit(KEvent* pEvent) {
  K_NOT_NULL(pEvent);
  new (pEvent) KEvent;
  return 0;
}

KResult KEventDispose(KEvent* pEvent) {
  K_NOT_NULL(pEvent);
  KEventData* pData = pEvent->data.load(std::memory_order_acquire);
  if (!pData) return 0;
  {
    std::lock_guard guard(pData->lock);
    if (pData->IsBusy()) return KErrorReportW(keInvalidOperation, u"KEvent is busy");
    pEvent->data = nullptr;
  }
  delete pData;
  return 0;
}

KResult KEventIsEmpty(KEvent* pEvent, KBoolean* pResult) {
  K_NOT_NULL(pEvent);
  K_NOT_NULL(pResult);
  *pResult = true;
  if (KEventData* pData = pEvent->data.load(std::memory_order_acquire)) {
    std::lock_guard guard(pData->lock);
    *pResult = pData->newest->callbacks.empty();
  }
  return 0;
}

KResult KEventAdd(KEvent* pEvent, HKCallback hCallback) {
  K_NOT_NULL(pEvent);
  if (!hCallback) return 0;
  KEventData* pData;
  K_TRY(DataOf(pEvent, &pData));
  Snapshot* pIdle;
  {
    std::lock_guard guard(pData->lock);
    auto* next = new Snapshot{pData->newest->callbacks, {}, pData->newest};
    next->callbacks.emplace_back(hCallback);
    pData->newest = next;
    pIdle = pData->TakeIdle();
  }
  Delete(pIdle);
  return 0;
}

KResult KEventRemove(KEvent* pEvent, HKCallback hCallback) {
  K_NOT_NULL(pEvent);
  KEventData* pData = pEvent->data.load(std::memory_order_acquire);
  if (!hCallback || !pData) return 0;
  Snapshot* pIdle;
  {
    std::unique_lock guard(pData->lock);
    const auto& callbacks = pData->newest->callbacks;
    KSizeType index = callbacks.size();
    for (KBoolean isEqual = false; !isEqual;) {
      if (index == 0) return 0;
      K_TRY(KCallbackEquals(callbacks[--index], hCallback, &isEqual));
    }
    Snapshot* replaced = pData->newest;
    auto* next = new Snapshot{callbacks, {}, replaced};
    next->callbacks.erase(next->callbacks.begin() + KSSizeType(index));
    pData->newest = next;
    // Later raises work through newer snapshots: only those that the callback may be part of are waited for.
    pData->callEnded.wait(guard, [=] {
      bool isOld = false;
      for (const Snapshot* s = pData->newest; s; s = s->older) {
        isOld = isOld || s == replaced;
        if (isOld && s->IsCalledByOthers()) return false;
      }
      return true;
    });
    pIdle = pData->TakeIdle();
  }
  Delete(pIdle);
  return 0;
}

KResult KEventBeginInvoke(KEvent* pEvent, const HKCallback** parhCallbacks, KInt32* pCount) {
  K_NOT_NULL(pEvent);
  K_NOT_NULL(parhCallbacks);
  K_NOT_NULL(pCount);
  *parhCallbacks = nullptr;
  *pCount = 0;
  KEventData* pData = pEvent->data.load(std::memory_order_acquire);
  if (!pData) return 0;
  std::lock_guard guard(pData->lock);
  Snapshot* snapshot = pData->newest;
  if (snapshot->callbacks.empty()) return 0;
  snapshot->callers.push_back(platform::CurrentThreadId());
  *parhCallbacks = snapshot->Array();
  *pCount = KInt32(snapshot->callbacks.size());
  return 0;
}

KResult KEventEndInvoke(KEvent* pEvent, const HKCallback* arhCallbacks, KInt32 count) {
  K_NOT_NULL(pEvent);
  if (count != 0) K_NOT_NULL(arhCallbacks);
  K_NOT_NEGATIVE(count);
  if (!arhCallbacks) return 0;
  KEventData* pData = pEvent->data.load(std::memory_order_acquire);
  Snapshot* pIdle = nullptr;
  bool isFound = false;
  if (pData) {
    std::lock_guard guard(pData->lock);
    for (Snapshot* s = pData->newest; s && !isFound; s = s->older)
      if (s->Array() == arhCallbacks && !s->callers.empty()) {
        auto& callers = s->callers;
        const auto caller = std::find(callers.begin(), callers.end(), platform::CurrentThreadId());
        callers.erase(caller == callers.end() ? callers.end() - 1 : caller);
        isFound = true;
      }
    if (isFound) {
      pIdle = pData->TakeIdle();
      pData->callEnded.notify_all();
    }
  }
  Delete(pIdle);
  return isFound ? KResult(0)
                 : KErrorReportW(keInvalidOperation, u"KEvent invoke count is less than or equal to zero");
}
