/*
 * Tests the JPEG image format end to end, for lossy and lossless files alike. Most tests build a
 * small image, save it to memory through the format, read it back and compare pixels, resolution
 * or stream position; others load sample files. To reach cases the writer does not produce,
 * several tests patch the saved bytes at fixed offsets from a marker before reading them. The
 * helpers at the top supply the format, the lossless settings, the byte buffers and the marker
 * search that the tests share.
 */
#include "media/formats/jpeg/JpegInfo.h"

#include <unistd.h>

#include <cstring>
#include <filesystem>
#include <fstream>

#include "core/object/KProperty.h"
#include "core/services/streams/KMemoryStream.h"
#include "core/services/streams/KStreamWrapper.h"
#include "tests/media/formats/FormatTest.h"

using namespace std::literals;

namespace {

KRef<KImageFormat> Jpeg() {
  KRef<KImageFormat> format;
  EXPECT_EQ(KImageFormatGetJpeg(format.Out()), 0);
  return format;
}

// An unchecked downcast, so hInfo must be an info that belongs to the JPEG format.
HJpegInfo InfoOf(HKImageInfo hInfo) { return static_cast<HJpegInfo>(hInfo); }

// The checks are EXPECT and not ASSERT because ASSERT returns without a value, which a function
// with a result does not allow. After a failure the caller still gets info, so later errors may
// just follow from the first.
KRef<KImageInfo> LosslessInfo(HKImage hImage) {
  KRef<KImageInfo> info;
  EXPECT_EQ(KImageFormatCreateInfo(Jpeg(), hImage, 0, info.Out()), 0);
  EXPECT_EQ(JpegInfoSetIsLossless(InfoOf(info), true), 0);
  return info;
}

// Copies the bytes out, because the buffer that owns them is released on return. Without hInfo the
// format picks its own settings, which for a fresh image means a lossy file.
Bytes Save(HKImage hImage, HKImageInfo hInfo = nullptr) {
  KRef<KBuffer> file;
  EXPECT_PRED_FORMAT1(KTestSucceeded, KImageSaveToMemory(hImage, Jpeg(), hInfo, 0, file.Out()));
  const auto bytes = KBufferBytes(file);
  return {bytes.begin(), bytes.end()};
}

KResult Read(const Bytes& file, KRef<KImage>& image, KUInt32 flags = 0) {
  return KImageCreateFromMemory(file.data(), file.size(), Jpeg(), flags, nullptr, image.Out());
}

// Returns the offset of the 0xFF byte of the first match, or file.size() if there is none. It
// compares raw bytes and does not walk the segments, so a payload that happens to hold the same
// pair would match too.
KSizeType FindMarker(const Bytes& file, KUInt8 marker) {
  const KUInt8 bytes[] = {0xFF, marker};
  return std::search(file.begin(), file.end(), std::begin(bytes), std::end(bytes)) - file.begin();
}

// The stream buffer iterator takes every byte as it is, whitespace included. A file that cannot be
// opened gives empty Bytes, which then shows up as a failed read.
Bytes SampleFile(const std::string& name) {
  std::ifstream file(K_SAMPLES + name, std::ios::binary);
  return Bytes(std::istreambuf_iterator<char>(file), {});
}

// Overwrites the noise with a gentle ramp that lossy compression changes little. x counts bytes,
// so x / step is the pixel and x % step the channel. The largest value in RGB is 4 * 39 + 2 * 29 +
// 9 * 2 = 232, so nothing wraps around at 255 and makes a sharp edge.
KRef<KImage> Slope(KPixelFormat pixelFormat) {  // which hardly suffers
  const KRef<KImage> image = NoiseImage(pixelFormat, 40, 30);
  const KUInt32 step = KPixelFormatGetBytesPerPlanePixel(pixelFormat);
  for (KUInt32 y = 0; y < 30; y++)
    for (KUInt32 x = 0; x < 40 * step; x++)
      image->Row(y)[x] = KUInt8(4 * (x / step) + 2 * y + 9 * (x % step));
  return image;
}

}  // namespace

TEST(JpegTest, ReadsFilesOfOtherPrograms) {
  const KSample samples[] = {
      {"gray.jpg", kpfGrayscale8U, 256, 2}, {"arithmetic.jpg", kpfGrayscale8U, 256, 2},
      {"rgb.jpg", kpfRgb8U, 256, 3},        {"progressive.jpg", kpfRgb8U, 256, 3},
      {"cmyk.jpg", kpfRgb8U, 256, 6},       {"lossless5.jpg", kpfGrayscale8U, 256},
      {"lossless6.jpg", kpfRgb8U, 256},     {"lossless7.jpg", kpfRgb8U, 256, 3},
  };
  for (const KSample& sample : samples) KTestSample(sample);
}

TEST(JpegTest, ReadsChannelsWithoutKnownMeaningOnRequest) {
  const Bytes file = SampleFile("channels2.jpg");
  KRef<KImage> image;
  K_FAILS("-6 Unknown pixel type not supported for JPEG", Read(file, image));
  K_OK(Read(file, image, krfAnyPixelType));
  EXPECT_EQ(image->pixelFormat, KPixelFormat(0x00302000));
  // With two bytes per pixel, indexes 2 and 3 are both channels of the second pixel. The tolerance
  // of 2 allows for lossy coding.
  EXPECT_NEAR(image->Row(0)[2], 19, 2);
  EXPECT_NEAR(image->Row(0)[3], 255 - 19, 2);
}

TEST(JpegTest, KeepsPixels) {
  for (const KPixelFormat pixelFormat : {kpfGrayscale8U, kpfRgb8U}) {
    const KRef<KImage> image = Slope(pixelFormat), read = KTestSavedAndRead(image, Jpeg());
    EXPECT_EQ(read->pixelFormat, pixelFormat);
    const Bytes expected = PixelsOf(image), pixels = PixelsOf(read);
    for (KSizeType i = 0; i < pixels.size(); i++) ASSERT_NEAR(pixels[i], expected[i], 8) << i;
  }
  const KRef<KImage> image = Slope(kpfRgb8U);
  // Saved without an info, this is the size at the default quality; quality 100 has to give a
  // larger file.
  const KSizeType usualSize = Save(image).size();
  KRef<KImageInfo> info;
  K_OK(KImageFormatCreateInfo(Jpeg(), image, 0, info.Out()));
  K_OK(JpegInfoSetQuality(InfoOf(info), 100));
  EXPECT_GT(Save(image, info).size(), usualSize);
}

TEST(JpegTest, KeepsEachPixelOfLosslessFiles) {
  // Each pair is the format saved and the format read back. One-bit and 16-bit gray both come back
  // as 8-bit gray, and alpha is dropped, so lossless refers to the pixels after this conversion.
  const std::pair<KPixelFormat, KPixelFormat> cases[] = {
      {kpfGrayscale8U, kpfGrayscale8U},
      {kpfGrayscale1U, kpfGrayscale8U},
      {kpfGrayscale16U, kpfGrayscale8U},
      {kpfRgb8U, kpfRgb8U},
      {kpfRgbA8U, kpfRgb8U},
  };
  for (const auto& [pixelFormat, expectedFormat] : cases)
    for (const auto& [width, height] : {std::pair(21, 9), {1, 1}, {1, 8}, {300, 70}}) {
      const KRef<KImage> image = NoiseImage(pixelFormat, width, height);
      const KRef<KImage> read = KTestSavedAndRead(image, Jpeg(), LosslessInfo(image));
      ASSERT_NE(read, nullptr);
      EXPECT_TRUE(InfoOf(read->info)->isLossless);
      KRef<KImage> expected;
      K_OK(KImageCreateFromImage(expectedFormat, 0, image, 0, expected.Out()));
      EXPECT_EQ(read->pixelFormat, expectedFormat);
      EXPECT_EQ(PixelsOf(read), PixelsOf(expected)) << std::hex << pixelFormat;
      // No info is passed here, so the lossless setting has to come along with the image that was
      // read.
      EXPECT_EQ(PixelsOf(KTestSavedAndRead(read, nullptr)), PixelsOf(expected));  // again without a loss
    }
}

TEST(JpegTest, WritesWhiteAsWhite) {  // also of images whose values run the other way
  // With minValue 255 and maxValue 0 the scale is inverted, so a stored 250 means 255 - 250 = 5 on
  // the usual scale. The image is flat and a single 8x8 block, so the lossy file has no detail to
  // lose and can be compared exactly.
  const KRef<KImage> image = ImageOf(kpfGrayscale8U, 8, 8, Bytes(64, 250));
  image->minValue = ByteArray(255);
  image->maxValue = ByteArray(0);
  for (const bool isLossless : {false, true})
    EXPECT_EQ(
        KTestSavedAndRead(image, Jpeg(), isLossless ? LosslessInfo(image) : KRef<KImageInfo>())->Row(0)[0],
        5);
}

TEST(JpegTest, DescribesFingerprintsAsTheirProgramsExpectIt) {
  const KRef<KImage> print = ImageOf(kpfGrayscale8U, 2, 1, {128, 128});
  // Rounded to 500, which is the \x01\xF4 in the JFIF header and the PPI in the comment.
  print->horzResolution = print->vertResolution = 499.9f;
  const Bytes file = Save(print, LosslessInfo(print));
  // The s suffix is needed because the text holds zero bytes, at which a plain C string would end.
  // The comment length 0x73 is 115: 113 characters and the 2 length bytes. The Huffman table has a
  // single one-bit code, for a difference of zero. The first pixel is predicted as 128 and the
  // second from its left neighbour, so both differences are 0 and the data is two 0 bits padded
  // with ones: 0x3F.
  const std::string expected =
      "\xFF\xD8\xFF\xE0\0\x10JFIF\0\1\2\1\x01\xF4\x01\xF4\0\0"
      "\xFF\xFE\0\x73NIST_COM 9\nPIX_WIDTH 2\nPIX_HEIGHT 1\nPIX_DEPTH 8\nPPI 500\nLOSSY 0\nCOLORSPACE GRAY\n"
      "COMPRESSION JPEGL\nJPEGL_PREDICT 4"
      "\xFF\xC3\0\x0B\x08\0\1\0\2\1\0\x11\0"
      "\xFF\xC4\0\x14\0\1\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0"
      "\xFF\xDA\0\x08\1\0\0\4\0\0\x3F\xFF\xD9"s;
  EXPECT_EQ(std::string(file.begin(), file.end()), expected);

  // No resolution is set on this image, which the comment in the file reports as PPI -1.
  const KRef<KImage> color = ImageOf(kpfRgb8U, 1, 1, {1, 2, 3});
  const Bytes colorFile = Save(color, LosslessInfo(color));
  const std::string text(colorFile.begin(), colorFile.end());
  EXPECT_NE(text.find("NIST_COM 11\n"), text.npos);
  EXPECT_NE(
      text.find("PIX_DEPTH 24\nPPI -1\nLOSSY 0\nNUM_COMPONENTS 3\nHV_FACTORS 1,1:1,1:1,1\nINTERLEAVE 0\n"),
      text.npos);
}

// Builds a file of 12 rows from one saved row. Each restart interval is one row long, and a
// restart resets both prediction and bit alignment, so the same coded bytes decode to the same row
// each time.
TEST(JpegTest, ReadsLosslessFilesWithRestartMarkers) {
  constexpr KUInt32 width = 20, height = 12;
  const KRef<KImage> row = NoiseImage(kpfGrayscale8U, width, 1);
  Bytes file = Save(row, LosslessInfo(row));
  // Skips the scan header, 2 marker bytes and 8 of segment, and leaves off the end marker. The
  // copy must be taken before the file is changed below.
  const Bytes data(file.begin() + FindMarker(file, 0xDA) + 10, file.end() - 2);
  // A restart interval segment: marker, length 4, then the interval of 20 samples as a 16-bit
  // number.
  const Bytes interval = {0xFF, 0xDD, 0, 4, 0, width};
  // After the marker come 2 length bytes and 1 of precision, so the height is at offsets 5 and 6.
  // Its high byte is already 0, and 12 fits into the low one.
  file[FindMarker(file, 0xC3) + 6] = height;
  file.insert(file.begin() + FindMarker(file, 0xDA), interval.begin(), interval.end());
  file.resize(file.size() - 2);
  for (KUInt32 y = 1; y < height; y++) {  // the same row again
    // Restart markers count from 0xD0 to 0xD7 and start over: row 8 follows 0xD7 and row 9 follows
    // 0xD0 again.
    file.insert(file.end(), {0xFF, KUInt8(0xD0 + (y - 1) % 8)});
    file.insert(file.end(), data.begin(), data.end());
  }
  file.insert(file.end(), {0xFF, 0xD9});

  KRef<KImage> image;
  K_OK(Read(file, image));
  ASSERT_EQ(image->height, height);
  for (KUInt32 y = 0; y < height; y++) EXPECT_EQ(std::memcmp(image->Row(y), row->Row(0), width), 0) << y;
  // Turns the fourth marker into 0xD4, so that the sequence skips a number.
  file[FindMarker(file, 0xD3) + 1] = 0xD4;
  K_FAILS("-29 Invalid JPEG restart marker", Read(file, image));
}

TEST(JpegTest, LeavesTheStreamBehindTheImage) {
  for (const bool isLossless : {false, true})
    for (const bool canSeek : {false, true}) {
      const KRef<KImage> image = Slope(kpfGrayscale8U);
      const Bytes file = Save(image, isLossless ? LosslessInfo(image) : KRef<KImageInfo>());
      KRef<KMemoryStream> stream;
      K_OK(KMemoryStreamCreate(stream.Out()));
      // Two copies in a row, so that a reader which takes in too much finds more data instead of
      // the end.
      for (int i = 0; i < 2; i++) K_OK(KStreamWrite(stream, file.data(), file.size()));
      K_OK(KStreamSetPosition(stream, 0));
      KRef<KStreamWrapper> wrapper;
      K_OK(KStreamWrapperCreate(stream, file.size(), wrapper.Out()));
      KRef<KImageReader> reader;
      KRef<KImage> read;
      K_OK(KImageFormatCreateReader(Jpeg(), canSeek ? HKStream(stream) : HKStream(wrapper), 0, reader.Out()));
      K_OK(KImageReaderRead(reader, 0, nullptr, read.Out()));
      // The position is that of the underlying stream in both cases, and has to be exactly where
      // the second copy starts.
      EXPECT_EQ(stream->position, KInt64(file.size())) << isLossless << canSeek;
    }
}

TEST(JpegTest, KeepsResolutions) {
  struct Case {
    KSingle horz, vert;
    bool isAspectRatio;
    KUInt16 x, y;
    JpegDensityUnit unit;
    KSingle horzRead, vertRead;
  };
  // Densities are whole 16-bit numbers, so 499.99 becomes 500 and 72.5 becomes 73. If one value
  // does not fit, as 0 or 70000, both are given up for a 1:1 aspect ratio, even though the other
  // is a valid 500.
  const Case cases[] = {
      {500, 1000, false, 500, 1000, JpegDensityUnit::PPI, 500, 1000},
      {499.99f, 72.5f, false, 500, 73, JpegDensityUnit::PPI, 500, 73},
      {3, 4, true, 3, 4, JpegDensityUnit::None, 3, 4},
      {0, 500, false, 1, 1, JpegDensityUnit::None, 1, 1},
      {70000, 500, false, 1, 1, JpegDensityUnit::None, 1, 1},
  };
  for (const Case& c : cases) {
    const KRef<KImage> image = NoiseImage(kpfGrayscale8U, 2, 2);
    image->horzResolution = c.horz;
    image->vertResolution = c.vert;
    image->resolutionIsAspectRatio = c.isAspectRatio;
    const KRef<KImage> read = KTestSavedAndRead(image, Jpeg());
    EXPECT_EQ(InfoOf(read->info)->xDensity, c.x);
    EXPECT_EQ(InfoOf(read->info)->yDensity, c.y);
    EXPECT_EQ(InfoOf(read->info)->densityUnit, c.unit);
    EXPECT_EQ(read->horzResolution, c.horzRead);
    EXPECT_EQ(read->vertResolution, c.vertRead);
    EXPECT_EQ(bool(read->resolutionIsAspectRatio), c.unit == JpegDensityUnit::None);
  }
  const KRef<KImage> image = NoiseImage(kpfGrayscale8U, 2, 2);
  image->horzResolution = image->vertResolution = 100;
  Bytes file = Save(image);
  // The unit follows 2 marker bytes, 2 of length, 5 of "JFIF\0" and 2 of version, hence offset 11.
  // The 100 per centimetre then read as 100 * 2.54 = 254 per inch.
  file[FindMarker(file, 0xE0) + 11] = 2;  // pixels per centimetre
  KRef<KImage> read;
  K_OK(Read(file, read));
  EXPECT_EQ(read->vertResolution, 254);
}

TEST(JpegTest, HeedsWhatTheCameraWrote) {
  Bytes file = SampleFile("exif.jpg");
  KRef<KImage> image;
  K_OK(Read(file, image));
  EXPECT_EQ(image->info->transform, KImageRotateFlipType::Rotate90);
  EXPECT_EQ(image->horzResolution, 254);
  EXPECT_EQ(image->vertResolution, 508);
  EXPECT_FALSE(image->resolutionIsAspectRatio);
  // A quarter turn swaps the sides, so the width after saving is the height of the sample.
  EXPECT_EQ(KTestSavedAndRead(image, Jpeg())->width, sampleHeight);

  // Offset 10 is past the marker, the length and the six bytes of "Exif\0\0", so the damage starts
  // at the header of the metadata itself.
  std::fill_n(file.begin() + FindMarker(file, 0xE1) + 10, 20, KUInt8(0xFF));  // damage hides no picture
  K_OK(Read(file, image));
  EXPECT_EQ(image->info->transform, KImageRotateFlipType::Unspecified);
  EXPECT_EQ(image->horzResolution, 1);
  EXPECT_TRUE(image->resolutionIsAspectRatio);
}

TEST(JpegTest, TellsOfImagesThatItDoesNotRead) {
  const KRef<KImage> image = NoiseImage(kpfRgb8U, 2, 3);
  image->horzResolution = image->vertResolution = 500;
  for (const bool isLossless : {false, true}) {
    const Bytes file = Save(image, isLossless ? LosslessInfo(image) : KRef<KImageInfo>());
    KRef<KImageReader> reader;
    KRef<KImageInfo> info;
    // No format is given, so the reader has to recognise JPEG by the content.
    K_OK(KImageFormatCreateReaderFromMemory(nullptr, file.data(), file.size(), 0, reader.Out()));
    K_OK(KImageReaderReadInfo(reader, 0, info.Out()));
    EXPECT_EQ(info->height, 3u);
    EXPECT_EQ(InfoOf(info)->numberOfComponents, 3);
    // The info tells how the file stores its colours, which differs between the two kinds, while
    // the PixelFormat property below is kpfRgb8U for both.
    EXPECT_EQ(InfoOf(info)->colorSpace, isLossless ? JpegColorSpace::RGB : JpegColorSpace::YCbCr);
    KSingle resolution;
    KPixelFormat pixelFormat;
    KInt32 algorithm;
    K_OK(KObjectGetProperty(info, u"HorzResolution", &resolution));
    K_OK(KObjectGetProperty(info, u"PixelFormat", &pixelFormat));
    K_OK(KObjectGetProperty(info, u"CompressionAlgorithm", &algorithm));
    EXPECT_EQ(resolution, 500);
    EXPECT_EQ(pixelFormat, kpfRgb8U);
    EXPECT_EQ(algorithm, 2);
  }
}

TEST(JpegTest, WritesWhatTheFileNameSays) {
  // The process id keeps test runs at the same time from writing to each other's files.
  const auto path = std::filesystem::temp_directory_path() / ("k-jpeg-" + std::to_string(getpid()));
  const KRef<KImage> fresh = NoiseImage(kpfGrayscale8U, 9, 9);
  const KRef<KImage> lossy = KTestSavedAndRead(fresh, Jpeg()),
                     lossless = KTestSavedAndRead(fresh, Jpeg(), LosslessInfo(fresh));
  // An info that says lossy outright, to be told apart from passing none.
  const KRef<KImageInfo> info = LosslessInfo(fresh);
  K_OK(JpegInfoSetIsLossless(InfoOf(info), false));
  struct Case {
    HKImage hImage;
    HKImageInfo hInfo;
    const char* extension;
    bool isLossless;
  };
  // An info that is passed decides first, then the extension in any case of letters. What the
  // image was read from yields to both: lossless saved as .jpg without an info becomes lossy.
  const Case cases[] = {
      {fresh, nullptr, ".jpl", true},  {fresh, nullptr, ".JpL", true},        {fresh, nullptr, ".jpg", false},
      {lossy, nullptr, ".jpl", true},  {lossless, nullptr, ".jpg", false},    {fresh, info, ".jpl", false},
      {lossless, info, ".jpl", false}, {lossy, lossless->info, ".jpg", true},
  };
  for (const Case& c : cases) {
    const std::string fileName = path.string() + c.extension;
    KRef<KImageWriter> writer;
    KRef<KImageReader> reader;
    KRef<KImageInfo> read;
    K_OK(KImageFormatCreateWriterToFile(Jpeg(), fileName, 0, writer.Out()));
    K_OK(KImageWriterWrite(writer, c.hImage, c.hInfo, 0));
    // Lets go of the writer before the file is opened for reading, so that the output is finished
    // and closed.
    writer = nullptr;
    K_OK(KImageFormatCreateReaderFromFile(nullptr, fileName, 0, reader.Out()));
    K_OK(KImageReaderReadInfo(reader, 0, read.Out()));
    EXPECT_EQ(bool(InfoOf(read)->isLossless), c.isLossless) << &c - cases;
    std::filesystem::remove(fileName);
  }
}

TEST(JpegTest, TellsWhyAFileFailed) {
  KRef<KImage> image;
  K_FAILS("-90 Empty input file", Read({}, image));
  K_FAILS("-90 Not a JPEG file: starts with 0x42 0x4d", Read({'B', 'M'}, image));

  const KRef<KImage> noise = NoiseImage(kpfGrayscale8U, 30, 30);
  for (const bool isLossless : {false, true}) {
    // Too small for either kind of file, so writing must fail midway. The exact message and its
    // one inner error are checked for the lossy case; the lossless one just has to report a
    // failure.
    KUInt8 tooSmall[60];
    KRef<KMemoryStream> stream;
    KRef<KImageWriter> writer;
    K_OK(KMemoryStreamCreateFromMemory(tooSmall, sizeof tooSmall, KFileAccess::Write, false, stream.Out()));
    K_OK(KImageWriterCreate(Jpeg(), stream, 0, writer.Out()));
    EXPECT_LT(KImageWriterWrite(writer, noise, isLossless ? LosslessInfo(noise) : KRef<KImageInfo>(), 0), 0);
    KRef<KError> error;
    K_OK(KErrorGetLast(0, error.Out()));
    if (isLossless) continue;
    EXPECT_EQ(KTestText(error->message), "Output file write error --- out of disk space?");
    EXPECT_EQ(error->innerErrors.size(), 1u);
  }
}

TEST(JpegTest, ShowsWhatThereIsOfALossyFileOnly) {
  const KRef<KImage> noise = NoiseImage(kpfGrayscale8U, 30, 30);
  Bytes file = Save(noise);
  KRef<KImage> image;
  // A lossy file cut in half still gives an image of full height, whereas the lossless file below
  // has to fail once coded pixels are missing.
  file.resize(file.size() / 2);
  K_OK(Read(file, image));
  EXPECT_EQ(image->height, 30u);
  file = Save(noise, LosslessInfo(noise));
  file.resize(file.size() - 2);  // all but the marker of the end
  K_OK(Read(file, image));
  EXPECT_EQ(PixelsOf(image), PixelsOf(noise));
  file.resize(file.size() / 2);
  K_FAILS("-29 File or stream format is invalid", Read(file, image));
}

TEST(JpegTest, TakesNoMemoryForMerePromises) {
  const KRef<KImage> image = NoiseImage(kpfGrayscale8U, 2, 2);
  for (const bool isLossless : {false, true}) {
    Bytes file = Save(image, isLossless ? LosslessInfo(image) : KRef<KImageInfo>());
    // Height and width are the four bytes after the marker, the length and the precision. Filled
    // with 0xFE, each side becomes 65278, over four billion pixels claimed by a tiny file. The
    // expected error is that the data ends, not that memory ran out.
    const KSizeType size = FindMarker(file, isLossless ? 0xC3 : 0xC0) + 5;
    std::fill_n(file.begin() + size, 4, KUInt8(0xFE));
    KRef<KImage> read;
    K_FAILS("-15 Unexpected end of stream", Read(file, read));
  }
}

TEST(JpegTest, ChecksWhatItIsToWrite) {
  KRef<JpegInfo> info;
  K_OK(KCreate(info.Out()));
  // 0 and 101 are the nearest values outside the range on either side.
  K_FAILS("-12 Quality must be in range 1..100. (value)", JpegInfoSetQuality(info, 0));
  K_FAILS("-12 Quality must be in range 1..100. (value)", JpegInfoSetQuality(info, 101));
  constexpr KPixelFormat twoChannels8U{0x00302000};
  KRef<KBuffer> file;
  K_FAILS("-6 Not supported pixel format",
          KImageSaveToMemory(NoiseImage(twoChannels8U, 2, 2), Jpeg(), nullptr, 0, file.Out()));
  // One more than the 65535 that the 16-bit width field of a JPEG can hold.
  const KRef<KImage> wide = NoiseImage(kpfGrayscale8U, 65536, 1);
  K_FAILS("-6 Not supported resolution", KImageSaveToMemory(wide, Jpeg(), LosslessInfo(wide), 0, file.Out()));

  KRef<KImageWriter> writer;
  K_OK(KImageWriterCreateToMemory(Jpeg(), 0, writer.Out()));
  // This info was created on its own and not for an image, so it has no known pixel type. The
  // writer must refuse it before any output, which hasWritten confirms.
  K_FAILS("-6 Unknown pixel type not supported for JPEG", KImageWriterWrite(writer, wide, info, 0));
  EXPECT_FALSE(writer->hasWritten);  // a file that is there stays as it is
}
