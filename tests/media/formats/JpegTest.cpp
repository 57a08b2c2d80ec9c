#include "media/formats/jpeg/JpegInfo.h"

#include "core/object/KProperty.h"
#include "tests/media/formats/FormatTest.h"

namespace {

KRef<KImageFormat> Jpeg() {
  KRef<KImageFormat> format;
  EXPECT_EQ(KImageFormatGetJpeg(format.Out()), 0);
  return format;
}

}  // namespace

TEST(JpegTest, ReadsFilesOfOtherPrograms) {
  const KSample samples[] = {
      {"gray.jpg", kpfGrayscale8U, 256, 2},       {"arithmetic.jpg", kpfGrayscale8U, 256, 2},
      {"exif.jpg", kpfGrayscale8U, 256, 2},       {"rgb.jpg", kpfRgb8U, 256, 3},
      {"progressive.jpg", kpfRgb8U, 256, 3},      {"cmyk.jpg", kpfRgb8U, 256, 6},
  };
  for (const KSample& sample : samples) KTestSample(sample);
}

TEST(JpegTest, Lossless) {
  KRef<KImageInfo> info;
  const KRef<KImage> image = NoiseImage(kpfGrayscale8U, 21, 9);
  K_OK(KImageFormatCreateInfo(Jpeg(), image, 0, info.Out()));
  K_OK(JpegInfoSetIsLossless(static_cast<HJpegInfo>(static_cast<HKImageInfo>(info)), true));
  const KRef<KImage> read = KTestSavedAndRead(image, Jpeg(), info);
  EXPECT_EQ(PixelsOf(read), PixelsOf(image));
}
