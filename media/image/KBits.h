// Rows of pixels that may be narrower than a byte. The first one stands in the high-order bits.

#pragma once

#include "core/base/KTypes.h"

// Copies `count` bits between rows that don't overlap. The bits around them keep their values.
void KCopyBits(KUInt8* pDst, KSizeType dstBit, const KUInt8* pSrc, KSizeType srcBit, KSizeType count);
