#include "standards/ansinist/pictures/ANImageData.h"

#include <algorithm>

#include "core/base/KBytes.h"
#include "core/services/streams/KMemoryStream.h"
#include "media/formats/KPixelLength.h"
#include "media/formats/ccitt/CcittDecoder.h"
#include "media/formats/ccitt/CcittEncoder.h"
#include "media/image/KImageCopy.h"
#include "standards/iso/common/BdifImageCoding.h"
#include "standards/iso/common/BdifRawPixels.h"

namespace {

KResult SetResolution(KSingle horz, KSingle vert, KBoolean isAspectRatio, HKImage hImage) {
  K_TRY(KImageSetHorzResolution(hImage, horz));
  K_TRY(KImageSetVertResolution(hImage, vert));
  return KImageSetResolutionIsAspectRatio(hImage, isAspectRatio);
}

// ---- One bit a pixel ----

// What fills up the last byte of a row is 0 on both sides.
KResult InvertRows(const KUInt8* pFrom, KSizeType fromStride, KUInt8* pTo, KSizeType toStride, KUInt32 width,
                   KUInt32 height) {
  const KInt32 size = KInt32((width + 7) / 8);
  const KUInt8 lastMask = KUInt8(0xFF << (KUInt32(size) * 8 - width));
  for (; height > 0; height--, pFrom += fromStride, pTo += toStride) {
    K_TRY(KBytesInvert(pTo, pFrom, size));
    pTo[size - 1] &= lastMask;
  }
  return 0;
}

KResult DecodeTiff(HKBuffer hData, KUInt32 flags, HKImage* phImage) {
  KRef<KImage> image;
  K_TRY(BdifImageDecode(hData, {KImageFormatGetTiff}, flags, image.Out()));
  if (image->pixelFormat != kpfGrayscale1U)
    return KErrorReportW(keFormat, u"Facsimile encoded TIFF image format is invalid");
  *phImage = image.Detach();
  return 0;
}

KResult DecodeFacsimile(HKBuffer hData, KUInt32 width, KUInt32 height, HKImage* phImage) {
  const KSizeType maxHeight = 8 * KBufferBytes(hData).size();  // a row takes a bit at least
  if (height > maxHeight) return KErrorReportW(keFormat, u"Facsimile encoded image data is too short");
  KRef<KImage> image;
  K_TRY(KCheckBlankLength(KBufferBytes(hData).size(), (KUInt64(width) + 7) / 8 * height));
  K_TRY(KImageCreate(kpfGrayscale1U, width, height, 0, 0, image.Out()));
  K_TRY(CcittGroup4Decode(hData, width, image->stride, 0, image->planes[0]));
  K_TRY(InvertRows(image->Row(0), image->stride, image->Row(0), image->stride, width, height));
  *phImage = image.Detach();
  return 0;
}

KResult ReadBits(std::span<const KUInt8> bytes, KUInt32 width, KUInt32 height, HKImage* phImage) {
  const KSizeType rowSize = (KSizeType(width) + 7) / 8;
  KSizeType size;
  if (__builtin_mul_overflow(rowSize, height, &size))
    return KErrorReportW(
        keOverflow, u"Expected binary image data length is greater than K_SIZE_TYPE_MAX in an image record");
  if (bytes.size() != size)
    return KErrorReportW(
        keFormat,
        u"Stored and expected uncompressed binary image data length do not match in an image record");
  KRef<KImage> image;
  K_TRY(KImageCreate(kpfGrayscale1U, std::max(width, 1u), std::max(height, 1u), 0, 0, image.Out()));
  if (size > 0) K_TRY(InvertRows(bytes.data(), rowSize, image->Row(0), image->stride, width, height));
  *phImage = image.Detach();
  return 0;
}

// ---- Grey and colours: each channel is a picture of its own ----

KResult WritePlanes(HKImage hImage, HKBuffer* phBuffer) {
  KPixelFormat pixelFormat = hImage->pixelFormat;
  const KInt32 bits = KSampleFormatGetBitsPerChannel(pixelFormat);
  if (bits > 8)
    return KErrorReportW(keNotSupported,
                         u"Conversion from KImage with bits per channel greater than 8 is not supported");
  KRef<KImage> planar;
  KRef<KBuffer> buffer;
  K_TRY(KPixelFormatGetUnindexedFormat(pixelFormat, &pixelFormat));
  K_TRY(KPixelFormatGetSeparatedFormat(pixelFormat, &pixelFormat));
  K_TRY(KImageCreateFromImage(pixelFormat, 0, hImage, 0, planar.Out()));
  const BdifRawFormat raw{bits, true};
  const KSizeType planeSize = KSizeType(raw.Stride(KInt32(planar->width))) * planar->height;
  K_TRY(KBufferCreate(planeSize * KSizeType(planar->planeCount), buffer.Out()));
  KUInt8* pTo = KBufferBytes(buffer).data();
  for (KInt32 i = 0; i < planar->planeCount; i++, pTo += planeSize)
    BdifRawPixelsWrite(raw, pTo, bits, planar->Row(0, i), planar->stride, planar->width, planar->height);
  *phBuffer = buffer.Detach();
  return 0;
}

KResult ReadPlanes(std::span<const KUInt8> bytes, KUInt32 width, KUInt32 height, KInt32 bitsPerPixel,
                   ANImageColorSpace colorSpace, HKImage* phImage) {
  const bool isGray = colorSpace == ANImageColorSpace::Gray ||
                      (colorSpace == ANImageColorSpace::Unspecified && bitsPerPixel <= 8);
  if (isGray && bitsPerPixel != 1 && bitsPerPixel != 2 && bitsPerPixel != 4 && bitsPerPixel != 8)
    return KErrorReportW(keNotSupported, u"Gray bits per pixel other than 1, 2, 4 or 8 is not supported");
  if (!isGray && bitsPerPixel != 24 && bitsPerPixel != 48)
    return KErrorReportW(keNotSupported, u"RGB bits per pixel other than 24 or 48 is not supported");
  const KInt32 planeCount = isGray ? 1 : 3;
  const BdifRawFormat raw{bitsPerPixel / planeCount, true};
  KSizeType planeSize, size;
  if (width > KUInt32(K_INT_MAX) || __builtin_mul_overflow(raw.Stride(KInt32(width)), height, &planeSize) ||
      __builtin_mul_overflow(planeSize, planeCount, &size))
    return KErrorReportW(keOverflow,
                         u"Expected image data length is greater than K_SIZE_TYPE_MAX in an image record");
  if (bytes.size() != size)
    return KErrorReportW(
        keFormat, u"Stored and expected uncompressed image data length do not match in an image record");

  KPixelFormat pixelFormat, planarFormat;
  KRef<KImage> planar;
  K_TRY(BdifImageGetPixelFormat(isGray ? KPixelType::Grayscale : KPixelType::Rgb, raw.depth, &pixelFormat));
  K_TRY(KPixelFormatGetSeparatedFormat(pixelFormat, &planarFormat));
  if (size == 0) return KImageCreate(pixelFormat, 1, 1, 0, 0, phImage);
  K_TRY(KImageCreate(planarFormat, width, height, 0, 0, planar.Out()));
  for (KInt32 i = 0; i < planeCount; i++)
    BdifRawPixelsRead(raw, bytes.data() + KSizeType(i) * planeSize, raw.depth, planar->Row(0, i),
                      planar->stride, width, height);
  return isGray ? KCopyOut(planar, phImage) : KImageCreateFromImage(pixelFormat, 0, planar, 0, phImage);
}

// ---- Files of image formats ----

struct Coding {
  ANImageCompressionAlgorithm compression;
  BdifImageCoding coding;
  BdifImageCoding fingerprint = coding, face = coding;
};
using enum ANImageCompressionAlgorithm;
constexpr Coding codings[] = {
    {WSQ_20, {KImageFormatGetWsq}},
    {JPEG_B, {.getFormat = KImageFormatGetJpeg, .jpegQuality = 95}},
    {JPEG_L, {.getFormat = KImageFormatGetJpeg, .isJpegLossless = true}},
    {JP2,
     {KImageFormatGetJpeg2K},
     {.getFormat = KImageFormatGetJpeg2K, .jpeg2KProfile = Jpeg2KProfile::Fingerprint_1000_PPI},
     {.getFormat = KImageFormatGetJpeg2K, .jpeg2KProfile = Jpeg2KProfile::FaceLossy}},
    {JP2_L,
     {.getFormat = KImageFormatGetJpeg2K, .isJpeg2KLossless = true},
     {.getFormat = KImageFormatGetJpeg2K, .isJpeg2KLossless = true},
     {.getFormat = KImageFormatGetJpeg2K, .jpeg2KProfile = Jpeg2KProfile::FaceLossless}},
    {PNG, {KImageFormatGetPng}},
};
const Coding* FindCoding(ANImageCompressionAlgorithm compression) {
  const auto found = std::ranges::find(codings, compression, &Coding::compression);
  return found == std::end(codings) ? nullptr : &*found;
}

}  // namespace

KResult ANImageRecordCreate(HANRecordType hRecordType, KVersion version, KInt32 idc, KInt32 compression,
                            KUInt32 flags, HANRecord* phRecord) {
  K_NOT_NULL(phRecord);
  KRef<ANRecord> record;
  K_TRY(ANRecordCreate(hRecordType, version, idc, ANValidationLevel::Standard, false, flags, record.Out()));
  K_TRY(record->SetCompression(compression));
  K_TRY(ANRecordEndUpdate(record));
  *phRecord = record.Detach();
  return 0;
}

KResult ANBinaryImageToRecordData(HANRecord hRecord, HKImage hImage,
                                  ANBinaryImageCompressionAlgorithm compression) {
  K_NOT_NULL(hRecord);
  K_PIXEL_FORMAT(hImage, kpfGrayscale1U);
  if (compression != ANBinaryImageCompressionAlgorithm::None &&
      compression != ANBinaryImageCompressionAlgorithm::Facsimile)
    return KErrorReportW(keNotImplemented,
                         u"Image record conversion from KImage to the specified binary image compression "
                         u"algorithm is not implemented");
  const KUInt32 width = hImage->width, height = hImage->height;
  const KSizeType rowSize = (KSizeType(width) + 7) / 8;
  KRef<KBuffer> data;
  K_TRY(KBufferCreate(rowSize * height, data.Out()));
  K_TRY(InvertRows(hImage->Row(0), hImage->stride, KBufferBytes(data).data(), rowSize, width, height));
  if (compression == ANBinaryImageCompressionAlgorithm::Facsimile) {
    KRef<KMemoryStream> stream;
    K_TRY(KMemoryStreamCreate(stream.Out()));
    K_TRY(CcittGroup4Encode(data, width, rowSize, 0, stream));
    K_TRY(KMemoryStreamGetBuffer(stream, data.Out()));
  }
  return ANRecordSetData(hRecord, data);
}

KResult ANRecordDataToBinaryImage(HANRecord hRecord, KUInt32 width, KUInt32 height, KSingle horzResolution,
                                  KSingle vertResolution, KBoolean resolutionIsAspectRatio,
                                  ANBinaryImageCompressionAlgorithm compression, KUInt32 flags,
                                  HKImage* phImage) {
  K_NOT_NULL(hRecord);
  K_NOT_NULL(phImage);
  const auto bytes = KBufferBytes(hRecord->data);
  const std::string_view text(reinterpret_cast<const KAChar*>(bytes.data()), bytes.size());
  KRef<KImage> image;
  if (compression == ANBinaryImageCompressionAlgorithm::None)
    K_TRY(ReadBits(bytes, width, height, image.Out()));
  else if (compression != ANBinaryImageCompressionAlgorithm::Facsimile)
    return KErrorReportW(keNotImplemented,
                         u"Image record conversion to KImage from the specified binary image compression "
                         u"algorithm is not implemented");
  else if (text.starts_with("II*") || text.starts_with(std::string_view("MM\0*", 4)))
    K_TRY(DecodeTiff(hRecord->data, flags, image.Out()));
  else
    K_TRY(DecodeFacsimile(hRecord->data, std::max(width, 1u), std::max(height, 1u), image.Out()));
  K_TRY(SetResolution(horzResolution, vertResolution, resolutionIsAspectRatio, image));
  *phImage = image.Detach();
  return 0;
}

KResult ANImageToRecordData(KInt32 profile, HKImage hImage, ANImageCompressionAlgorithm compression,
                            HKBuffer* phBuffer) {
  K_NOT_NULL(hImage);
  K_NOT_NULL(phBuffer);
  if (compression == None) return WritePlanes(hImage, phBuffer);
  const Coding* const coding = FindCoding(compression);
  if (!coding)
    return KErrorReportW(keNotImplemented,
                         u"Image record conversion from KImage to the specified image compression algorithm "
                         u"is not implemented");
  return BdifImageEncode(hImage,
                         profile == anFingerprintImage ? coding->fingerprint
                         : profile == anFaceImage      ? coding->face
                                                       : coding->coding,
                         phBuffer);
}

KResult ANRecordSetImageData(HANRecord hRecord, KInt32 profile, HKImage hImage,
                             ANImageCompressionAlgorithm compression) {
  K_NOT_NULL(hRecord);
  KRef<KBuffer> data;
  K_TRY(ANImageToRecordData(profile, hImage, compression, data.Out()));
  return ANRecordSetData(hRecord, data);
}

KResult ANRecordDataToImage(HANRecord hRecord, KUInt32 width, KUInt32 height, KSingle horzResolution,
                            KSingle vertResolution, KBoolean resolutionIsAspectRatio,
                            ANImageCompressionAlgorithm compression, KInt32 bitsPerPixel,
                            ANImageColorSpace colorSpace, KUInt32 flags, HKImage* phImage) {
  K_NOT_NULL(hRecord);
  K_NOT_NULL(phImage);
  const Coding* const coding = FindCoding(compression);
  KRef<KImage> image;
  if (compression == None)
    K_TRY(ReadPlanes(KBufferBytes(hRecord->data), width, height, bitsPerPixel, colorSpace, image.Out()));
  else if (coding)
    K_TRY(BdifImageDecode(hRecord->data, coding->coding, flags, image.Out()));
  else
    return KErrorReportW(keNotImplemented,
                         u"Image record conversion to KImage from the specified image compression algorithm "
                         u"is not implemented");
  K_TRY(SetResolution(horzResolution, vertResolution, resolutionIsAspectRatio, image));
  *phImage = image.Detach();
  return 0;
}

KResult ANRecordDataIsWsq(HANRecord hRecord, KBoolean* pValue) {
  K_NOT_NULL(hRecord);
  K_NOT_NULL(pValue);
  const auto bytes = KBufferBytes(hRecord->data);
  *pValue = bytes.size() >= 2 && bytes[0] == 0xFF && bytes[1] == 0xA0;
  return 0;
}
