#include "core/services/threads/KMonitor.h"

#include "core/object/KType.h"

K_TYPE_GETTER(KMonitor, .kind = ktkStruct)
K_TYPE_GETTER(KRWLock, .kind = ktkStruct)
