#include "core/object/KModule.h"

KResult KMediaModuleOf(HKModule* phModule);

static constexpr KModuleOfProc dependences[] = {KCoreModuleOf, KMediaModuleOf};

K_MODULE_GETTER(KMediaProcModuleOf, .name = u"KMediaProc", .title = u"Zovilant Media Processing 12.1",
                .product = u"Zovilant Media Processing", .company = u"Zovilant", .id = u"Media.Processing",
                .nativeId = u"KMediaProc", .version = {12, 1, 0, 0}, .options = kmoUnicode | kmoLib,
                .dependences = dependences)
