// Lets marks grow that share an 8-bit image: each mark is a bit of its pixels.

#pragma once

#include "core/base/KResult.h"

// Sets the bits of the mask in each pixel that has any of them within the radius to every side. Rows have no
// gaps. Without pDst the result replaces the source.
KResult KImageDilateBits(KInt32 width, KInt32 height, KUInt8* pSrc, KUInt8* pDst, KInt32 radius, KUInt8 mask);
