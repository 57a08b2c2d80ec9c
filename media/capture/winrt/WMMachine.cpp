#include "media/capture/winrt/WMMachine.h"

#include "core/object/KError.h"

static std::mutex lock;  // of the next one
static WMMachine current;

WMMachine WMMachineGet() {
  const std::lock_guard guard(lock);
  return current;
}

void WMMachineSet(WMMachine machine) {
  const std::lock_guard guard(lock);
  std::swap(current, machine);  // the former one ends without the lock
}

KResult WMMachineCheckConsent() {
  const WMMachine machine = WMMachineGet();
  return machine.isCaptureAllowed || !machine.uiThread ? KResult(0) : KErrorReportW(keSecurity);
}
