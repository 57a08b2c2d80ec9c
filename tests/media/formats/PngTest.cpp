#include "media/formats/png/PngInfo.h"

#include <sys/resource.h>
#include <zlib.h>

#include "core/object/KProperty.h"
#include "core/services/streams/KMemoryStream.h"
#include "tests/media/formats/FormatTest.h"

namespace {

KRef<KImageFormat> Png() {
  KRef<KImageFormat> format;
  EXPECT_EQ(KImageFormatGetPng(format.Out()), 0);
  return format;
}

KRef<KImage> ImageWithPalette(KInt32 length, KInt32 odd) {  // a grey ramp, but for one entry
  KRef<KImage> image = NoiseImage(kpfRgb8UIndexed8, 20, 20);
  for (KUInt8& index : KBufferBytes(image->planes[0])) index = KUInt8(index % length);
  KUInt8 palette[256 * 3];
  for (KInt32 i = 0; i < length * 3; i++) palette[i] = KUInt8(i / 3);
  if (odd >= 0) palette[odd * 3 + 2]++;
  EXPECT_EQ(KImageSetPaletteFromMemory(image, palette, length * 3, length), 0);
  return image;
}

Bytes PackedText(KSizeType length) {  // a chunk
  const Bytes text(length, ' ');
  uLongf size = compressBound(length);
  Bytes chunk(4 + 4 + 3 + size);
  std::copy_n("zTXta\0\0", 7, &chunk[4]);
  EXPECT_EQ(compress(&chunk[11], &size, text.data(), length), Z_OK);
  chunk.resize(11 + size);
  const auto put = [](KUInt8* pPlace, KUInt32 value) {
    for (int i = 0; i < 4; i++) pPlace[i] = KUInt8(value >> (24 - 8 * i));
  };
  put(chunk.data(), KUInt32(3 + size));
  const KUInt32 checksum = KUInt32(crc32(0, &chunk[4], uInt(7 + size)));
  chunk.resize(chunk.size() + 4);
  put(&*chunk.end() - 4, checksum);
  return chunk;
}

long MostMemoryUsed() {  // in kilobytes
  rusage usage{};
  getrusage(RUSAGE_SELF, &usage);
  return usage.ru_maxrss;
}

}  // namespace

TEST(PngTest, ReadsFilesOfOtherPrograms) {
  const KSample samples[] = {
      {"gray1.png", kpfGrayscale1U, 2},        {"gray2.png", kpfGrayscale2U, 4},
      {"gray4.png", kpfGrayscale4U, 16},       {"gray8.png", kpfGrayscale8U, 256},
      {"gray16.png", kpfGrayscale16U, 256},    {"palette1.png", kpfRgb8UIndexed1, 2},
      {"palette2.png", kpfRgb8UIndexed2, 4},   {"palette4.png", kpfRgb8UIndexed4, 16},
      {"palette8.png", kpfRgb8UIndexed8, 256}, {"rgb8.png", kpfRgb8U, 256},
      {"rgb16.png", kpfRgb16U, 256},           {"rgba8.png", kpfRgbA8U, 256},
      {"rgba16.png", kpfRgbA16U, 256},
  };
  for (const KSample& sample : samples) KTestSample(sample);
}

TEST(PngTest, ReadsWhatItWrote) {
  constexpr KPixelFormat separatedRgb8U{0x10303003}, grayA8U{0x00302101}, gray32F{kpfGrayscale32F},
      rgbA8UIndexed8{0x04304103};
  const std::pair<KPixelFormat, KPixelFormat> cases[] = {
      {kpfGrayscale1U, kpfGrayscale1U},
      {kpfGrayscale2U, kpfGrayscale2U},
      {kpfGrayscale8U, kpfGrayscale8U},
      {kpfGrayscale16U, kpfGrayscale16U},
      {kpfRgb8U, kpfRgb8U},
      {kpfRgb16U, kpfRgb16U},
      {kpfRgbA8U, kpfRgbA8U},
      {kpfRgbA16U, kpfRgbA16U},
      {kpfRgb8UIndexed1, kpfRgb8UIndexed1},
      {kpfRgb8UIndexed8, kpfGrayscale8U},
      {grayA8U, grayA8U},
      {separatedRgb8U, kpfRgb8U},
      {gray32F, kpfGrayscale16U},
      {rgbA8UIndexed8, kpfRgbA8U},
  };
  for (const auto& [pixelFormat, expectedFormat] : cases)
    for (const bool isInterlaced : {false, true}) {
      const KRef<KImage> image = NoiseImage(pixelFormat, 21, 9);
      if (pixelFormat == gray32F)
        for (KUInt8& byte : KBufferBytes(image->planes[0])) byte = 0;
      KRef<KImageInfo> info;
      K_OK(KImageFormatCreateInfo(Png(), image, 0, info.Out()));
      if (isInterlaced)
        static_cast<HPngInfo>(static_cast<HKImageInfo>(info))->interlaceMethod = PngInterlaceMethod::Adam7;
      const KRef<KImage> read = KTestSavedAndRead(image, Png(), info);
      ASSERT_NE(read, nullptr);
      EXPECT_EQ(read->pixelFormat, expectedFormat) << std::hex << pixelFormat;
      KRef<KImage> expected;
      K_OK(KImageCreateFromImage(expectedFormat, 0, image, 0, expected.Out()));
      EXPECT_EQ(PixelsOf(read), PixelsOf(expected)) << std::hex << pixelFormat;
    }
}

TEST(PngTest, ReadsVeryWideImages) {
  const KRef<KImage> image = NoiseImage(kpfGrayscale8U, 1'000'001, 1), read = KTestSavedAndRead(image, Png());
  ASSERT_NE(read, nullptr);
  EXPECT_EQ(PixelsOf(read), PixelsOf(image));
}

TEST(PngTest, ReadsAFullGrayRampAsGray) {
  EXPECT_EQ(KTestSavedAndRead(ImageWithPalette(256, -1), Png())->pixelFormat, kpfGrayscale8U);
  EXPECT_EQ(KTestSavedAndRead(ImageWithPalette(256, 7), Png())->pixelFormat, kpfRgb8UIndexed8);
  const KRef<KImage> shorter = KTestSavedAndRead(ImageWithPalette(255, -1), Png());
  EXPECT_EQ(shorter->pixelFormat, kpfRgb8UIndexed8);
  EXPECT_EQ(shorter->paletteLength, 255);
}

TEST(PngTest, KeepsResolutions) {
  struct Case {
    KSingle horz, vert;
    bool isAspectRatio;
    KUInt32 x, y;
    PngResolutionUnitType unit;
  };
  const Case cases[] = {
      {500, 1000, false, 19685, 39370, PngResolutionUnitType::Meter},
      {1, 2, true, 1, 2, PngResolutionUnitType::Unknown},
      {0, 0, false, 0, 0, PngResolutionUnitType::Unknown},
  };
  for (const Case& c : cases) {
    const KRef<KImage> image = NoiseImage(kpfGrayscale8U, 2, 2);
    image->horzResolution = c.horz;
    image->vertResolution = c.vert;
    image->resolutionIsAspectRatio = c.isAspectRatio;
    const KRef<KImage> read = KTestSavedAndRead(image, Png());
    const auto hInfo = static_cast<HPngInfo>(static_cast<HKImageInfo>(read->info));
    EXPECT_EQ(hInfo->resolutionX, c.x);
    EXPECT_EQ(hInfo->resolutionY, c.y);
    EXPECT_EQ(hInfo->resolutionUnitType, c.unit);
    EXPECT_EQ(read->horzResolution, c.horz);
    EXPECT_EQ(read->vertResolution, c.vert);
    EXPECT_EQ(read->resolutionIsAspectRatio, c.isAspectRatio);
  }
}

TEST(PngTest, TellsOfImagesThatItDoesNotRead) {
  const KRef<KImage> image = NoiseImage(kpfRgb8U, 2, 3);
  image->horzResolution = image->vertResolution = 500;
  KRef<KBuffer> file;
  K_OK(KImageSaveToMemory(image, Png(), nullptr, 0, file.Out()));
  KRef<KImageReader> reader;
  KRef<KImageInfo> info;
  K_OK(KImageFormatCreateReaderFromBuffer(nullptr, file, 0, reader.Out()));
  K_OK(KImageReaderReadInfo(reader, 0, info.Out()));
  EXPECT_EQ(info->height, 3u);
  KSingle resolution;
  KPixelFormat pixelFormat;
  KInt32 algorithm;
  K_OK(KObjectGetProperty(info, u"VertResolution", &resolution));
  K_OK(KObjectGetProperty(info, u"PixelFormat", &pixelFormat));
  K_OK(KObjectGetProperty(info, u"CompressionAlgorithm", &algorithm));
  EXPECT_EQ(resolution, 500);
  EXPECT_EQ(pixelFormat, kpfRgb8U);
  EXPECT_EQ(algorithm, 6);
}

TEST(PngTest, TellsWhyAStreamFailed) {
  KRef<KBuffer> file;
  K_OK(KImageSaveToMemory(NoiseImage(kpfGrayscale8U, 30, 30), Png(), nullptr, 0, file.Out()));
  KRef<KImage> image;
  EXPECT_EQ(KImageCreateFromMemory(file->ptr, file->size / 2, nullptr, 0, nullptr, image.Out()), keExternal);
  EXPECT_EQ(image, nullptr);
  KRef<KError> error;
  K_OK(KErrorGetLast(0, error.Out()));
  EXPECT_EQ(KTestText(error->message), "PNG file ends too early");
  ASSERT_EQ(error->innerErrors.size(), 1u);
  EXPECT_EQ(error->innerErrors[0]->code, keEndOfStream);

  KUInt8 tooSmall[60];
  KRef<KMemoryStream> stream;
  KRef<KImageWriter> writer;
  K_OK(KMemoryStreamCreateFromMemory(tooSmall, sizeof tooSmall, KFileAccess::Write, false, stream.Out()));
  K_OK(KImageWriterCreate(Png(), stream, 0, writer.Out()));
  K_FAILS("-90 KStream write failed",
          KImageWriterWrite(writer, NoiseImage(kpfGrayscale8U, 30, 30), nullptr, 0));

  static_cast<KUInt8*>(file->ptr)[20]++;  // in the header, which has a checksum
  K_FAILS("-90 IHDR: CRC error",
          KImageCreateFromMemory(file->ptr, file->size, nullptr, 0, nullptr, image.Out()));
}

TEST(PngTest, LeavesTextsPacked) {
  const KRef<KImage> image = NoiseImage(kpfGrayscale8U, 5, 5);
  image->horzResolution = image->vertResolution = 500;
  KRef<KBuffer> saved;
  K_OK(KImageSaveToMemory(image, Png(), nullptr, 0, saved.Out()));
  const auto bytes = KBufferBytes(saved);
  Bytes file(bytes.begin(), bytes.end());
  constexpr KSizeType headerSize = 33;
  for (int i = 0; i < 60; i++) {
    static const Bytes text = PackedText(7'900'000);  // as much as libpng unpacks at a time
    file.insert(file.begin() + headerSize, text.begin(), text.end());
  }
  const long before = MostMemoryUsed();
  KRef<KImage> read;
  K_OK(KImageCreateFromMemory(file.data(), file.size(), nullptr, 0, nullptr, read.Out()));
  EXPECT_EQ(PixelsOf(read), PixelsOf(image));
  EXPECT_EQ(read->horzResolution, 500);
  EXPECT_LT(MostMemoryUsed() - before, 100'000);
}

TEST(PngTest, ChecksTheCompressionLevel) {
  KRef<PngInfo> info;
  K_OK(KCreate(info.Out()));
  K_FAILS("-12 Compression level must be in range 0..9 (value)", PngInfoSetCompressionLevel(info, 10));
  K_FAILS("-12 Compression level must be in range 0..9 (value)", PngInfoSetCompressionLevel(info, -1));
  K_OK(PngInfoSetCompressionLevel(info, 9));
}

TEST(PngTest, RefusesPixelsWithoutMeaning) {
  constexpr KPixelFormat twoChannels8U{0x00302000};
  KRef<KBuffer> file;
  K_FAILS("-6 Not supported pixel format.",
          KImageSaveToMemory(NoiseImage(twoChannels8U, 2, 2), Png(), nullptr, 0, file.Out()));
}
