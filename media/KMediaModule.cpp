#include "core/object/KModule.h"

static constexpr KModuleOfProc dependences[] = {KCoreModuleOf};

K_MODULE_GETTER(KMediaModuleOf, .name = u"KMedia", .title = u"Zovilant Media 12.1",
                .product = u"Zovilant Media", .company = u"Zovilant", .id = u"Media", .nativeId = u"KMedia",
                .version = {12, 1, 0, 0}, .options = kmoUnicode | kmoLib, .dependences = dependences)
