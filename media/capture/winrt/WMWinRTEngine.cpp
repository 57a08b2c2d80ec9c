#include "media/capture/winrt/WMWinRTEngine.h"

#include "core/base/KFormat.h"
#include "core/object/KError.h"
#include "core/object/KType.h"
#include "media/capture/ComError.h"

K_OBJECT_TYPE(WMWinRTEngine, KObject)

KResult WMWinRTEngineCreate(HKWMWinRTEngine* phEngine) {
  K_NOT_NULL(phEngine);
  KRef<WMWinRTEngine> engine;
  K_TRY(KCreate(engine.Out()));
  engine->uiThread = WMMachineGet().uiThread;
  K_TRY(KMessageThreadCreate(engine->thread.Out()));
  *phEngine = engine.Detach();
  return 0;
}

KResult WMWinRTEnginePerform(HKWMWinRTEngine hEngine, KMessageProc callback) {
  K_NOT_NULL(hEngine);
  K_NOT_NULL(callback);
  return KMessageThreadSend(hEngine->thread, std::move(callback), -1);
}

KResult WMWinRTEnginePerformAsync(HKWMWinRTEngine hEngine, KMessageProc callback, KMessagePointer* phTask) {
  K_NOT_NULL(hEngine);
  K_NOT_NULL(callback);
  if (KMessageThreadIsCurrent(hEngine->thread))
    return KErrorReportW(keFailed, u"Can not perform operation asynchronously");
  return KMessageThreadPost(hEngine->thread, std::move(callback), phTask);
}

KResult WMWinRTEnginePerformUIImmersive(HKWMWinRTEngine hEngine, KMessageProc callback) {
  K_NOT_NULL(hEngine);
  K_NOT_NULL(callback);
  if (!hEngine->uiThread) return KErrorReportW(keFailed, u"UI dispatcher is NULL");
  return KMessageThreadSend(hEngine->uiThread, std::move(callback), -1);
}

KResult WMWinRTEnginePerformUI(HKWMWinRTEngine hEngine, KMessageProc callback, KBoolean* pPerformed) {
  K_NOT_NULL(hEngine);
  const bool isPerformed = !KMessageThreadIsCurrent(hEngine->uiThread);
  if (pPerformed) *pPerformed = isPerformed;
  if (!isPerformed) return 0;
  return hEngine->uiThread ? WMWinRTEnginePerformUIImmersive(hEngine, std::move(callback))
                           : WMWinRTEnginePerform(hEngine, std::move(callback));
}

KResult WMAsyncOperationWait(const KMessagePointer& hAsyncOperation, const KAChar* szName) {
  K_NOT_NULL(hAsyncOperation);
  const KResult result = KMessageWait(hAsyncOperation, -1);
  if (result == keCanceled) KErrorSuppressed(result);
  if (result >= 0 || result == keCanceled) return 0;
  const KInt32 hresult = ComErrorFromResult(result);
  KRef<KString> callStack;
  K_TRY(KStringFormatW(callStack.Out(), u"   at {AS}_callback\r\n", szName));
  return MFFormatError(hresult, nullptr, callStack);
}

KResult WMPermissionsRequest(HKWMWinRTEngine hEngine) {
  K_NOT_NULL(hEngine);
  const HKMessageThread hUIThread = hEngine->uiThread;
  if (!hUIThread) return 0;
  KMessagePointer question;
  KBoolean isAsked;
  K_TRY(WMWinRTEnginePerformUI(
      hEngine, [&] { return KMessageThreadPost(hUIThread, WMMachineCheckConsent, &question); }, &isAsked));
  return isAsked ? WMAsyncOperationWait(question, "WMPermissionsRequest") : KResult(0);
}
