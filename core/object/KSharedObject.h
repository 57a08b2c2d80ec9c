// The one object of a type that the whole process shares. Its type makes it when it is initialised:
//
//   K_OBJECT_TYPE(KStream, KObject, .initialize = KSharedObject<KNullStream>::Create,
//                 .finalize = KSharedObject<KNullStream>::Release)
//   KResult KStreamGetNull(HKStream* phValue) { return KSharedObject<KNullStream>::Get(phValue); }

#pragma once

#include "core/object/KType.h"

template <class T>
class KSharedObject {
 public:
  static KResult Create() { return KCreate(&object); }
  static KResult Release() { return KRelease(std::exchange(object, nullptr)); }

  template <class Base>
  static KResult Get(Base** phValue) {  // Base is the type that makes the object
    K_NOT_NULL(phValue);
    K_TRY(KTypeOfEnsureInitialized(KTypeLink<Base>::typeOf));
    *phValue = KRef<T>(object).Detach();
    return 0;
  }

 private:
  static inline T* object;
};
