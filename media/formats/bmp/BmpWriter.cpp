#include "media/formats/bmp/BmpWriter.h"

#include <cstring>

#include "core/object/KType.h"
#include "core/services/streams/KBinaryWriter.h"
#include "media/formats/KResolution.h"
#include "media/formats/bmp/BmpInfo.h"
#include "media/image/KImageRows.h"

K_OBJECT_TYPE(BmpWriter, KImageWriter, .upperName = u"BMP_Writer")

KResult BmpWriter::Begin(KUInt32) { return 0; }
KResult BmpWriter::PrepareFrame(HKImage hImage, HKImageInfo, KUInt32) { return BmpCheckImage(hImage); }

namespace {

KResult WriteHeaders(HKStream hStream, const BmpHeader& header, const KImage& image, const KImageRows& rows,
                     KSizeType stride) {
  const bool isMasked = header.bitsPerPixel == 16 || header.bitsPerPixel == 32;
  const bool hasBitFields = isMasked && !header.HasUsualMasks();
  const bool isLong = header.alphaMask != 0 || (hasBitFields && rows.paletteLength > 0);
  const KUInt32 headerSize = isLong ? 108 : 40, maskSize = hasBitFields && !isLong ? 12 : 0;
  const KUInt32 offset = 14 + headerSize + maskSize + 4 * rows.paletteLength;
  if (stride > (K_UINT_MAX - offset) / image.height) return KErrorReportW(keOverflow);
  const auto resolution = [&](KSingle value) {
    return image.resolutionIsAspectRatio ? 0 : KPixelsPerMeter(value, K_INT_MAX);
  };

  KUInt8 bytes[14 + 108 + 4 * 256], *p = bytes;
  const auto put = [&p](auto... values) {
    ((std::memcpy(p, &values, sizeof values), p += sizeof values), ...);
  };
  put('B', 'M', KUInt32(offset + stride * image.height), 0u, offset);
  put(headerSize, image.width, header.recording == BmpRecording::TopDown ? 0 - image.height : image.height);
  put(KUInt16(1), KUInt16(header.bitsPerPixel), hasBitFields ? 3u : 0u, 0u);
  put(resolution(image.horzResolution), resolution(image.vertResolution), rows.paletteLength, 0u);
  if (hasBitFields || isLong) put(header.redMask, header.greenMask, header.blueMask);
  if (isLong) {
    put(header.alphaMask, 0x57696E20u);  // "Win "
    put(0u, 0u, 0u, 0u, 0u, 0u, 0u, 0u, 0u, 0u, 0u,
        0u);  // endpoints and gammas, which the colour space knows
  }
  const auto colors = KBufferBytes(rows.palette);
  for (KSizeType i = 0; i < colors.size(); i += 3) put(colors[i + 2], colors[i + 1], colors[i], KUInt8(0));
  return hStream->Write(bytes, p - bytes);
}

// Puts the channels of a row together, as the masks say.
class Packer {
 public:
  Packer(const BmpMasks& masks, KPixelFormat pixelFormat)
      : channels{masks.red, masks.green, masks.blue, masks.alpha},
        count(KSampleFormatGetChannelCount(pixelFormat)),
        bits(KSampleFormatGetBitsPerChannel(pixelFormat)) {}

  void Pack(const KUInt8* pSrc, KUInt32 width, KUInt8* pDst, KSizeType pixelSize) const {
    for (KUInt32 x = 0; x < width; x++, pDst += pixelSize) {
      KUInt32 pixel = 0;
      for (KInt32 i = 0; i < count; i++, pSrc += bits / 8) {
        KUInt16 value = 0;
        std::memcpy(&value, pSrc, bits / 8);
        if (i == 3) value ^= (1 << bits) - 1;  // files have the alpha channel inverted
        if (channels[i].width > 0) pixel |= KUInt32(value) >> (bits - channels[i].width) << channels[i].shift;
      }
      std::memcpy(pDst, &pixel, pixelSize);
    }
  }

 private:
  BmpMask channels[4];
  KInt32 count, bits;
};

}  // namespace

KResult BmpWriter::WriteFrame(HKImage hImage, HKImageInfo hInfo, KUInt32) {
  K_NOT_NULL(hInfo);
  const BmpHeader& header = static_cast<HBmpInfo>(hInfo)->header;
  KPixelFormat pixelFormat;
  K_TRY(header.GetPixelFormat(&pixelFormat));
  BmpMasks masks;
  K_TRY(header.GetMasks(&masks));
  const Packer packer(masks, pixelFormat);
  KImageRows rows;
  K_TRY(rows.Init(hImage, pixelFormat, header.bitsPerPixel == 24));
  KSizeType stride;
  K_TRY(KPixelFormatCalcRowSizeFromBits(KUInt32(header.bitsPerPixel), hImage->width, 4, &stride));
  K_TRY(WriteHeaders(stream, header, *hImage, rows, stride));

  KRef<KBuffer> fileRow;
  K_TRY(KBufferCreate(stride, fileRow.Out()));
  KUInt8* pFileRow = KBufferBytes(fileRow).data();
  std::memset(pFileRow, 0, stride);
  K_TRY(rows.Start(header.recording == BmpRecording::BottomUp));
  for (KUInt32 y = 0; y < hImage->height; y++) {
    const KUInt8* pRow;
    K_TRY(rows.Next(&pRow));
    if (header.bitsPerPixel == 16 || header.bitsPerPixel == 32)
      packer.Pack(pRow, hImage->width, pFileRow, header.bitsPerPixel / 8);
    else
      std::memcpy(pFileRow, pRow, rows.size);
    K_TRY(stream->Write(pFileRow, stride));
  }
  return 0;
}
