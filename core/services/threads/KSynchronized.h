// Another object for several threads: each call is one step.
//
//   struct KSyncTextReader final : KSynchronizedOf<KTextReader> { ... };
//   KResult KSyncTextReader::ReadLine(HKString* phValue) { return Call(&KTextReader::ReadLine, phValue); }

#pragma once

#include "core/object/KType.h"
#include "core/services/threads/KMonitor.h"

template <class T>
struct KSynchronizedOf : T {
  KRef<T> inner;
  KMonitor lock = KMonitorReady;

 protected:
  template <class... P>
  KResult Call(KResult (T::*operation)(P...), std::type_identity_t<P>... arguments) {
    const KMonitorGuard guard(lock);
    if (!inner) return KErrorReportW(keArgumentNull, T::isNullMessage);
    const KResult result = (inner->*operation)(arguments...);
    return result < 0 ? result : KResult(0);
  }
};

// One that is synchronised already is given back.
template <class Sync, class T>
KResult KSynchronize(T* hObject, T** phSyncObject) {
  KRef<Sync> result(dynamic_cast<Sync*>(hObject));
  if (!result) {
    K_TRY(KCreate(result.Out()));
    result->inner = hObject;
  }
  *phSyncObject = result.Detach();
  return 0;
}
