// CRC-32C of a running value: the initial value and the final complement are the caller's.

#pragma once

#include "core/base/KTypes.h"

using KChecksumProc = KUInt32 (*)(KUInt32 value, const void* pData, KSizeType length);

KUInt32 KCrc32C(KUInt32 value, const void* pData, KSizeType length);  // the faster one that works here
KUInt32 KCrc32CByTable(KUInt32 value, const void* pData, KSizeType length);
KUInt32 KProcessorCrc32CUpdate(KUInt32 value, const void* pData, KSizeType length);  // needs kpfCrc32
