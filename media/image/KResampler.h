// Gives rectangles of byte pixels another size.
//
// What comes out is fixed to the last bit: the extraction of fingerprints depends on it.

#pragma once

#include "core/base/KResult.h"

struct KPixelArea {  // rows of up to 2^30 bytes
  KUInt8* pPixels;
  KSizeType stride;
  KInt32 width, height;  // at least 1
};

// Between the four pixels around each point. An offset, in 32768ths of a source pixel, places the points
// within the stretch of source pixels that a destination pixel stands for; -16384 centres them.
KResult KResampleBilinear(const KPixelArea& dst, const KPixelArea& src, KInt32 channelCount, KInt32 offsetX,
                          KInt32 offsetY);
inline constexpr KInt32 K_CENTER_OFFSET = -16384;

KResult KResampleNearest(const KPixelArea& dst, const KPixelArea& src, KInt32 channelCount);

// The mean of each whole block of blockWidth x blockHeight source pixels, as many as the destination has.
KResult KAverageBlocks(const KPixelArea& dst, const KPixelArea& src, KInt32 channelCount, KInt32 blockWidth,
                       KInt32 blockHeight);
