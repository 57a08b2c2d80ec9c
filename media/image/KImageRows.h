// The rows of an image, one after the other, in the pixel format that a file is written in.

#pragma once

#include "core/object/KBuffer.h"
#include "media/image/KImage.h"
#include "media/image/KPixelFormatConversion.h"

struct KImageRows {
  KRef<KBuffer> palette;  // of an indexed format, with an entry for each index
  KInt32 paletteLength = 0;

  KSizeType size = 0;  // of a row

  KResult Init(HKImage hImage, KPixelFormat pixelFormat, KBoolean isReverse = false);  // blue first
  KResult Start(KBoolean isBottomUp = false);  // once for each time that the image is gone through
  KResult Next(KUInt8** ppRow);                // its pixels may be changed, and are gone with the next row

 private:
  KRef<KImage> image;
  KPixelFormat pixelFormat;
  KBoolean isReverse;
  KRef<KBuffer> row;
  KRef<KPixelFormatConversion> conversion;
};
