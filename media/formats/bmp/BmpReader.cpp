#include "media/formats/bmp/BmpReader.h"

#include "core/object/KType.h"
#include "core/services/streams/KMemoryStream.h"
#include "media/formats/KPixelLength.h"
#include "media/formats/KResolution.h"
#include "media/formats/bmp/BmpInfo.h"
#include "media/formats/bmp/BmpPixels.h"

K_OBJECT_TYPE(BmpReader, KImageReader, .upperName = u"BMP_Reader")

// No memory for pixels that the stream doesn't have. A file may leave out pixels, by runs or by a side of 0,
// so that a small one may well hold a large image; but not one beyond all measure.
static KResult CheckLength(HKStream hStream, const BmpHeader& header, KUInt32 width, KUInt32 height,
                           bool hasAllPixels) {
  const KUInt64 bitsPerRow = KUInt64(width) * header.bitsPerPixel;
  if (hasAllPixels) return KCheckPixelLength(hStream, (height - 1) * header.stride + (bitsPerRow + 7) / 8, 1);
  constexpr KUInt64 alwaysAllowed = 1 << 26, longestRun = 255;
  const KUInt64 size = (bitsPerRow + 31) / 32 * 4 * height;
  return size > alwaysAllowed ? KCheckPixelLength(hStream, size, longestRun) : KResult(0);
}

// Without a reader, the pixels stay black.
static KResult ReadImage(HKBinaryReader hReader, const BmpInfo& info, HKImage* phImage) {
  const BmpHeader& header = info.header;
  const KUInt32 width = std::max(info.width, 1u), height = std::max(info.height, 1u);
  const bool hasPixels = hReader && info.width > 0 && info.height > 0,
             hasAllPixels = hasPixels && header.HasAllPixels();
  if (hReader) K_TRY(CheckLength(hReader->stream, header, width, height, hasAllPixels));
  KPixelFormat pixelFormat;
  K_TRY(header.GetPixelFormat(&pixelFormat));
  KRef<KImage> image;
  K_TRY(hasAllPixels ? KImageCreateUnwritten(pixelFormat, width, height, 0, image.Out())
                     : KImageCreate(pixelFormat, width, height, 0, 0, image.Out()));
  image->horzResolution = KPixelsPerInch(header.horzResolution);
  image->vertResolution = KPixelsPerInch(header.vertResolution);
  if (hasPixels) K_TRY(BmpReadPixels(hReader, header, image));
  *phImage = image.Detach();
  return 0;
}

KResult BmpReader::Open(KUInt32) {
  return KBinaryReaderCreate(stream, KByteOrder::LittleEndian, reader.Out());
}

KResult BmpReader::ReadFrame(KUInt32, HKImageInfo hInfo, HKImage* phImage, KBoolean* pRead) {
  K_NOT_NULL(hInfo);
  const auto hBmpInfo = static_cast<HBmpInfo>(hInfo);
  K_TRY(hBmpInfo->header.ReadFile(reader, &hInfo->width, &hInfo->height));
  *pRead = true;
  if (!phImage) return 0;
  if (const KUInt32 offset = hBmpInfo->header.offsetToBits) {
    if (startPosition > std::numeric_limits<KInt64>::max() - offset) return KErrorReportW(keOverflow);
    K_TRY(KBinaryReaderSetPosition(reader, startPosition + offset));
  }
  return ReadImage(reader, *hBmpInfo, phImage);
}

static KResult CreateMemoryReader(const void* pData, KSizeType size, HKBinaryReader* phReader) {
  KRef<KMemoryStream> stream;
  K_TRY(
      KMemoryStreamCreateFromMemory(const_cast<void*>(pData), size, KFileAccess::Read, false, stream.Out()));
  return KBinaryReaderCreate(stream, KByteOrder::LittleEndian, phReader);
}

KResult KImageCreateFromBitmapInfo(const void* pBitmapInfo, KSizeType bitmapInfoSize, const void* pBits,
                                   KSizeType bitsSize, KUInt32, HKImage* phImage) {
  K_NOT_NULL(pBitmapInfo);
  if (bitsSize > 0) K_NOT_NULL(pBits);
  K_NOT_NULL(phImage);
  KRef<KBinaryReader> reader;
  KRef<BmpInfo> info;
  K_TRY(CreateMemoryReader(pBitmapInfo, bitmapInfoSize, reader.Out()));
  K_TRY(KCreate(info.Out()));
  info->header.version = BmpVersion::Two;  // an information header
  K_TRY(info->header.ReadInformation(reader, &info->width, &info->height));
  reader = nullptr;
  if (pBits) K_TRY(CreateMemoryReader(pBits, bitsSize, reader.Out()));
  KRef<KImage> image;
  K_TRY(ReadImage(reader, *info, image.Out()));
  image->info = info;
  *phImage = image.Detach();
  return 0;
}
