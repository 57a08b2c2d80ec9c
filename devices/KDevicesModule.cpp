#include "core/object/KModule.h"

KResult KMediaModuleOf(HKModule* phModule);
KResult KMediaProcModuleOf(HKModule* phModule);
KResult KBiometricsModuleOf(HKModule* phModule);

static constexpr KModuleOfProc dependences[] = {KCoreModuleOf, KMediaModuleOf, KMediaProcModuleOf,
                                                KBiometricsModuleOf};

K_MODULE_GETTER(KDevicesModuleOf, .name = u"KDevices", .title = u"Zovilant Devices 12.1",
                .product = u"Zovilant Devices", .company = u"Zovilant", .id = u"Devices",
                .nativeId = u"KDevices", .version = {12, 1, 0, 0}, .options = kmoUnicode | kmoLib,
                .dependences = dependences)
