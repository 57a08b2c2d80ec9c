// Pixels that records hold without a file format: rows of whole bytes, in which each value takes its bits, a
// byte, or two bytes with the high one first.

#pragma once

#include "media/image/KImage.h"

struct BdifRawFormat {
  KInt32 depth;  // bits of a value, 1 to 16
  bool isPacked;

  KInt32 BitsPerValue() const { return isPacked ? depth : depth <= 8 ? 8 : 16; }
  KUInt64 Stride(KUInt32 width) const { return (KUInt64(width) * KUInt64(BitsPerValue()) + 7) / 8; }
};

// From and to rows as images have them, of 1, 2, 4, 8 or 16 bits a pixel. The values are stretched to the
// other depth. The rows of the raw side follow each other.
void BdifRawPixelsWrite(const BdifRawFormat& format, KUInt8* pRaw, KInt32 bitsPerPixel, const KUInt8* pPixels,
                        KSizeType stride, KUInt32 width, KUInt32 height);
void BdifRawPixelsRead(const BdifRawFormat& format, const KUInt8* pRaw, KInt32 bitsPerPixel, KUInt8* pPixels,
                       KSizeType stride, KUInt32 width, KUInt32 height);
