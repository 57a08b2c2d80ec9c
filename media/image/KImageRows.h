// The rows of an image, one after the other, in the pixel format that a file is written in.

#pragma once

#include "core/object/KBuffer.h"
#include "media/image/KPixelFormatConversion.h"

struct KImage;

struct KImageRows {
  KRef<KBuffer> palette;  // of an indexed format
  KInt32 paletteLength = 0;

  KSizeType size = 0;  // of a row

  KResult Init(KImage* hImage, KPixelFormat pixelFormat, KBoolean isReverse = false);  // blue first
  KResult Start(KBoolean isBottomUp = false);  // once for each time that the image is gone through
  KResult Next(KUInt8** ppRow);                // its pixels may be changed, and are gone with the next row

 private:
  KImage* hImage = nullptr;
  KPixelFormat pixelFormat;
  KBoolean isReverse;
  KRef<KBuffer> row;
  KRef<KPixelFormatConversion> conversion;
};
