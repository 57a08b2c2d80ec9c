#include "media/formats/bmp/BmpPixels.h"

#include <cstring>

#include "core/services/streams/KMemoryStream.h"
#include "media/formats/bmp/BmpRuns.h"
#include "media/image/KPixelFormatConversion.h"

namespace {

// Takes pixels of 16 and 32 bits apart, whatever the masks. The values of narrow channels are looked up.
class Splitter {
 public:
  Splitter(const BmpMasks& masks, KPixelFormat pixelFormat)
      : channels{masks.red, masks.green, masks.blue, masks.alpha},
        count(KSampleFormatGetChannelCount(pixelFormat)),
        isWide(KSampleFormatGetBitsPerChannel(pixelFormat) == 16) {
    for (KInt32 i = 0; i < count; i++)
      for (KUInt32 value = 0; !isWide && value <= channels[i].Max(); value++)
        table[i][value] = KUInt8((Scale(i, value) * 255 + 32767) / 65535);
  }

  void Split(const KUInt8* pSrc, KInt32 pixelSize, KUInt32 width, KUInt8* pDst) const {
    for (KUInt32 x = 0; x < width; x++, pSrc += pixelSize) {
      KUInt32 pixel = 0;
      std::memcpy(&pixel, pSrc, pixelSize);
      for (KInt32 i = 0; i < count; i++) {
        const KUInt32 value = KUInt64(pixel) >> channels[i].shift & channels[i].Max();
        if (isWide) {
          const KUInt16 wide = KUInt16(Scale(i, value));
          std::memcpy(pDst, &wide, sizeof wide);
          pDst += sizeof wide;
        } else {
          *pDst++ = table[i][value];
        }
      }
    }
  }

 private:
  KUInt32 Scale(KInt32 channel, KUInt32 value) const {  // to 16 bits; a channel without a mask is 0
    const KUInt64 max = channels[channel].Max();
    const KUInt32 scaled = max == 0 ? 0 : KUInt32((KUInt64(value) * 65535 + max / 2) / max);
    return channel == 3 ? 65535 - scaled : scaled;  // files have the alpha channel inverted
  }

  BmpMask channels[4];
  KInt32 count;
  bool isWide;
  KUInt8 table[4][256];
};

KUInt8* RowOf(const BmpHeader& header, const KImage& image, KUInt32 line) {
  return image.Row(header.recording == BmpRecording::BottomUp ? image.height - 1 - line : line);
}

KResult ReadLine(HKBinaryReader hReader, const BmpHeader& header, const KImage& image, KUInt32 line,
                 void* pBuffer) {
  const bool isLast = line + 1 == image.height;  // a file may end right after its pixels
  const KSizeType size = isLast ? (image.width * header.bitsPerPixel + 7) / 8 : header.stride;
  return KBinaryReaderReadBytes(hReader, pBuffer, size, true, nullptr);
}

KResult ReadIndices(HKBinaryReader hReader, const BmpHeader& header, HKImage hImage) {
  KRef<KBuffer> longRow;
  if (header.stride > hImage->stride) K_TRY(KBufferCreate(header.stride, longRow.Out()));
  for (KUInt32 line = 0; line < hImage->height; line++) {
    KUInt8* pRow = RowOf(header, *hImage, line);
    K_TRY(ReadLine(hReader, header, *hImage, line, longRow ? longRow->ptr : pRow));
    if (longRow) std::memcpy(pRow, longRow->ptr, hImage->stride);
  }
  return 0;
}

// The lines of a file, one after the other: where they stand in memory, or each in the same buffer.
struct Lines {
  void* pLine = nullptr;
  KSSizeType step = 0;
  KRef<KBuffer> buffer;  // NULL: the file is in memory

  KResult Init(HKBinaryReader hReader, const BmpHeader& header, const KImage& image) {
    const auto hMemory = dynamic_cast<HKMemoryStream>(HKStream(hReader->stream));
    const KSizeType size = (image.height - 1) * header.stride + image.width * header.bitsPerPixel / 8;
    if (hMemory && KInt64(size) <= hMemory->length - hMemory->position) {
      step = KSSizeType(header.stride);
      K_TRY(KMemoryStreamGetPositionPtr(hMemory, &pLine));
      return KBinaryReaderSeek(hReader, KInt64(size), KSeekOrigin::Current);
    }
    K_TRY(KBufferCreate(header.stride, buffer.Out()));
    pLine = buffer->ptr;
    return 0;
  }
};

// For lines in a layout that conversions know. NULL: the masks are unusual.
KResult CreateConversion(const BmpHeader& header, HKImage hImage, Lines& lines,
                         HKPixelFormatConversion* phConversion) {
  const bool hasUsualColors =
      header.redMask == 0xFF0000 && header.greenMask == 0xFF00 && header.blueMask == 0xFF;
  const bool hasUsualAlpha = header.alphaMask == 0 || header.alphaMask == 0xFF000000;
  if (header.bitsPerPixel != 24 && !(header.bitsPerPixel == 32 && hasUsualColors && hasUsualAlpha)) return 0;
  const bool isBottomUp = header.recording == BmpRecording::BottomUp;
  const KSSizeType stride = hImage->stride;
  void* pFirstRow = RowOf(header, *hImage, 0);
  return KPixelFormatConversionCreate(
      {.pixelFormat = hImage->pixelFormat, .arpPlanes = &pFirstRow, .stride = isBottomUp ? -stride : stride},
      {.pixelFormat = header.bitsPerPixel == 24 ? kpfRgb8U : kpfRgbA8U,
       .arpPlanes = &lines.pLine,
       .stride = lines.step,
       .reverse = true},
      hImage->width, phConversion);
}

KResult ReadColors(HKBinaryReader hReader, const BmpHeader& header, HKImage hImage) {
  Lines lines;
  K_TRY(lines.Init(hReader, header, *hImage));
  KRef<KPixelFormatConversion> conversion;
  K_TRY(CreateConversion(header, hImage, lines, conversion.Out()));
  BmpMasks masks;
  K_TRY(header.GetMasks(&masks));
  const Splitter splitter(masks, hImage->pixelFormat);
  const auto* pLine = static_cast<const KUInt8*>(lines.pLine);
  for (KUInt32 line = 0; line < hImage->height; line++, pLine += lines.step) {
    KUInt8* pRow = RowOf(header, *hImage, line);
    if (lines.buffer) K_TRY(ReadLine(hReader, header, *hImage, line, lines.pLine));
    if (!conversion) {
      splitter.Split(pLine, KInt32(header.bitsPerPixel / 8), hImage->width, pRow);
      continue;
    }
    K_TRY(conversion->ConvertRow());
    if (hImage->pixelFormat == kpfRgbA8U)  // files have the alpha channel inverted
      for (KUInt32 x = 0; x < hImage->width; x++) pRow[4 * x + 3] ^= 0xFF;
  }
  return 0;
}

KResult SetPalette(const BmpHeader& header, HKImage hImage) {
  if (!header.palette || !KSampleFormatIsIndexed(hImage->pixelFormat)) return 0;
  const KUInt8* pEntry = KBufferBytes(header.palette).data();
  KUInt8 colors[256 * 3], *pColor = colors;
  for (KUInt32 i = 0; i < header.colorsUsed; i++, pEntry += header.PaletteEntrySize())
    for (int channel = 2; channel >= 0; channel--) *pColor++ = pEntry[channel];
  return KImageSetPaletteFromMemory(hImage, colors, header.colorsUsed * 3, KInt32(header.colorsUsed));
}

}  // namespace

KResult BmpReadPixels(HKBinaryReader hReader, const BmpHeader& header, HKImage hImage) {
  K_TRY(SetPalette(header, hImage));
  switch (header.compression) {
    case BmpCompression::Uncompressed:
    case BmpCompression::BitFields:
      return KSampleFormatIsIndexed(hImage->pixelFormat) ? ReadIndices(hReader, header, hImage)
                                                         : ReadColors(hReader, header, hImage);
    case BmpCompression::Rle4:
    case BmpCompression::Rle8:
    case BmpCompression::Rle24:
      return BmpReadRuns(hReader, header, hImage);
    default:
      return KErrorReportW(keNotImplemented);
  }
}
