// Families of operating systems.

#pragma once

#include "core/base/KEnum.h"

K_ENUM_SET(KOSFamily, "KOSF", None = 0x0, Windows = 0x1, WindowsCE = 0x2, WindowsPhone = 0x4, MacOSX = 0x8,
           IOS = 0x10, Linux = 0x20, EmbeddedLinux = 0x40, Android = 0x80, Mobile = 0x200);
