// The image that the file formats are measured with, saved and loaded.

#pragma once

#include "media/image/KImageReader.h"
#include "media/image/KImageWriter.h"

// Supplies the format benchmarks with one test image in gray or RGB, and with short ways to encode
// it to memory and decode it again. The macro's arguments are pixel formats, which the benchmarks
// turn back and pass to Scene.
#define K_FORMATS Arg(kpfGrayscale8U)->Arg(kpfRgb8U)->Unit(benchmark::kMillisecond)

constexpr KUInt32 sceneSize = 2048;

inline KRef<KImage> Scene(KPixelFormat pixelFormat) {  // waves, which compress about as well as a fingerprint
  KRef<KImage> image;
  (void)KImageCreate(pixelFormat, sceneSize, sceneSize, 0, 0, image.Out());
  const KUInt32 step = KPixelFormatGetBytesPerPlanePixel(pixelFormat);
  // x counts bytes, and x / step is the pixel. In row 0 of an RGB image, pixel 100 gets the bytes
  // 9, 11 and 13: the wave gives 9 for each, and x * 7 % 5 adds 0, 2 and 4.
  for (KUInt32 y = 0; y < sceneSize; y++)
    for (KUInt32 x = 0; x < sceneSize * step; x++)
      image->Row(y)[x] = KUInt8((x / step * x / step / 64 + y * y / 64) / 16 + (x * 7 + y * 13) % 5);
  return image;
}

inline KRef<KBuffer> Save(HKImage hImage, KResult (*getFormat)(HKImageFormat*), HKImageInfo hInfo = nullptr) {
  KRef<KImageFormat> format;
  KRef<KBuffer> file;
  (void)getFormat(format.Out());
  (void)KImageSaveToMemory(hImage, format, hInfo, 0, file.Out());
  return file;
}

inline KRef<KImage> Load(HKBuffer hFile) {
  KRef<KImage> image;
  (void)KImageCreateFromMemory(hFile->ptr, hFile->size, nullptr, 0, nullptr, image.Out());
  return image;
}
