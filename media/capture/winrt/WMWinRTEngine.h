// The thread that all capture objects of a framework live on, beside the UI thread of immersive processes.

#pragma once

#include "media/capture/winrt/WMMachine.h"

struct WMWinRTEngine final : KObject {
  KRef<KMessageThread> thread;
  KRef<KMessageThread> uiThread;  // NULL: the process isn't immersive
};
using HKWMWinRTEngine = WMWinRTEngine*;
K_DECLARE_TYPE(WMWinRTEngine);

KResult WMWinRTEngineCreate(HKWMWinRTEngine* phEngine);

// These wait for the work and give its own result and error. Work that performs more carries it out at once.
KResult WMWinRTEnginePerform(HKWMWinRTEngine hEngine, KMessageProc callback);
KResult WMWinRTEnginePerformUIImmersive(HKWMWinRTEngine hEngine, KMessageProc callback);
// On the UI thread if there is one. Nothing is done for the UI thread itself, which mustn't wait.
KResult WMWinRTEnginePerformUI(HKWMWinRTEngine hEngine, KMessageProc callback, KBoolean* pPerformed);

KResult WMWinRTEnginePerformAsync(HKWMWinRTEngine hEngine, KMessageProc callback, KMessagePointer* phTask);

// Waits for what the system does in its own time. Its failure names who has waited; cancelled is no failure.
KResult WMAsyncOperationWait(const KMessagePointer& hAsyncOperation, const KAChar* szName);

// Asks the user of an immersive process whether it may use capture devices. No is a failure.
KResult WMPermissionsRequest(HKWMWinRTEngine hEngine);
