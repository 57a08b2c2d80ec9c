#include "media/image/KVideoSample.h"

#include "tests/media/image/Images.h"

TEST(KVideoSampleTest, ARedFrameIsRedInEverySubtype) {  // of one row with two pixels
  const Bytes red = {255, 0, 0, 255, 0, 0};
  const std::pair<KInt32, Bytes> cases[] = {
      {kvsRgb24, {0, 0, 255, 0, 0, 255, 9, 9}},
      {kvsRgb32, {0, 0, 255, 9, 0, 0, 255, 9}},
      {kvsNV12, {82, 82, 90, 240}},  // luma, then one pair of chroma
      {kvsNV21, {82, 82, 240, 90}},
  };
  KRef<KImage> image;
  for (const auto& [subtype, sample] : cases) {
    K_OK(KImageCreateFromVideoSample({.subtype = subtype, .width = 2, .height = 1}, sample.data(),
                                     sample.size(), image.Out()));
    const Bytes pixels = PixelsOf(image);
    for (int i = 0; i < 6; i++) EXPECT_NEAR(pixels[i], red[i], 1) << subtype;
  }
  const KUInt8 argb[] = {0, 0, 255, 7}, high[] = {0, 0xF8, 0, 0xF8}, middle[] = {0, 0x7C, 0xE0, 0x03};
  K_OK(KImageCreateFromVideoSample({.subtype = kvsArgb32, .width = 1, .height = 1}, argb, 4, image.Out()));
  EXPECT_EQ(PixelsOf(image), (Bytes{255, 0, 0, 7}));
  K_OK(KImageCreateFromVideoSample({.subtype = kvsRgb565, .width = 2, .height = 1}, high, 4, image.Out()));
  EXPECT_EQ(PixelsOf(image), (Bytes{0xF8, 0, 0, 0xF8, 0, 0}));
  K_OK(KImageCreateFromVideoSample({.subtype = kvsRgb555, .width = 2, .height = 1}, middle, 4, image.Out()));
  EXPECT_EQ(PixelsOf(image), (Bytes{0xF8, 0, 0, 0, 0xF8, 0}));
}

TEST(KVideoSampleTest, ReadsRowsFromBelow) {
  const KUInt8 sample[] = {1, 2, 3, 4, 5, 6};
  KRef<KImage> image;
  K_OK(KImageCreateFromVideoSample(
      {.subtype = kvsL8, .width = 2, .height = 2, .stride = -3, .pixelAspectX = 4, .pixelAspectY = 3}, sample,
      sizeof sample, image.Out()));
  EXPECT_EQ(PixelsOf(image), (Bytes{4, 5, 1, 2}));
  EXPECT_TRUE(image->resolutionIsAspectRatio);
  EXPECT_EQ(image->horzResolution, 4);
}

TEST(KVideoSampleTest, ReadsNothingBeyondTheSample) {
  KInt32 *arSubtypes, count;
  K_OK(KImageGetSupportedVideoSubtypes(&arSubtypes, &count));
  EXPECT_EQ(count, 9);
  KRef<KImage> image;
  for (KInt32 i = 0; i < count; i++) {
    KVideoSampleFormat format{.subtype = arSubtypes[i], .width = 5, .height = 3, .stride = 20};
    const bool hasChroma = format.subtype == kvsNV12 || format.subtype == kvsNV21;
    const Bytes sample(hasChroma ? 20 * 5 : 20 * 3);  // of an odd height, the last row has chroma of its own
    K_OK(KImageCreateFromVideoSample(format, sample.data(), sample.size(), image.Out()));
    K_FAILS("-12 sampleSize is out of range (sampleSize)",
            KImageCreateFromVideoSample(format, sample.data(), sample.size() - 1, image.Out()));
    format.stride = 4;
    K_FAILS("-12 sampleSize is out of range (sampleSize)",
            KImageCreateFromVideoSample(format, sample.data(), sample.size(), image.Out()));
  }
  KMemoryFree(arSubtypes);
  K_FAILS("-6 The specified video format is not supported",
          KImageCreateFromVideoSample({.subtype = 41, .width = 1, .height = 1}, "", 1, image.Out()));
}
