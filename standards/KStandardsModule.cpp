#include "core/object/KModule.h"

KResult KMediaModuleOf(HKModule* phModule);
KResult KBiometricsModuleOf(HKModule* phModule);

static constexpr KModuleOfProc dependences[] = {KCoreModuleOf, KMediaModuleOf, KBiometricsModuleOf};

K_MODULE_GETTER(KStandardsModuleOf, .name = u"KBiometricStandards",
                .title = u"Zovilant Biometric Standards 12.1", .product = u"Zovilant Biometrics",
                .company = u"Zovilant", .id = u"BiometricStandards", .nativeId = u"KBiometricStandards",
                .version = {12, 1, 0, 0}, .options = kmoUnicode | kmoLib, .dependences = dependences)
