#include "core/object/KModule.h"
#include "core/object/KType.h"

KResult KMediaModuleOf(HKModule* phModule);

static constexpr KModuleOfProc dependences[] = {KCoreModuleOf, KMediaModuleOf};

K_MODULE_GETTER(KMediaProcModuleOf, .name = u"KMediaProc", .title = u"Zovilant Media Processing 12.1",
                .product = u"Zovilant Media Processing", .company = u"Zovilant", .id = u"Media.Processing",
                .nativeId = u"KMediaProc", .version = {12, 1, 0, 0}, .options = kmoUnicode | kmoLib,
                .dependences = dependences)

// Names that programs know the processing of sound, of grey and of coloured images by.
#undef K_MODULE
#define K_MODULE KMediaProcModuleOf
K_STATIC_TYPE(KSoundProc)
K_STATIC_TYPE(Kgip)
K_STATIC_TYPE(Krgbip)
