#include "biometrics/samples/KBiometricConnection.h"

#include "core/object/KType.h"

static constexpr KMember properties[] = {
    KPropertyOf<KBiometricConnectionGetName, KBiometricConnectionSetName>(u"Name"),
};

K_OBJECT_TYPE(KBiometricConnection, KExpandableObject, .properties = properties)

KResult KBiometricConnection::GetOwner(HKObject* phOwner) {
  *phOwner = owner.Get().Detach();
  return 0;
}

KResult KBiometricConnection::ToString(HKString hFormat, HKString* phValue) {
  const platform::Guard guard(lock);
  return KStringViewW(name).empty() ? KExpandableObject::ToString(hFormat, phValue) : KCopyOut(name, phValue);
}

KResult KBiometricConnectionGetName(HKBiometricConnection hConnection, HKString* phValue) {
  K_NOT_NULL(hConnection);
  K_NOT_NULL(phValue);
  const platform::Guard guard(hConnection->lock);
  return KCopyOut(hConnection->name, phValue);
}

KResult KBiometricConnectionSetName(HKBiometricConnection hConnection, const KText& value) {
  K_NOT_NULL(hConnection);
  KRef<KString> name;
  K_TRY(KStringGet(value, name.Out()));
  {
    const platform::Guard guard(hConnection->lock);
    K_TRY(KExpandableObjectCheckChange(hConnection));
    if (KStringViewW(name) == KStringViewW(hConnection->name)) return 0;
    std::swap(name, hConnection->name);
  }
  return KObjectOnPropertyChangedW(hConnection, u"Name");
}
