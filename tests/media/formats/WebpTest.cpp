#include <cstring>
#include <fstream>

#include "core/object/KProperty.h"
#include "media/formats/webp/WebPInfo.h"
#include "tests/media/formats/FormatTest.h"

namespace {

KRef<KImageFormat> WebP() {
  KRef<KImageFormat> format;
  EXPECT_EQ(KImageFormatGetWebP(format.Out()), 0);
  return format;
}

KRef<KBuffer> Save(HKImage hImage, HKImageInfo hInfo = nullptr) {
  KRef<KBuffer> file;
  EXPECT_PRED_FORMAT1(KTestSucceeded, KImageSaveToMemory(hImage, WebP(), hInfo, 0, file.Out()));
  return file;
}

}  // namespace

TEST(WebpTest, ReadsFilesOfOtherPrograms) {
  const KSample samples[] = {
      {"rgb8.webp", kpfRgb8U, 256},
      {"rgba8.webp", kpfRgbA8U, 256},
      {"turned.webp", kpfRgb8U, 256},  // stored lying on its side, with an orientation
  };
  for (const KSample& sample : samples) KTestSample(sample);
}

TEST(WebpTest, TurnsResolutionsWithTheirImage) {
  KRef<KImageReader> reader;
  KRef<KImage> image;
  K_OK(KImageFormatCreateReaderFromFile(nullptr, K_SAMPLES "turned.webp", 0, reader.Out()));
  K_OK(KImageReaderRead(reader, 0, nullptr, image.Out()));
  EXPECT_EQ(image->vertResolution, 254);  // 100 pixels per centimetre
  EXPECT_EQ(image->horzResolution, 508);
  const KRef<KImage> readAgain = KTestSavedAndRead(image, nullptr);
  EXPECT_EQ(PixelsOf(readAgain), PixelsOf(image));
  EXPECT_EQ(readAgain->horzResolution, 508);
}

TEST(WebpTest, ReadsWhatItWrote) {
  constexpr KPixelFormat separatedRgb8U{0x10303003}, grayA8U{0x00302101};
  const std::pair<KPixelFormat, KPixelFormat> cases[] = {
      {kpfRgb8U, kpfRgb8U},         {kpfRgbA8U, kpfRgbA8U},     {kpfGrayscale8U, kpfRgb8U},
      {kpfGrayscale1U, kpfRgb8U},   {kpfRgb16U, kpfRgb8U},      {kpfRgbA16U, kpfRgbA8U},
      {kpfRgb8UIndexed4, kpfRgb8U}, {separatedRgb8U, kpfRgb8U}, {grayA8U, kpfRgbA8U},
  };
  for (const auto& [pixelFormat, expectedFormat] : cases) {
    const KRef<KImage> image = NoiseImage(pixelFormat, 21, 9);
    if (pixelFormat == kpfRgbA8U)  // transparent pixels keep their colours
      for (KUInt32 x = 0; x < image->width; x++) image->Row(4)[4 * x + 3] = 0;
    const KRef<KImage> read = KTestSavedAndRead(image, WebP());
    ASSERT_NE(read, nullptr);
    EXPECT_EQ(read->pixelFormat, expectedFormat) << std::hex << pixelFormat;
    EXPECT_TRUE(static_cast<HWebPInfo>(static_cast<HKImageInfo>(read->info))->isLossless);
    KRef<KImage> expected;
    K_OK(KImageCreateFromImage(expectedFormat, 0, image, 0, expected.Out()));
    EXPECT_EQ(PixelsOf(read), PixelsOf(expected)) << std::hex << pixelFormat;
  }
}

TEST(WebpTest, ReadsALargePageThatIsNearlyBlank) {
  KRef<KImage> page, read;
  K_OK(KImageCreate(kpfRgb8U, 4000, 5700, 0, 0, page.Out()));
  const KRef<KBuffer> file = Save(page);
  K_OK(KImageCreateFromMemory(file->ptr, file->size, nullptr, 0, nullptr, read.Out()));
  EXPECT_EQ(read->height, page->height);
}

TEST(WebpTest, TurnsNoImageThatIsOnlyPromised) {  // which takes memory for two
  std::ifstream sample(K_SAMPLES "turned.webp", std::ios::binary);
  std::string file{std::istreambuf_iterator<char>(sample), {}};
  file.replace(24, 6, std::string("\xFE\x3F\0\xFE\x3F\0", 6))
      .replace(39, 4, "\xFE\xBF\xFF\x0F");  // the sizes
  KRef<KImage> image;
  K_FAILS("-15 Unexpected end of stream",
          KImageCreateFromMemory(file.data(), file.size(), nullptr, 0, nullptr, image.Out()));
}

TEST(WebpTest, FollowsTheSettings) {
  const KRef<KImage> image = NoiseImage(kpfRgb8U, 200, 100);
  KRef<WebPInfo> info;
  K_OK(KCreate(info.Out()));
  const KSizeType losslessSize = Save(image, info)->size;
  K_OK(WebPInfoSetIsLossless(info, false));
  const KRef<KBuffer> usual = Save(image, info);
  K_OK(WebPInfoSetQuality(info, 5));
  const KRef<KBuffer> coarse = Save(image, info);
  EXPECT_LT(usual->size, losslessSize);
  EXPECT_LT(coarse->size, usual->size / 2);
  K_OK(WebPInfoSetMethod(info, 0));
  EXPECT_NE(Save(image, info)->size, coarse->size);
  KRef<KImage> read;
  K_OK(KImageCreateFromMemory(coarse->ptr, coarse->size, nullptr, 0, nullptr, read.Out()));
  EXPECT_FALSE(static_cast<HWebPInfo>(static_cast<HKImageInfo>(read->info))->isLossless);
}

TEST(WebpTest, ChecksSettings) {
  KRef<WebPInfo> info;
  K_OK(KCreate(info.Out()));
  K_FAILS("-12 Quality must be in range 0..100 (value)", WebPInfoSetQuality(info, 100.5f));
  K_FAILS("-12 Quality must be in range 0..100 (value)", WebPInfoSetQuality(info, std::nanf("")));
  K_FAILS("-12 Method must be in range 1..6 (value)", WebPInfoSetMethod(info, -1));
  K_OK(WebPInfoSetMethod(info, 0));
  K_FAILS("-16 Invalid Preset value (value)", WebPInfoSetPreset(info, WebPInfoPreset::Icon));
  K_OK(WebPInfoSetPreset(info, WebPInfoPreset::Drawing));
  KRef<KBuffer> file;
  K_FAILS("-6 Not supported resolution",
          KImageSaveToMemory(NoiseImage(kpfGrayscale8U, 16384, 1), WebP(), nullptr, 0, file.Out()));
  info->quality = 101;
  K_FAILS("-6 Invalid WebP quality value",
          KImageSaveToMemory(NoiseImage(kpfGrayscale8U, 1, 1), WebP(), info, 0, file.Out()));
}

TEST(WebpTest, TellsOfImagesThatItDoesNotRead) {
  const KRef<KImage> image = NoiseImage(kpfRgbA8U, 2, 3);
  image->horzResolution = image->vertResolution = 500;
  const KRef<KBuffer> file = Save(image);
  KRef<KImageReader> reader;
  KRef<KImageInfo> info;
  K_OK(KImageFormatCreateReaderFromBuffer(nullptr, file, 0, reader.Out()));
  K_OK(KImageReaderReadInfo(reader, 0, info.Out()));
  EXPECT_EQ(info->height, 3u);
  KSingle resolution;
  KPixelFormat pixelFormat;
  K_OK(KObjectGetProperty(info, u"VertResolution", &resolution));
  K_OK(KObjectGetProperty(info, u"PixelFormat", &pixelFormat));
  EXPECT_EQ(resolution, 500);
  EXPECT_EQ(pixelFormat, kpfRgbA8U);
}

TEST(WebpTest, TellsWhyAFileFailed) {
  const KRef<KBuffer> file = Save(NoiseImage(kpfRgb8U, 30, 30));
  auto* pBytes = static_cast<KUInt8*>(file->ptr);
  KRef<KImage> image;
  const auto read = [&](KSizeType size) {
    return KImageCreateFromMemory(pBytes, size, nullptr, 0, nullptr, image.Out());
  };
  K_FAILS("-1 Demuxer failed to parse file", read(file->size - 40));
  K_FAILS("-1 Demuxer failed to parse file", read(12));
  std::memset(pBytes + 70, 0xFF, 100);
  EXPECT_EQ(read(file->size), keFailed);
  KRef<KError> error;
  K_OK(KErrorGetLast(0, error.Out()));
  EXPECT_EQ(KTestText(error->message), "Bitstream error");
  ASSERT_EQ(error->innerErrors.size(), 1u);
  EXPECT_EQ(error->innerErrors[0]->code, keExternal);
  EXPECT_EQ(error->innerErrors[0]->externalError, 3);
  EXPECT_EQ(KTestText(error->innerErrors[0]->externalCallStack), "   at WebPDecode\r\n");
}

TEST(WebpTest, TrustsNoDeclaredSize) {
  const KRef<KBuffer> file = Save(NoiseImage(kpfRgb8U, 30, 30));
  std::memset(static_cast<KUInt8*>(file->ptr) + 4, 0xFF, 4);
  KRef<KImage> image;
  K_FAILS("-1 Demuxer failed to parse file",
          KImageCreateFromMemory(file->ptr, file->size, nullptr, 0, nullptr, image.Out()));
}
