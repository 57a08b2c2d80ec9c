// Rows of pixels that may be narrower than a byte. The first one stands in the high-order bits.

#pragma once

#include <span>

#include "core/base/KTypes.h"

// Copies `count` bits between rows that don't overlap. The bits around them keep their values.
void KCopyBits(KUInt8* pDst, KSizeType dstBit, const KUInt8* pSrc, KSizeType srcBit, KSizeType count);

bool KBytesOverlap(std::span<const KUInt8> a, std::span<const KUInt8> b);
