#include <cstring>

#include "media/formats/bmp/BmpInfo.h"
#include "media/formats/bmp/BmpReader.h"
#include "tests/media/formats/FormatTest.h"

namespace {

KRef<KImageFormat> Bmp() {
  KRef<KImageFormat> format;
  EXPECT_EQ(KImageFormatGetBmp(format.Out()), 0);
  return format;
}

BmpHeader& HeaderOf(HKImageInfo hInfo) { return static_cast<HBmpInfo>(hInfo)->header; }

void Append(Bytes& bytes, std::initializer_list<KUInt32> values) {
  for (const KUInt32 value : values)
    for (int shift = 0; shift < 32; shift += 8) bytes.push_back(KUInt8(value >> shift));
}

struct File {  // with the header of 40 bytes
  KInt32 width = 2, height = 1;
  KUInt32 bitsPerPixel = 8, compression = 0, colorsUsed = 0;
  std::vector<KUInt32> masks = {};
  Bytes pixels = {};
  KUInt32 headerSize = 40;

  Bytes Make() const {
    const KUInt32 colorCount = bitsPerPixel < 16 && colorsUsed == 0 ? 1 << bitsPerPixel : colorsUsed;
    const KUInt32 offset = KUInt32(14 + headerSize + 4 * masks.size() + 4 * colorCount);
    Bytes bytes{'B', 'M'};
    Append(bytes, {KUInt32(offset + pixels.size()), 0, offset, headerSize, KUInt32(width), KUInt32(height),
                   1 | bitsPerPixel << 16, compression, KUInt32(pixels.size()), 19685, 19685, colorsUsed, 0});
    for (const KUInt32 mask : masks) Append(bytes, {mask});
    for (KUInt32 i = 0; i < colorCount; i++) Append(bytes, {i * 0x010101});
    bytes.insert(bytes.end(), pixels.begin(), pixels.end());
    return bytes;
  }
};

KResult Read(const Bytes& file, KRef<KImage>& image) {
  return KImageCreateFromMemory(file.data(), file.size(), Bmp(), 0, nullptr, image.Out());
}

Bytes Row(const KImage& image, KUInt32 y) {
  const KSizeType size = image.width * KPixelFormatGetBytesPerPlanePixel(image.pixelFormat);
  return {image.Row(y), image.Row(y) + size};
}

}  // namespace

TEST(BmpTest, ReadsFilesOfOtherPrograms) {
  const KSample samples[] = {
      {"palette1.bmp", kpfRgb8UIndexed1, 2},
      {"palette4.bmp", kpfRgb8UIndexed4, 16},
      {"palette8.bmp", kpfRgb8UIndexed8, 256},
      {"os2.bmp", kpfRgb8UIndexed4, 16},
      {"rle8.bmp", kpfRgb8UIndexed8, 16},
      {"rgb16.bmp", kpfRgb8U, 256, 8},
      {"rgb24.bmp", kpfRgb8U, 256},
  };
  for (const KSample& sample : samples) KTestSample(sample);
}

TEST(BmpTest, ReadsWhatItWrote) {
  constexpr KPixelFormat grayA8U{0x00302101};
  const std::pair<KPixelFormat, KPixelFormat> cases[] = {
      {kpfGrayscale1U, kpfRgb8UIndexed1},
      {kpfGrayscale2U, kpfRgb8UIndexed4},
      {kpfGrayscale8U, kpfRgb8UIndexed8},
      {kpfGrayscale16U, kpfRgb8UIndexed8},
      {kpfRgb8UIndexed2, kpfRgb8UIndexed4},
      {kpfRgb8UIndexed8, kpfRgb8UIndexed8},
      {kpfRgb8U, kpfRgb8U},
      {kpfRgb16U, kpfRgb8U},
      {kpfRgbA8U, kpfRgbA8U},
      {grayA8U, kpfRgbA8U},
  };
  for (const auto& [pixelFormat, expectedFormat] : cases)
    for (const auto recording : {BmpRecording::BottomUp, BmpRecording::TopDown}) {
      const KRef<KImage> image = NoiseImage(pixelFormat, 21, 9);
      KRef<KImageInfo> info;
      K_OK(KImageFormatCreateInfo(Bmp(), image, 0, info.Out()));
      HeaderOf(info).recording = recording;
      const KRef<KImage> read = KTestSavedAndRead(image, Bmp(), info);
      ASSERT_NE(read, nullptr);
      EXPECT_EQ(read->pixelFormat, expectedFormat) << std::hex << pixelFormat;
      EXPECT_EQ(HeaderOf(read->info).recording, recording);
      KRef<KImage> expected, colors;
      K_OK(KImageCreateFromImage(kpfRgbA8U, 0, image, 0, expected.Out()));
      K_OK(KImageCreateFromImage(kpfRgbA8U, 0, read, 0, colors.Out()));
      EXPECT_EQ(PixelsOf(colors), PixelsOf(expected)) << std::hex << pixelFormat;
    }
}

TEST(BmpTest, WritesAScannersFrameAsClientsExpectIt) {
  const KRef<KImage> image = NoiseImage(kpfGrayscale8U, 5, 2);
  image->horzResolution = image->vertResolution = 500;
  KRef<KBuffer> buffer;
  K_OK(KImageSaveToMemory(image, Bmp(), nullptr, 0, buffer.Out()));
  Bytes expected = File{.width = 5, .height = 2, .colorsUsed = 256}.Make();
  for (const KUInt32 y : {1, 0}) {
    const Bytes row = Row(*image, y);
    expected.insert(expected.end(), row.begin(), row.end());
    expected.insert(expected.end(), 3, 0);
  }
  expected[2] += 16;  // the file's size
  const auto bytes = KBufferBytes(buffer);
  EXPECT_EQ(Bytes(bytes.begin(), bytes.end()), expected);
}

TEST(BmpTest, SplitsPixelsByTheirMasks) {
  struct Case {
    KUInt32 bitsPerPixel;
    std::vector<KUInt32> masks;
    Bytes pixels, expected;  // of a row of two
    KPixelFormat pixelFormat = kpfRgb8U;
  };
  const Case cases[] = {
      {16, {}, {0x00, 0x7C, 0x10, 0x02}, {255, 0, 0, 0, 132, 132}},                   // 5-5-5
      {16, {0xF800, 0x7E0, 0x1F}, {0x00, 0xF8, 0xE0, 0x07}, {255, 0, 0, 0, 255, 0}},  // 5-6-5
      {32, {}, {1, 2, 3, 9, 4, 5, 6, 9}, {3, 2, 1, 6, 5, 4}},
      {32, {0xFF, 0xFF00, 0}, {1, 2, 3, 9, 4, 5, 6, 9}, {1, 2, 0, 4, 5, 0}},  // a channel that isn't there
      {32,
       {0x3FF, 0xFFC00, 0x3FF00000},
       {0xFF, 0x03, 0, 0, 0, 0, 0xF0, 0x3F},
       {0xFF, 0xFF, 0, 0, 0, 0, 0, 0, 0, 0, 0xFF, 0xFF},
       kpfRgb16U},
  };
  for (const Case& c : cases) {
    KRef<KImage> image;
    K_OK(Read(File{.bitsPerPixel = c.bitsPerPixel,
                   .compression = c.masks.empty() ? 0u : 3u,
                   .masks = c.masks,
                   .pixels = c.pixels}
                  .Make(),
              image));
    EXPECT_EQ(image->pixelFormat, c.pixelFormat) << &c - cases;
    EXPECT_EQ(Row(*image, 0), c.expected) << &c - cases;
  }
}

TEST(BmpTest, StoresAlphaInverted) {
  const KRef<KImage> image = NoiseImage(kpfRgbA8U, 1, 1);
  std::memcpy(image->Row(0), "\1\2\3\xFF", 4);
  KRef<KBuffer> buffer;
  K_OK(KImageSaveToMemory(image, Bmp(), nullptr, 0, buffer.Out()));
  const auto bytes = KBufferBytes(buffer);
  ASSERT_EQ(bytes.size(), 122u + 4);
  EXPECT_EQ(Bytes(bytes.end() - 4, bytes.end()), (Bytes{3, 2, 1, 0}));
  EXPECT_EQ(Row(*KTestSavedAndRead(image, Bmp()), 0), (Bytes{1, 2, 3, 255}));
}

TEST(BmpTest, WritesPixelsWithTheMasksOfTheInfo) {
  KRef<KImage> image;
  const Bytes file = File{
      .bitsPerPixel = 16,
      .compression = 3,
      .masks = {0xF800, 0x7E0, 0x1F},
      .pixels = {0x34, 0x12, 0x78,
                 0x56}}.Make();
  K_OK(Read(file, image));
  KRef<KBuffer> buffer;
  K_OK(KImageSaveToMemory(image, nullptr, nullptr, 0, buffer.Out()));
  const auto bytes = KBufferBytes(buffer);
  EXPECT_EQ(Bytes(bytes.end() - 4, bytes.end()), (Bytes{0x34, 0x12, 0x78, 0x56}));
  EXPECT_EQ(bytes.size(), file.size());
}

TEST(BmpTest, DecodesRuns) {
  struct Case {
    KUInt32 bitsPerPixel, compression;
    Bytes data;
    std::vector<Bytes> rows;  // of three pixels, the upper one first
  };
  const Case cases[] = {
      {8, 1, {3, 7, 0, 0, 1, 8, 2, 9, 0, 1}, {{8, 9, 9}, {7, 7, 7}}},
      {8, 1, {0, 3, 1, 2, 3, 0, 0, 0, 3, 5}, {{5, 5, 5}, {1, 2, 3}}},  // literal, with its pad; no end
      {8, 1, {1, 4, 0, 2, 1, 1, 1, 6, 0, 1}, {{0, 0, 6}, {4, 0, 0}}},  // a move
      {8, 1, {4, 7, 0, 0, 3, 5, 0, 1}, {{5, 5, 5}, {7, 7, 7}}},        // the padding counts, once
      {8, 1, {255, 7}, {{7, 7, 7}, {7, 7, 7}}},
      {4, 2, {3, 0x12, 0, 0, 0, 3, 0x34, 0x50, 0, 1}, {{0x34, 0x50}, {0x12, 0x10}}},
  };
  for (const Case& c : cases) {
    KRef<KImage> image;
    K_OK(Read(File{.width = 3,
                   .height = 2,
                   .bitsPerPixel = c.bitsPerPixel,
                   .compression = c.compression,
                   .pixels = c.data}
                  .Make(),
              image));
    for (KUInt32 y = 0; y < 2; y++)
      EXPECT_EQ(Bytes(image->Row(y), image->Row(y) + c.rows[y].size()), c.rows[y]) << &c - cases;
  }
}

TEST(BmpTest, RefusesHeadersThatContradictThemselves) {
  const std::pair<File, const char*> cases[] = {
      {{.width = -1}, "-29 BMP width is less than zero"},
      {{.height = std::numeric_limits<KInt32>::min()}, "-8 Overflow occurred"},
      {{.headerSize = 13}, "-29 Invalid BMP header size"},
      {{.compression = 6}, "-29 Invalid BMP compression value"},
      {{.bitsPerPixel = 16, .compression = 1}, "-29 Invalid BMP bits per pixel and compression combination"},
      {{.compression = 1}, "-29 Compressed BMP image size is zero"},
      {{.colorsUsed = 300}, "-29 BMP colors used is greater than maximal palette length"},
      {{.bitsPerPixel = 24, .colorsUsed = 300}, "-29 BMP colors used is greater than 256"},
      {{.bitsPerPixel = 32, .compression = 3, .masks = {0x0F0F, 0, 0}}, "-29 BMP mask is not continious"},
      {{.bitsPerPixel = 32, .compression = 3, .masks = {0xFF00, 0x0FF0, 0}}, "-29 BMP masks overlap"},
      {{.bitsPerPixel = 16, .compression = 3, .masks = {0x1F0000, 0, 0}},
       "-29 BMP masks use more than two bytes"},
      {{.width = K_INT_MAX, .height = K_INT_MAX}, "-8 Overflow occurred"},
      {{.width = 60000, .height = 60000}, "-15 Unexpected end of stream"},  // and no memory for them
      {{.compression = 5, .pixels = {1}}, "-5 Operation is not implemented"},
  };
  for (const auto& [file, failure] : cases) {
    KRef<KImage> image;
    K_FAILS(failure, Read(file.Make(), image));
    EXPECT_EQ(image, nullptr);
  }
}

TEST(BmpTest, NeedsNoPaddingAfterTheLastRow) {
  KRef<KImage> image;
  K_OK(Read(File{.width = 3, .height = -2, .pixels = {1, 2, 3, 0, 4, 5, 6}}.Make(), image));
  EXPECT_EQ(Row(*image, 1), (Bytes{4, 5, 6}));
  EXPECT_EQ(image->horzResolution, 500);
}

TEST(BmpTest, TakesASideOfZeroForOne) {
  KRef<KImage> image;
  K_OK(Read(File{.width = 0, .height = 0, .bitsPerPixel = 24}.Make(), image));
  EXPECT_EQ(Row(*image, 0), (Bytes{0, 0, 0}));
  for (const auto& [width, height] : {std::pair(K_INT_MAX, 0), {0, K_INT_MAX}})
    K_FAILS("-15 Unexpected end of stream",
            Read(File{.width = width, .height = height, .bitsPerPixel = 24}.Make(), image));
}

TEST(BmpTest, KeepsColorTablesToIndexedImages) {
  KRef<KImage> image;
  K_OK(Read(File{.width = 1, .bitsPerPixel = 24, .colorsUsed = 2, .pixels = {1, 2, 3, 0}}.Make(), image));
  EXPECT_EQ(Row(*image, 0), (Bytes{3, 2, 1}));
}

TEST(BmpTest, ReadsBitmapsInMemory) {
  const Bytes file = File{.width = 3, .height = 1, .pixels = {1, 2, 3, 0}}.Make();
  const KUInt8* pInfo = file.data() + 14;
  KRef<KImage> image;
  K_OK(KImageCreateFromBitmapInfo(pInfo, file.size() - 18, file.data() + file.size() - 4, 4, 0, image.Out()));
  EXPECT_EQ(Row(*image, 0), (Bytes{1, 2, 3}));
  EXPECT_EQ(HeaderOf(image->info).headerSize, 40u);
  K_OK(KImageCreateFromBitmapInfo(pInfo, file.size() - 18, nullptr, 0, 0, image.Out()));
  EXPECT_EQ(Row(*image, 0), (Bytes{0, 0, 0}));
  K_FAILS("-15 Unexpected end of stream", KImageCreateFromBitmapInfo(pInfo, 40, nullptr, 0, 0, image.Out()));
}
