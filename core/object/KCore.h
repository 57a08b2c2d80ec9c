// The core's own life, and the modules that stand on it. The first call of any type getter starts it;
// shut-down is explicit, in reverse order, and final. The caller's own threads have to end before it.
//
// Processes are forked while no other thread works with these libraries and no media reader is open: the
// child would get their locks, but not the threads that release them.

#pragma once

#include <functional>

#include "core/object/KModule.h"

KResult KCoreInit();
KResult KCoreShutdown(KBoolean partial);  // partial: modules end, but nothing is taken away
bool KCoreIsRunning();
bool KCoreIsShutDown();

KResult KCoreThreadAttach();  // counted; the first one tells the modules of the thread
KResult KCoreThreadRelease();

// For failures that cannot be returned: logged, then told to the listeners.
using KErrorSuppressedProc = KResult (*)(KInt32 code, HKObject hError, void* pParam);
KResult KCoreAddErrorSuppressed(HKCallback hCallback);
KResult KCoreRemoveErrorSuppressed(HKCallback hCallback);
void KCoreTellSuppressed(KInt32 code, HKObject hError);

// The one lock of types, modules and the settings of traces, held to the end of the block. Whoever holds it
// may have to start a type or a module, so nobody waits for other threads' work meanwhile: that is postponed.
class KCoreGuard {
 public:
  KCoreGuard();
  ~KCoreGuard();
  KCoreGuard(const KCoreGuard&) = delete;
  KCoreGuard& operator=(const KCoreGuard&) = delete;
};
bool KCoreIsLocked();                            // by this thread
void KCorePostpone(std::function<void()> work);  // until this thread has left the lock

struct KCoreSwitches {  // from the environment, read at start
  bool coreDebugOutput = false, errorDebugOutput = false;
  bool objectTrace = false, objectTraceCallStack = false;
};
const KCoreSwitches& KCoreGetSwitches();
KResult KCoreTypeOf(HKType* phType);
KResult KTraceTypeOf(HKType* phType);  // starts with the core: errors go to its logs from then on
