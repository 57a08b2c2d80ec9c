#include "media/sound/KXiffType.h"

#include "core/object/KType.h"

K_ENUM_TYPE(KXiffType, .upperName = u"K_XIFF_Type")
