#include "core/services/threads/KTls.h"

#include "core/object/KError.h"
#include "platform/Thread.h"

struct KTls {
  platform::Slot slot;
};

namespace {

void ReleaseObject(void* pObject) { KDrop(static_cast<HKObject>(pObject)); }

}  // namespace

KResult KTlsAlloc(KTlsDestructor destructor, HKTls* phTls) {
  K_NOT_NULL(phTls);
  KTls* pTls = new (std::nothrow) KTls;
  if (!pTls) return KErrorReportN(keOutOfMemory);
  if (const auto error = platform::AllocateSlot(destructor, &pTls->slot)) {
    delete pTls;
    return KErrorReportWin32W(error, nullptr, nullptr, u"   at TlsAlloc\r\n");
  }
  *phTls = pTls;
  return 0;
}

KResult KTlsAllocObject(HKTls* phTls) { return KTlsAlloc(ReleaseObject, phTls); }

KResult KTlsFree(HKTls hTls) {
  K_NOT_NULL(hTls);
  platform::FreeSlot(hTls->slot);
  delete hTls;
  return 0;
}

KResult KTlsGetValue(HKTls hTls, void** ppValue) {
  K_NOT_NULL(hTls);
  K_NOT_NULL(ppValue);
  *ppValue = KTlsGetValueFast(hTls);
  return 0;
}

KResult KTlsSetValue(HKTls hTls, void* value) {
  K_NOT_NULL(hTls);
  (void)KTlsSetValueFast(hTls, value);
  return 0;
}

void* KTlsGetValueFast(HKTls hTls) { return hTls ? platform::GetSlotValue(hTls->slot) : nullptr; }

bool KTlsSetValueFast(HKTls hTls, void* value) {
  if (hTls) platform::SetSlotValue(hTls->slot, value);
  return hTls != nullptr;
}

KResult KTlsGetObject(HKTls hTls, HKObject* phValue) {
  K_NOT_NULL(hTls);
  return KObjectGet(static_cast<HKObject>(KTlsGetValueFast(hTls)), phValue);
}

KResult KTlsSetObject(HKTls hTls, HKObject hObject) {
  K_NOT_NULL(hTls);
  KRef<KObject> old;
  *old.Out() = static_cast<HKObject>(KTlsGetValueFast(hTls));
  K_TRY(KTlsSetValue(hTls, KRef<KObject>(hObject).Detach()));
  return old.Release();
}
