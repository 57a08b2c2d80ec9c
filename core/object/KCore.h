// The core's own life, and the modules that stand on it. The first call of any type getter starts it;
// shut-down is explicit, in reverse order, and final.

#pragma once

#include "core/object/KModule.h"
#include "platform/Lock.h"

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

platform::RecursiveLock& KCoreLock();  // the one lock of types and modules

struct KCoreSwitches {  // from the environment, read at start
  bool coreDebugOutput = false, errorDebugOutput = false;
  bool objectTrace = false, objectTraceCallStack = false;
};
const KCoreSwitches& KCoreGetSwitches();
KResult KCoreTypeOf(HKType* phType);
KResult KTraceTypeOf(HKType* phType);  // starts with the core: errors go to its logs from then on
