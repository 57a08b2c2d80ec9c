// The compact form of a grid of block orientations. A value is 0 to 119, in 1/120 of half a turn, or 255 for
// a block without one; any other comes back as 127.

#pragma once

#include "core/base/KResult.h"

// Writes the two dimensions, less one, and the packed grid: at most boWidth * boHeight + 2 bytes.
KResult KFRecordPackBlockMap(KInt32 boWidth, KInt32 boHeight, const KUInt8* pGrid, void* pDst,
                             KUInt16* pSize);

// pPacked is what follows the dimensions. Without a grid it is only measured.
KResult KFRecordUnpackBlockMap(const void* pPacked, KSizeType packedSize, KInt32 boWidth, KInt32 boHeight,
                               KUInt8* pGrid, KSizeType* pConsumed);
