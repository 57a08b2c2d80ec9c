#include "biometrics/samples/KSubject.h"

#include <algorithm>

#include "biometrics/samples/KBiometricAttributes.h"

namespace {

KInt32 IndexOf(const KSubject& subject, HKBiometric hBiometric) {
  const auto biometric =
      std::ranges::find_if(subject.biometrics, [=](HKBiometric h) { return h == hBiometric; });
  return biometric == subject.biometrics.end() ? -1 : KInt32(biometric - subject.biometrics.begin());
}

// A reference to the sample, which would otherwise end under the lock.
KRef<KBiometric> Remove(KSubject& subject, HKBiometric hBiometric) {
  const KMonitorGuard guard(subject.lock);
  const KInt32 index = IndexOf(subject, hBiometric);
  if (index < 0) return nullptr;
  KRef<KBiometric> removed = subject.biometrics[index];
  (void)subject.biometrics.RemoveAt(index);
  return removed;
}

constexpr KMethod constructors[] = {KMethodOf<KSubjectCreate>(u"KSubjectCreate")};
constexpr KMember properties[] = {KPropertyOf<KSubjectGetId, KSubjectSetId>(u"Id")};

}  // namespace

K_OBJECT_TYPE(KSubject, KObject, .constructors = constructors, .properties = properties)

KResult KSubjectCreate(HKSubject* phSubject) {
  K_NOT_NULL(phSubject);
  return KCreate(phSubject);
}

KResult KSubjectGetId(HKSubject hSubject, HKString* phId) { K_GET(hSubject, id, phId); }

KResult KSubjectSetId(HKSubject hSubject, const KText& value) {
  K_NOT_NULL(hSubject);
  return KSet(hSubject, hSubject->id, value, u"Id");
}

KResult KSubjectAddBiometric(HKSubject hSubject, HKBiometric hBiometric) {
  K_NOT_NULL(hSubject);
  K_NOT_NULL(hBiometric);
  {
    const KMonitorGuard guard(hSubject->lock);
    if (IndexOf(*hSubject, hBiometric) >= 0) return 0;
    K_TRY(hSubject->biometrics.Add(KRef<KBiometric>(hBiometric)));
  }
  const KResult result = KBiometricSetOwner(hBiometric, hSubject);
  if (result < 0 && hBiometric->owner.Get() != hSubject)
    Remove(*hSubject, hBiometric);  // it is another one's
  return result;
}

KResult KSubjectRemoveBiometric(HKSubject hSubject, HKBiometric hBiometric) {
  K_NOT_NULL(hSubject);
  K_NOT_NULL(hBiometric);
  return Remove(*hSubject, hBiometric) ? KBiometricSetOwner(hBiometric, nullptr) : KResult(0);
}
