// What the tests of all file formats share. The samples were made by other programs, from one pattern in as
// many levels as their pixels can tell apart.

#pragma once

#include "media/image/KImageCopy.h"
#include "media/image/KImageReader.h"
#include "media/image/KImageWriter.h"
#include "tests/media/image/Images.h"

constexpr KUInt32 sampleWidth = 13, sampleHeight = 7;

struct KSample {
  const char* fileName;
  KPixelFormat pixelFormat;
  KInt32 levels;
  KInt32 tolerance = 0;  // where the file has fewer bits
};

inline std::vector<KUInt8> KSamplePixel(KUInt32 x, KUInt32 y, const KSample& sample) {  // as 8-bit RGBA
  const KInt32 level = KInt32(x * 19 + y * 37) % sample.levels, bright = 255 * level / (sample.levels - 1);
  const KUInt8 alpha =
      KSampleFormatGetExtraChannel(sample.pixelFormat) != KExtraChannel::None ? 255 - level : 255;
  if (KPixelFormatGetPixelType(sample.pixelFormat) == KPixelType::Grayscale)
    return {KUInt8(bright), KUInt8(bright), KUInt8(bright), alpha};
  return {KUInt8(bright), KUInt8(255 - bright), KUInt8(bright / 2), alpha};
}

inline void KTestSample(const KSample& sample) {
  SCOPED_TRACE(sample.fileName);
  KRef<KImageReader> reader;
  K_OK(KImageFormatCreateReaderFromFile(nullptr, std::string(K_SAMPLES) + sample.fileName, 0, reader.Out()));
  ASSERT_NE(reader, nullptr);
  KRef<KImage> image, colours;
  K_OK(KImageReaderRead(reader, 0, nullptr, image.Out()));
  ASSERT_EQ(image->width, sampleWidth);
  ASSERT_EQ(image->height, sampleHeight);
  EXPECT_EQ(image->pixelFormat, sample.pixelFormat);
  K_OK(KImageCreateFromImage(kpfRgbA8U, 0, image, 0, colours.Out()));
  for (KUInt32 y = 0; y < sampleHeight; y++)
    for (KUInt32 x = 0; x < sampleWidth; x++) {
      const auto expected = KSamplePixel(x, y, sample);
      for (KInt32 i = 0; i < 4; i++)
        ASSERT_NEAR(colours->Row(y)[4 * x + i], expected[i], sample.tolerance) << x << ", " << y;
    }
}

inline KRef<KImage> KTestSavedAndRead(HKImage hImage, HKImageFormat hFormat, HKImageInfo hInfo = nullptr) {
  KRef<KBuffer> file;
  KRef<KImage> image;
  EXPECT_PRED_FORMAT1(KTestSucceeded, KImageSaveToMemory(hImage, hFormat, hInfo, 0, file.Out()));
  const auto bytes = KBufferBytes(file);
  EXPECT_PRED_FORMAT1(KTestSucceeded,
                      KImageCreateFromMemory(bytes.data(), bytes.size(), nullptr, 0, nullptr, image.Out()));
  return image;
}
