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
  KResult Next(const KUInt8** ppRow);          // its pixels are gone with the next row

 private:
  KRef<KImage> image;
  KPixelFormat pixelFormat;
  KBoolean isReverse;
  bool isReady = false;  // the image's own rows are what is asked for
  const KUInt8* pNextRow;
  KSSizeType step;
  KRef<KBuffer> row;
  KRef<KPixelFormatConversion> conversion;
};
