#include "core/object/KCallback.h"

#include "core/base/KFormat.h"
#include "core/object/KErrorAside.h"
#include "core/object/KType.h"

namespace {

KResult UnrefParam(void* pParam) { return pParam ? KRelease(static_cast<HKObject>(pParam)) : KResult(0); }

KResult HashObjectParam(void* pParam, KInt32* pResult, void*) {
  *pResult = 0;
  return pParam ? KObjectGetHashCode(static_cast<HKObject>(pParam), pResult) : KResult(0);
}

KResult EqualObjectParams(void* pParam1, void* pParam2, KBoolean* pResult, void*) {
  return KObjectEquals(static_cast<HKObject>(pParam1), static_cast<HKObject>(pParam2), pResult);
}

}  // namespace

K_TYPE_GETTER(
    KCallback, .kind = ktkHandle, .value = &KValueOperationsOf<KRef<KCallback>>, .abilities = ktaEquatable,
    .typeCode = KTypeCode::Callback,
    .getHashCode =
        [](const void* pValue, KInt32* pResult) {
          return KCallbackGetHashCode(*static_cast<const HKCallback*>(pValue), pResult);
        },
    .toString =
        [](const void* pValue, HKString, HKString* phValue) {
          const auto hCallback = *static_cast<const HKCallback*>(pValue);
          return KStringFormatW(phValue, u"{P} ({P})",
                                reinterpret_cast<const void*>(KCallbackGetProc(hCallback)),
                                KCallbackGetParam(hCallback));
        })

KResult KCallbackCreateCore(KCallbackProc pProc, void* pParam, HKCallback* phCallback) {
  K_NOT_NULL(phCallback);
  *phCallback = nullptr;
  if (!pProc && !pParam) return 0;
  K_NOT_NULL(pProc);
  KCallback* pCallback = new (std::nothrow) KCallback;
  if (!pCallback) return KErrorReportW(keOutOfMemory);
  pCallback->proc = pProc;
  pCallback->param = pParam;
  *phCallback = pCallback;
  return 0;
}

KResult KCallbackCreateExCore(KCallbackProc pProc, void* pParam, KFreeParamProc pFree,
                              KHashParamProc pGetHashCode, KEqualParamsProc pEquals, HKCallback* phCallback) {
  K_NOT_NULL(pFree);
  K_TRY(KCallbackCreateCore(pProc, pParam, phCallback));
  if (!*phCallback) return 0;
  (*phCallback)->free = pFree;
  (*phCallback)->getHashCode = pGetHashCode;
  (*phCallback)->equals = pEquals;
  return 0;
}

KResult KCallbackCreateWithObjectCore(KCallbackProc pProc, HKObject hObject, HKCallback* phCallback) {
  KRef<KObject> object(hObject);
  K_TRY(KCallbackCreateExCore(pProc, hObject, UnrefParam, HashObjectParam, EqualObjectParams, phCallback));
  if (*phCallback) (void)object.Detach();  // the callback owns it now
  return 0;
}

KResult KCallbackClone(HKCallback hCallback, HKCallback* phClonedCallback) {
  K_NOT_NULL(phClonedCallback);
  if (hCallback && hCallback->refCount.fetch_add(1, std::memory_order_relaxed) == K_INT_MAX) {
    hCallback->refCount.fetch_sub(1, std::memory_order_relaxed);
    return KErrorReportW(keOverflow);
  }
  *phClonedCallback = hCallback;
  return 0;
}

KResult KCallbackUnref(HKCallback hCallback) {
  if (!hCallback) return 0;
  const KInt32 count = hCallback->refCount.fetch_sub(1, std::memory_order_acq_rel);
  if (count < 1) {
    hCallback->refCount.fetch_add(1, std::memory_order_relaxed);
    return KErrorReportW(keInvalidOperation, u"KCallback ref count is less than or equal to zero");
  }
  if (count > 1) return 0;
  const KResult result = hCallback->free ? hCallback->free(hCallback->param) : KResult(0);
  delete hCallback;
  return result;
}

void KDrop(HKCallback hCallback) {
  const KErrorAside aside;
  if (const KResult result = KCallbackUnref(hCallback); result < 0) KErrorSuppressed(result);
}

KResult KCallbackEquals(HKCallback hCallback, HKCallback hOtherCallback, KBoolean* pResult) {
  K_NOT_NULL(pResult);
  *pResult = hCallback == hOtherCallback;
  if (*pResult || !hCallback || !hOtherCallback || hCallback->proc != hOtherCallback->proc) return 0;
  *pResult = hCallback->param == hOtherCallback->param;
  if (*pResult || !hCallback->equals || hCallback->equals != hOtherCallback->equals) return 0;
  return hCallback->equals(hCallback->param, hOtherCallback->param, pResult, nullptr);
}

KResult KCallbackGetHashCode(HKCallback hCallback, KInt32* pResult) {
  K_NOT_NULL(pResult);
  *pResult = 0;
  if (!hCallback) return 0;
  if (hCallback->getHashCode) return hCallback->getHashCode(hCallback->param, pResult, nullptr);
  *pResult = KInt32(reinterpret_cast<std::uintptr_t>(hCallback->param) ^
                    reinterpret_cast<std::uintptr_t>(hCallback->proc));
  return 0;
}

KResult KCallbackSet(HKCallback hValue, HKCallback* phVariable) {
  K_NOT_NULL(phVariable);
  KBoolean isEqual;
  K_TRY(KCallbackEquals(*phVariable, hValue, &isEqual));
  if (isEqual) return 0;
  HKCallback hNew;
  K_TRY(KCallbackClone(hValue, &hNew));
  return KCallbackUnref(std::exchange(*phVariable, hNew));
}

KCallbackProc KCallbackGetProc(HKCallback hCallback) { return hCallback ? hCallback->proc : nullptr; }

void* KCallbackGetParam(HKCallback hCallback) { return hCallback ? hCallback->param : nullptr; }
