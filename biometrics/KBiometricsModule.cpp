/*
 * Describes this library as a module: its names, version and options, and the getters of the core,
 * media and media processing modules it depends on.
 */
#include "core/object/KModule.h"

KResult KMediaModuleOf(HKModule* phModule);
KResult KMediaProcModuleOf(HKModule* phModule);

static constexpr KModuleOfProc dependences[] = {KCoreModuleOf, KMediaModuleOf, KMediaProcModuleOf};

K_MODULE_GETTER(KBiometricsModuleOf, .name = u"KBiometrics", .title = u"Zovilant Biometrics 12.1",
                .product = u"Zovilant Biometrics", .company = u"Zovilant", .id = u"Biometrics",
                .nativeId = u"KBiometrics", .version = {12, 1, 0, 0}, .options = kmoUnicode | kmoLib,
                .dependences = dependences)
