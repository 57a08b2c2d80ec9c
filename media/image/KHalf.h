// Numbers of half the precision of KSingle, as models are stored.

#pragma once

#include "core/base/KResult.h"

KResult KHalfToSingleArray(const KUInt16* pHalf, KSingle* pFloat, KInt32 count);
