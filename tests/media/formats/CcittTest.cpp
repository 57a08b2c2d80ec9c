#include "core/services/streams/KMemoryStream.h"
#include "media/formats/ccitt/CcittDecoder.h"
#include "media/formats/ccitt/CcittEncoder.h"
#include "tests/media/image/Images.h"

namespace {

KRef<KBuffer> BufferOf(const Bytes& bytes) {
  KRef<KBuffer> buffer;
  EXPECT_EQ(KBufferCreate(bytes.size(), buffer.Out()), 0);
  std::ranges::copy(bytes, KBufferBytes(buffer).begin());
  return buffer;
}

Bytes Encoded(HKBuffer hPixels, KUInt32 width, KSizeType rowSize) {
  KRef<KMemoryStream> stream;
  EXPECT_EQ(KMemoryStreamCreate(stream.Out()), 0);
  EXPECT_PRED_FORMAT1(KTestSucceeded, CcittGroup4Encode(hPixels, width, rowSize, 0, stream));
  const KUInt8* p = KBufferBytes(stream->buffer).data();
  return {p, p + stream->length};
}

using Decode = decltype(CcittGroup3Decode);

Bytes Decoded(Decode& decode, const Bytes& data, KUInt32 width, KSizeType rowCount, KUInt32 options = 0) {
  const KSizeType rowSize = (width + 7) / 8;
  const KRef<KBuffer> pixels = BufferOf(Bytes(rowSize * rowCount, 0x55));
  EXPECT_PRED_FORMAT1(KTestSucceeded, decode(BufferOf(data), width, rowSize, options, pixels));
  const auto bytes = KBufferBytes(pixels);
  return {bytes.begin(), bytes.end()};
}

Bytes BitsOf(std::string_view digits) {  // "0110 1...", filled up with zeros
  Bytes bytes;
  KInt32 count = 0;
  for (const char digit : digits) {
    if (digit == ' ') continue;
    if (count % 8 == 0) bytes.push_back(0);
    bytes.back() |= (digit - '0') << (7 - count++ % 8);
  }
  return bytes;
}

}  // namespace

TEST(CcittTest, ReadsBackWhatItWrote) {
  std::mt19937 random(1);
  for (const KUInt32 width : {1, 7, 8, 63, 64, 65, 200, 1728, 9001})
    for (const KUInt32 run : {1, 5, 60, 3000}) {
      const KRef<KImage> image = NoiseImage(kpfGrayscale1U, width, 30);
      for (KUInt32 y = 0, shift = 0; y < 30; y++, shift = random() % 8)  // edges move little, or far
        for (KUInt32 x = 0; x < width; x++) {
          const bool isBlack = ((x + shift) / run % 2) ^ (random() % 50 == 0);
          KUInt8& byte = image->Row(y)[x / 8];
          byte = KUInt8((byte & ~(0x80 >> x % 8)) | (isBlack << 7 >> x % 8));
        }
      const KRef<KImage> read = NoiseImage(kpfGrayscale1U, width, 30);
      const Bytes data = Encoded(image->planes[0], width, image->stride);
      K_OK(CcittGroup4Decode(BufferOf(data), width, read->stride, 0, read->planes[0]));
      ASSERT_EQ(PixelsOf(read), PixelsOf(image)) << width << " " << run;
    }
}

TEST(CcittTest, EndsGroup4AsOtherReadersExpectIt) {
  EXPECT_EQ(Encoded(BufferOf({0}), 8, 1), (Bytes{0x80, 0x08, 0x00, 0x80}));
}

// Rows of 16 pixels: 4 white, 2 black, 10 white; then a change one pixel further right.
constexpr char first[] = "1011 11 00111", second[] = "1 011 1", endOfLine[] = "0000 0000 0001";

TEST(CcittTest, ReadsGroup3) {
  const std::string eol = endOfLine, oneRow = eol + first, fill = "0000 000" + eol;
  const Bytes rows{0x0C, 0, 0x0E, 0, 0, 0};
  EXPECT_EQ(Decoded(CcittGroup3Decode, BitsOf(oneRow + fill + "1011 10 1010 0"), 16, 3, ccittFillBits), rows);
  EXPECT_EQ(
      Decoded(CcittGroup3Decode, BitsOf(eol + "1" + first + eol + "0" + second), 16, 3, ccittTwoDimensional),
      rows);
  // What comes after a damaged row is read again from the next end of a line.
  EXPECT_EQ(Decoded(CcittGroup3Decode, BitsOf(eol + "1011 0000 0000 1111" + oneRow), 16, 2),
            (Bytes{0, 0, 0x0C, 0}));
}

TEST(CcittTest, CompletesDamagedRowsWithWhite) {
  const std::string row = "001 1011 11 1";  // the first one, beside white
  const std::pair<std::string, Bytes> cases[] = {
      {row + second, {0x0C, 0, 0x0E, 0, 0, 0}},
      {row, {0x0C, 0, 0, 0, 0, 0}},
      {row + "0000 0001" + row, {0x0C, 0, 0, 0, 0, 0}},                // no code
      {row + "001 1011 0000 0011 1" + second, {0x0C, 0, 0, 0, 0, 0}},  // black for 63 pixels
      {"", {0, 0, 0, 0, 0, 0}},
  };
  for (const auto& [data, rows] : cases)
    EXPECT_EQ(Decoded(CcittGroup4Decode, BitsOf(data), 16, 3), rows) << data;
}

TEST(CcittTest, WritesNoFurtherThanTheRow) {
  EXPECT_EQ(Decoded(CcittGroup4Decode, BitsOf("11"), 12, 2), (Bytes{0, 0x05, 0, 0x05}));
}

TEST(CcittTest, ChecksItsArguments) {
  const KRef<KBuffer> buffer = BufferOf(Bytes(4));
  K_FAILS("-10 Unsupported options", CcittGroup3Decode(buffer, 8, 1, ccittUncompressedMode, buffer));
  K_FAILS("-10 Unsupported options", CcittGroup4Decode(buffer, 8, 1, 1, buffer));
  K_FAILS("-11 pSrcBuffer is NULL (pSrcBuffer)", CcittGroup4Decode(nullptr, 8, 1, 0, buffer));
  K_FAILS("-11 pDstBuffer is NULL (pDstBuffer)", CcittGroup4Decode(buffer, 8, 1, 0, nullptr));
  K_FAILS("-10 rowSize is invalid (rowSize)", CcittGroup4Decode(buffer, 9, 1, 0, buffer));
  K_FAILS("-11 hOutputStream is NULL (hOutputStream)", CcittGroup4Encode(buffer, 8, 1, 0, nullptr));
}
