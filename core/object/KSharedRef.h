// A reference that threads read while others replace it, for members of objects that several threads use.

#pragma once

#include "core/base/KSharedVariable.h"
#include "core/object/KObject.h"

template <class T>
class KSharedRef {
 public:
  KSharedRef() = default;
  KSharedRef(const KSharedRef&) = delete;
  KSharedRef& operator=(const KSharedRef&) = delete;
  ~KSharedRef() { (void)Exchange(nullptr); }

  KRef<T> Get() const {
    KRef<T> result;
    (void)KSharedVariable(&handle).Get([&](T* h) {
      result = h;
      return KResult(0);
    });
    return result;
  }
  KRef<T> Exchange(T* h) {  // the old one
    KRef<T> old;
    *old.Out() = KSharedVariable(&handle).Exchange(KRef<T>(h).Detach());
    return old;
  }

 private:
  mutable T* handle = nullptr;
};

template <class T>
KResult KCopyOut(const KSharedRef<T>& value, T** phValue) {
  *phValue = value.Get().Detach();
  return 0;
}
template <class T>
KResult KSet(HKObject hObject, KSharedRef<T>& field, std::type_identity_t<T>* value, const KWChar* name) {
  return field.Exchange(value) == value ? KResult(0) : KObjectOnPropertyChangedW(hObject, name);
}
