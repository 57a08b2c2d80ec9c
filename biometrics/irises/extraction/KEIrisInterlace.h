// Cameras that give the even rows of an image first and the odd ones a moment later: an eye that moves has
// combs at its edges.

#pragma once

#include "media/image/KImage.h"

// 100: both halves of the rows show the same.
KResult KEIrisDeinterlaceScore(HKImage hImage, KUInt8* pScore);
// Replaces every second row, from the one after startOnScanLine on, by the mean of its neighbours.
KResult KImageDeinterlace(HKImage hImage, KInt32 startOnScanLine);

// Over a window that reaches so far to every side of each value. Where it ends at a border, as much as a
// whole one would have.
KResult KBoxSum(KInt32 width, KInt32 height, const KInt32* pSrc, KInt32* pDst, KInt32 radius);
