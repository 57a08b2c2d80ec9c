// Small images for the tests of what is done with them.

#pragma once

#include <random>
#include <vector>

#include "media/image/KImage.h"
#include "tests/KTest.h"

using Bytes = std::vector<KUInt8>;

inline KRef<KImage> ImageOf(KPixelFormat format, KUInt32 width, KUInt32 height, const Bytes& pixels) {
  KRef<KImage> image;
  EXPECT_GE(KImageCreateFromData(format, width, height, 0, pixels.size() / height, pixels.data(),
                                 pixels.size(), 0, image.Out()),
            0);
  return image;
}

inline KRef<KImage> NoiseImage(KPixelFormat format, KUInt32 width, KUInt32 height) {
  std::mt19937 random(width * 7 + height);
  Bytes pixels(width * height * KSizeType(KSampleFormatGetBytesPerPixel(format)));
  for (KUInt8& pixel : pixels) pixel = KUInt8(random());
  return ImageOf(format, width, height, pixels);
}

inline Bytes PixelsOf(HKImage hImage) {  // without what fills up the rows
  Bytes pixels;
  const KSizeType rowSize = hImage->width * KSizeType(KSampleFormatGetBytesPerPixel(hImage->pixelFormat));
  for (KUInt32 y = 0; y < hImage->height; y++)
    pixels.insert(pixels.end(), hImage->Row(y), hImage->Row(y) + rowSize);
  return pixels;
}
