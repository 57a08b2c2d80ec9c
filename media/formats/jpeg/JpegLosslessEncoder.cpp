#include "media/formats/jpeg/JpegLosslessEncoder.h"

#include <bit>

#include "core/base/KFormat.h"
#include "media/formats/KBitWriter.h"
#include "media/formats/KPredictedPixels.h"
#include "media/formats/KResolution.h"
#include "media/formats/jpeg/JpegMarker.h"
#include "media/image/KImages.h"

namespace {

constexpr KInt32 predictor = 4;
constexpr KUInt32 maxNumber = 0xFFFF;

class Segment {
 public:
  explicit Segment(JpegMarker marker) : data{char(0xFF), char(marker), 0, 0} {}

  Segment& Byte(KInt32 value) {
    data += char(value);
    return *this;
  }
  Segment& Number(KUInt32 value) { return Byte(KUInt8(value >> 8)).Byte(KUInt8(value)); }
  Segment& Bytes(std::string_view bytes) {
    data += bytes;
    return *this;
  }
  KResult WriteTo(HKStream hStream) {
    const KSizeType length = data.size() - 2;  // without the marker
    data[2] = char(length >> 8);
    data[3] = char(length);
    return hStream->Write(data.data(), data.size());
  }

 private:
  std::string data;
};

KResult WriteJfif(HKStream hStream, KUInt32 xDensity, KUInt32 yDensity, bool isAspectRatio) {
  const bool isKnown = xDensity > 0 && yDensity > 0;
  return Segment(jmJfif)
      .Bytes({"JFIF", 5})
      .Number(0x0102)
      .Byte(isKnown && !isAspectRatio)
      .Number(isKnown ? xDensity : 0)
      .Number(isKnown ? yDensity : 0)
      .Number(0)  // no thumbnail
      .WriteTo(hStream);
}

KResult WriteDescription(HKStream hStream, const KImage& image, bool isGray) {
  const KUInt32 xDensity = KRoundResolution(image.horzResolution, maxNumber),
                yDensity = KRoundResolution(image.vertResolution, maxNumber);
  const bool hasPpi = xDensity > 0 && !image.resolutionIsAspectRatio;
  K_TRY(WriteJfif(hStream, xDensity, yDensity, image.resolutionIsAspectRatio));
  KRef<KString> comment;
  K_TRY(KStringFormatA(
      comment.Out(),
      "NIST_COM {I}\nPIX_WIDTH {I}\nPIX_HEIGHT {I}\nPIX_DEPTH {I}\nPPI {I}\nLOSSY 0\n{S}\n"
      "COMPRESSION JPEGL\nJPEGL_PREDICT {I}",
      isGray ? 9 : 11, image.width, image.height, isGray ? 8 : 24, hasPpi ? KInt32(xDensity) : -1,
      isGray ? "COLORSPACE GRAY" : "NUM_COMPONENTS 3\nHV_FACTORS 1,1:1,1:1,1\nINTERLEAVE 0", predictor));
  return Segment(jmComment).Bytes(KStringViewA(comment)).WriteTo(hStream);
}

KResult WriteFrame(HKStream hStream, const KImage& image, KInt32 channelCount) {
  Segment segment(jmLosslessFrame);
  segment.Byte(8).Number(image.height).Number(image.width).Byte(channelCount);
  for (KInt32 i = 0; i < channelCount; i++) segment.Byte(i).Byte(0x11).Byte(0);
  return segment.WriteTo(hStream);
}

// ---- Pixels ----

constexpr KInt32 maxDifference = 2 * 255;

struct DifferenceCode {  // the code for the number of bits, then the bits
  KUInt32 bits = 0;
  KInt32 size = 0;
};

KInt32 BitCountOf(KInt32 difference) { return std::bit_width(KUInt32(std::abs(difference))); }

template <class Use>
void ForEachDifference(const KImage& image, KInt32 channel, const Use& use) {
  const KPixelPrediction prediction = {.predictor = kPixelPredictors[predictor - 1],
                                       .step = KPixelFormatGetBytesPerPlanePixel(image.pixelFormat),
                                       .stride = KSSizeType(image.stride)};
  for (KUInt32 y = 0; y < image.height; y++) {
    const KUInt8* pPixel = image.Row(y) + channel;
    for (KUInt32 x = 0; x < image.width; x++, pPixel += prediction.step)
      use(*pPixel - prediction.Of(pPixel, x, y));
  }
}

KResult WriteScan(HKStream hStream, const KImage& image, KInt32 channel) {
  KUInt32 frequencies[16] = {};
  ForEachDifference(image, channel, [&](KInt32 difference) { frequencies[BitCountOf(difference)]++; });
  const KHuffmanTable table = KHuffmanTableFromFrequencies(frequencies);
  const auto codes = table.Codes();
  DifferenceCode differenceCodes[2 * maxDifference + 1];
  for (KInt32 difference = -maxDifference; difference <= maxDifference; difference++) {
    const KInt32 bitCount = BitCountOf(difference), bits = difference < 0 ? difference - 1 : difference;
    differenceCodes[difference + maxDifference] = {
        KUInt32(codes[bitCount].bits) << bitCount | (KUInt32(bits) & ((1u << bitCount) - 1)),
        codes[bitCount].length + bitCount};
  }

  K_TRY(Segment(jmHuffmanTables)
            .Byte(channel)
            .Bytes({reinterpret_cast<const char*>(table.counts.data()), table.counts.size()})
            .Bytes({reinterpret_cast<const char*>(table.symbols.data()), KSizeType(table.SymbolCount())})
            .WriteTo(hStream));
  K_TRY(Segment(jmStartOfScan)
            .Byte(1)
            .Byte(channel)
            .Byte(channel << 4)
            .Byte(predictor)
            .Number(0)
            .WriteTo(hStream));
  KBitWriter bits(hStream);
  ForEachDifference(image, channel, [&](KInt32 difference) {
    const DifferenceCode& code = differenceCodes[difference + maxDifference];
    bits.Write(code.bits, code.size);
  });
  return bits.Finish();
}

KResult WriteMarker(HKStream hStream, JpegMarker marker) {
  const KUInt8 bytes[] = {0xFF, marker};
  return hStream->Write(bytes, sizeof bytes);
}

}  // namespace

KResult JpegWriteLossless(HKStream hStream, HKImage hImage) {
  K_NOT_NULL(hStream);
  K_NOT_NULL(hImage);
  const KPixelType pixelType = KPixelFormatGetPixelType(hImage->pixelFormat);
  const bool isGray = pixelType == KPixelType::Grayscale;
  K_VALID(isGray || pixelType == KPixelType::Rgb, hImage);
  if (hImage->width > maxNumber || hImage->height > maxNumber)
    return KErrorReportW(keNotSupported, u"Not supported resolution");
  KRef<KImage> image;
  K_TRY(KImagesConvert(hImage, isGray ? kpfGrayscale8U : kpfRgb8U, nullptr, nullptr, image.Out()));
  const KInt32 channelCount = isGray ? 1 : 3;
  K_TRY(WriteMarker(hStream, jmStartOfImage));
  K_TRY(WriteDescription(hStream, *image, isGray));
  K_TRY(WriteFrame(hStream, *image, channelCount));
  for (KInt32 i = 0; i < channelCount; i++) K_TRY(WriteScan(hStream, *image, i));
  return WriteMarker(hStream, jmEndOfImage);
}
