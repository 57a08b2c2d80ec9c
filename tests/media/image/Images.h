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

inline KRef<KImage> NoiseImage(KPixelFormat format, KUInt32 width, KUInt32 height) {  // also between the rows
  std::mt19937 random(width * 7 + height);
  KRef<KImage> image;
  EXPECT_GE(KImageCreate(format, width, height, 0, 0, image.Out()), 0);
  for (KInt32 plane = 0; plane < image->planeCount; plane++)
    for (KUInt8& byte : KBufferBytes(image->planes[plane])) byte = KUInt8(random());
  return image;
}

inline KRef<KArray> ByteArray(KUInt8 value) {  // for the ends of a range
  KRef<KArray> array;
  EXPECT_GE(KValueCreateArray(KUInt8TypeOf, &value, 1, 1, KAttributes::None, array.Out()), 0);
  return array;
}

inline Bytes PixelsOf(HKImage hImage) {  // of all planes, without what fills up the rows
  Bytes pixels;
  const KSizeType bitCount = KSizeType(hImage->width) * KPixelFormatGetBitsPerPlanePixel(hImage->pixelFormat);
  for (KInt32 plane = 0; plane < hImage->planeCount; plane++)
    for (KUInt32 y = 0; y < hImage->height; y++) {
      const KUInt8* pRow = hImage->Row(y, plane);
      pixels.insert(pixels.end(), pRow, pRow + bitCount / 8);
      if (bitCount % 8) pixels.push_back(pRow[bitCount / 8] & (0xFF00 >> bitCount % 8));
    }
  return pixels;
}

inline std::vector<bool> PixelAt(const KImage& image, KUInt32 x, KUInt32 y) {  // its bits in all planes
  std::vector<bool> bits;
  const KSizeType bitsPerPixel = KPixelFormatGetBitsPerPlanePixel(image.pixelFormat);
  for (KInt32 plane = 0; plane < image.planeCount; plane++)
    for (KSizeType bit = x * bitsPerPixel; bit < (x + 1) * bitsPerPixel; bit++)
      bits.push_back(image.Row(y, plane)[bit / 8] >> (7 - bit % 8) & 1);
  return bits;
}
