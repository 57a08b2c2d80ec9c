#include "biometrics/samples/KPalm.h"

static constexpr KMethod constructors[] = {KMethodOf<KPalmCreate>(u"KPalmCreate")};

K_OBJECT_TYPE(KPalm, KFrictionRidge, .constructors = constructors, .ownerTypeOf = KSubjectTypeOf)

KResult KPalmCreate(HKPalm* phPalm) {
  K_NOT_NULL(phPalm);
  return KCreate(phPalm);
}
