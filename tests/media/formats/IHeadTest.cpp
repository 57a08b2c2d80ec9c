#include "media/formats/ihead/IHeadInfo.h"

#include <cstring>
#include <fstream>

#include "tests/media/formats/FormatTest.h"

namespace {

KRef<KImageFormat> IHead() {
  KRef<KImageFormat> format;
  EXPECT_EQ(KImageFormatGetIHead(format.Out()), 0);
  return format;
}

HIHeadInfo InfoOf(HKImageInfo hInfo) { return static_cast<HIHeadInfo>(hInfo); }

std::string Save(HKImage hImage) {
  KRef<KBuffer> file;
  EXPECT_PRED_FORMAT1(KTestSucceeded, KImageSaveToMemory(hImage, IHead(), nullptr, 0, file.Out()));
  const auto bytes = KBufferBytes(file);
  return {bytes.begin(), bytes.end()};
}

KResult Read(const std::string& file, KRef<KImage>& image) {
  return KImageCreateFromMemory(file.data(), file.size(), nullptr, 0, nullptr, image.Out());
}

void Put(std::string& file, KSizeType offset, const std::string& text, KSizeType size = 8) {
  file.replace(offset, size, text + std::string(size - text.size(), '\0'));
}

std::string SampleFile(const std::string& name) {
  std::ifstream file(K_SAMPLES + name, std::ios::binary);
  return std::string(std::istreambuf_iterator<char>(file), {});
}

}  // namespace

TEST(IHeadTest, ReadsFilesOfOtherPrograms) {
  const KSample samples[] = {
      {"gray1.pct", kpfGrayscale1U, 2},       {"gray2.pct", kpfGrayscale2U, 4},
      {"gray4.pct", kpfGrayscale4U, 16},      {"gray8.pct", kpfGrayscale8U, 256},
      {"padded.pct", kpfGrayscale4U, 16},     {"lossless5.pct", kpfGrayscale8U, 256},
      {"lossless6.pct", kpfGrayscale8U, 256},
  };
  for (const KSample& sample : samples) KTestSample(sample);
}

TEST(IHeadTest, WritesPixelsBehindAHeaderOfText) {
  const KRef<KImage> image = NoiseImage(kpfGrayscale8U, 13, 7);
  image->horzResolution = 499.9f;
  KRef<KImageInfo> info;
  K_OK(KImageFormatCreateInfo(IHead(), image, 0, info.Out()));
  K_OK(IHeadInfoSetId(InfoOf(info), u"left thumb, \u00E9t\u00E9"));
  K_OK(IHeadInfoSetDateCreated(InfoOf(info), "Mon Mar  3 10:15:00 2025 UTC"));
  K_OK(IHeadInfoSetParentY(InfoOf(info), 60));
  KRef<KBuffer> buffer;
  K_OK(KImageSaveToMemory(image, IHead(), info, 0, buffer.Out()));
  const auto bytes = KBufferBytes(buffer);
  const std::string file(bytes.begin(), bytes.end());

  std::string expected(296, '\0');
  Put(expected, 0, "288");
  Put(expected, 8, "left thumb, ?t?", 80);
  Put(expected, 88, "Mon Mar  3 10:15:00 2025 U", 26);
  const char* const numbers[] = {"13", "7", "8", "500", "0", "0", "8", "8"};
  for (KSizeType i = 0; i < std::size(numbers); i++) Put(expected, 114 + 8 * i, numbers[i]);
  Put(expected, 178, "00", 2);
  Put(expected, 180, "0");
  Put(expected, 188, "255");
  Put(expected, 196, "0000", 4);
  Put(expected, 280, "0");
  Put(expected, 288, "60");
  const Bytes pixels = PixelsOf(image);
  EXPECT_EQ(file, expected + std::string(pixels.begin(), pixels.end()));

  KRef<KImage> read;
  K_OK(Read(file, read));
  EXPECT_EQ(read->vertResolution, 500);
  EXPECT_EQ(KTestText(InfoOf(read->info)->header.id), "left thumb, ?t?");
}

TEST(IHeadTest, SavesWhatCameCompressed) {
  KRef<KImage> image;
  K_OK(Read(SampleFile("lossless5.pct"), image));
  EXPECT_EQ(PixelsOf(KTestSavedAndRead(image, nullptr)), PixelsOf(image));
  K_FAILS("-6 Not supported compression in IHead file", [&] {
    KRef<KBuffer> file;
    return KImageSaveToMemory(image, nullptr, image->info, 0, file.Out());
  }());
}

TEST(IHeadTest, FillsUpRowsAsTheHeaderSays) {
  std::string file = Save(NoiseImage(kpfGrayscale8U, 13, 7));
  Put(file, 162, "32");  // alignment, and the unit of the machine that wrote it
  Put(file, 170, "32");
  KRef<KImage> image, copy;
  K_OK(Read(file, image));  // the rows aren't filled up, whatever the header says
  const Bytes pixels = PixelsOf(image);
  EXPECT_EQ(std::memcmp(pixels.data(), &file[296], pixels.size()), 0);

  const std::string padded = Save(image);
  EXPECT_EQ(padded.size(), 296u + 7 * 16);
  K_OK(Read(padded, copy));
  EXPECT_EQ(PixelsOf(copy), pixels);
}

TEST(IHeadTest, ReadsHeadersWithGaps) {
  std::string file = Save(NoiseImage(kpfGrayscale8U, 13, 7));
  for (const KSizeType offset : {138, 146, 154, 162, 170, 180, 188, 280, 288}) Put(file, offset, "");
  KRef<KImage> image;
  K_OK(Read(file, image));
  const IHeadHeader& header = InfoOf(image->info)->header;
  EXPECT_EQ(header.alignment, 8u);
  EXPECT_EQ(header.unitSize, 8u);
  EXPECT_EQ(header.whitePixel, 255u);
  Put(file, 162, "0");
  K_OK(Read(file, image));
  EXPECT_EQ(image->height, 7u);
}

TEST(IHeadTest, RefusesWhatItDoesNotRead) {
  const struct {
    KSizeType offset;
    const char* text;
    const char* failure;
  } cases[] = {
      {114, "", "-29 No short value found in IHead file"},
      {122, "7x", "-29 Invalid short value in IHead file"},
      {122, "-7", "-29 Invalid short value in IHead file"},
      {196, "Y", "-29 Invalid boolean value in IHead file"},
      {114, "0", "-29 File or stream format is invalid"},
      {122, "9999999", "-15 Unexpected end of stream"},
      {130, "3", "-6 Not supported depth in IHead file"},
      {146, "2", "-6 Not supported compression in IHead file"},
      {146, "5", "-6 Not supported compression in IHead file"},
      {162, "12", "-6 Bit-level alignment is not supported in IHead file"},
      {178, "1", "-6 Reverse byte order is not supported in IHead file"},
      {197, "1", "-6 Column-major order is not supported in IHead file"},
      {198, "1", "-6 Bottom-to-top order is not supported in IHead file"},
      {199, "1", "-6 Right-to-left order is not supported in IHead file"},
  };
  const std::string sound = Save(NoiseImage(kpfGrayscale8U, 13, 7));
  for (const auto& c : cases) {
    std::string file = sound;
    Put(file, c.offset, c.text, c.offset >= 196 || c.offset == 178 ? 1 : 8);
    KRef<KImage> image;
    K_FAILS(c.failure, Read(file, image));
  }

  KRef<KImageReader> reader;
  KRef<KImageInfo> info;
  std::string packed = sound;
  Put(packed, 146, "7");  // no bar to reading the header
  K_OK(KImageFormatCreateReaderFromMemory(nullptr, packed.data(), packed.size(), 0, reader.Out()));
  K_OK(KImageReaderReadInfo(reader, 0, info.Out()));
  EXPECT_EQ(InfoOf(info)->header.compression, IHeadCompression::Wsq);
}

TEST(IHeadTest, RefusesDamagedLosslessPixels) {
  const std::string sound = SampleFile("lossless5.pct");
  const struct {
    KSizeType offset;
    char value;
    const char* failure;
  } cases[] = {
      {296, 9, "-29 File or stream format is invalid"},        // the table's length
      {296 + 4, 11, "-29 File or stream format is invalid"},   // codes without symbols
      {296 + 15, 17, "-29 File or stream format is invalid"},  // more bits than there can be
      {296 + 21, 8, "-10 Invalid argument"},                   // the predictor
  };
  KRef<KImage> image;
  for (const auto& c : cases) {
    std::string file = sound;
    file[c.offset] = c.value;
    K_FAILS(c.failure, Read(file, image));
  }
  K_FAILS("-29 File or stream format is invalid", Read(sound.substr(0, sound.size() - 9), image));
}

TEST(IHeadTest, ChecksWhatItIsToWrite) {
  KRef<KBuffer> file;
  constexpr KPixelFormat twoChannels8U{0x00302000};
  K_FAILS("-6 IHead format does not support images with undefined pixel type",
          KImageSaveToMemory(NoiseImage(twoChannels8U, 2, 2), IHead(), nullptr, 0, file.Out()));
  K_FAILS("-6 IHead format does not support images with dimensions greater than 9999999",
          KImageSaveToMemory(NoiseImage(kpfGrayscale1U, 10000000, 1), IHead(), nullptr, 0, file.Out()));
  const KRef<KImage> image = NoiseImage(kpfGrayscale8U, 2, 2);
  KRef<KImageInfo> info;
  K_OK(KImageFormatCreateInfo(IHead(), image, 0, info.Out()));
  K_OK(IHeadInfoSetParent(InfoOf(info), std::string(80, 'x')));
  K_FAILS("-10 hValue length is greater then maximal IHead buffer size (hValue)",
          KImageSaveToMemory(image, IHead(), info, 0, file.Out()));
}
