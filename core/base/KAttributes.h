// What types, members and parameters are marked with.

#pragma once

#include "core/base/KEnum.h"

K_ENUM_SET(KAttributes, "KA", None = 0x0, SignNeutral = 0x1, SingleValue = 0x2, Array = 0x4, Nullable = 0x8,
           Local = 0x10, Global = 0x20, Set = 0x40, Cache = 0x80, Deprecated = 0x100, Abstract = 0x1000,
           Static = 0x2000, Public = 0x4000, Sealed = 0x8000, MinValue = 0x100000, MaxValue = 0x200000,
           StdValues = 0x400000, StdValuesExclusive = 0x800000, NoRead = 0x1000000, NoWrite = 0x2000000,
           ByRef = 0x4000000, RetValue = 0x8000000, DefaultValue = 0x10000000, Optional = 0x20000000,
           PromoteValue = -2147483648);
