#include "standards/iso/irises/IirImages.h"

#include "standards/iso/common/BdifImageCoding.h"
#include "standards/iso/common/BdifRawPixels.h"

namespace {

using enum IirImageFormat;

constexpr bool IsColor(IirImageFormat format) { return KInt32(format) % 4 == 0; }
constexpr bool IsJpeg(IirImageFormat format) { return format == Mono_JPEG || format == RGB_JPEG; }
constexpr KInt32 ChannelCount(bool isColor) { return isColor ? 3 : 1; }

KResult CheckIsKnown(IirImageFormat format, const KWChar* isJpegLS, const KWChar* isUnknown) {
  if (format == Mono_JPEG_LS || format == RGB_JPEG_LS) return KErrorReportW(keNotSupported, isJpegLS);
  return KEnumIsValid(format) ? KResult(0) : KErrorReportW(keNotImplemented, isUnknown);
}

const BdifImageCoding& CodingOf(IirImageFormat format) {  // of those that are files
  static constexpr BdifImageCoding jpeg{KImageFormatGetJpeg, 95},
      jpeg2K{KImageFormatGetJpeg2K, 0, Jpeg2KProfile::FaceLossless}, png{KImageFormatGetPng};
  return IsJpeg(format) ? jpeg : format == Mono_PNG ? png : jpeg2K;
}

// ---- What images become ----

struct Samples {
  bool isColor = false;
  KInt32 bits = 0;   // of a channel
  KUInt8 depth = 0;  // the same, but in files of colours those of a pixel

  KResult GetFormat(KPixelFormat* pValue) const {
    return BdifImageGetPixelFormat(isColor ? KPixelType::Rgb : KPixelType::Grayscale, bits, pValue);
  }
};

// In 1.0 the format says whether there are colours. In 2.0 files hold either.
KResult ChooseSamples(const IirIrisImage& irisImage, const KImage& image, Samples* pSamples) {
  const IirImageFormat format = irisImage.picture.format;
  const bool isDeep = KSampleFormatGetBitsPerChannel(image.pixelFormat) > 8, isRaw = IirIsRaw(format);
  if (irisImage.edition.version == iir20 && isRaw && isDeep)
    return KErrorReportW(keArgument,
                         u"Uncompressed raw images shall have an 8 bit pixel depth in version 2.0");
  pSamples->isColor = irisImage.edition.version == iir10
                          ? IsColor(format)
                          : !isRaw && KPixelFormatGetPixelType(image.pixelFormat) == KPixelType::Rgb;
  pSamples->bits = isDeep && !IsJpeg(format) ? 16 : 8;
  pSamples->depth = KUInt8(isRaw ? pSamples->bits : pSamples->bits * ChannelCount(pSamples->isColor));
  return 0;
}

// A record of 1.0 says for all its images how large and how deep they are. Some count one channel for files.
KResult AgreeWith(const IIRecord& record, const KImage& image, Samples* pSamples) {
  const KInt32 depth = record.intensityDepth;
  if (image.width != record.rawImageWidth || image.height != record.rawImageHeight)
    return KErrorReportW(keArgumentFormat, iirOtherSize);
  pSamples->bits = depth > 16 && pSamples->isColor && !IirIsRaw(record.imageFormat) ? depth / 3 : depth;
  pSamples->depth = record.intensityDepth;
  return pSamples->bits == 8 || (pSamples->bits == 16 && !IsJpeg(record.imageFormat))
             ? KResult(0)
             : KErrorReportW(keArgumentFormat, iirOtherDepth);
}

// ---- Without a file format ----

KResult PackPixels(const KImage& image, const Samples& samples, HKBuffer* phData) {
  const BdifRawFormat format{samples.bits, false};
  const KUInt32 valueCount = image.width * KUInt32(ChannelCount(samples.isColor));
  K_TRY(KBufferCreate(format.Stride(valueCount) * image.height, phData));
  BdifRawPixelsWrite(format, KBufferBytes(*phData).data(), samples.bits, image.Row(0), image.stride,
                     valueCount, image.height);
  return 0;
}

KResult UnpackPixels(const IirPicture& picture, HKBuffer hData, HKImage* phImage) {
  if (!IirIsRawDepth(picture.depth))
    return KErrorReportW(keNotSupported, u"intensityDepth other than 8 or 16 is not supported");
  const Samples samples{IsColor(picture.format), picture.depth, picture.depth};
  const BdifRawFormat format{samples.bits, false};
  const KUInt32 valueCount = picture.width * KUInt32(ChannelCount(samples.isColor));
  const auto data = KBufferBytes(hData);
  if (data.size() != format.Stride(valueCount) * picture.height)
    return KErrorReportW(keFormat,
                         u"IirIrisImage stored and expected uncompressed image data length do not match");
  KPixelFormat pixelFormat;
  KRef<KImage> image;
  K_TRY(samples.GetFormat(&pixelFormat));
  K_TRY(KImageCreate(pixelFormat, picture.width, picture.height, 0, 0, image.Out()));
  BdifRawPixelsRead(format, data.data(), samples.bits, image->Row(0), image->stride, valueCount,
                    picture.height);
  *phImage = image.Detach();
  return 0;
}

}  // namespace

KResult IirIrisImageSetImage(HIirIrisImage hIrisImage, KUInt32, HKImage hImage) {
  K_NOT_NULL(hIrisImage);
  K_NOT_NULL(hImage);
  const IirPicture& picture = hIrisImage->picture;
  K_TRY(CheckIsKnown(picture.format, u"JPEG-LS image compression is not supported",
                     u"IirIrisImage creation from KImage to the specified image format is not implemented"));
  const KRef<IIRecord> record = BdifViewRecord<IIRecord>(*hIrisImage);
  KRef<KImage> upright, plain;
  KRef<KBuffer> data;
  KPixelFormat format;
  Samples samples;
  K_TRY(BdifImageGetUpright(hImage, upright.Out()));
  K_TRY(ChooseSamples(*hIrisImage, *upright, &samples));
  if (record && record->edition.version == iir10) K_TRY(AgreeWith(*record, *upright, &samples));
  K_TRY(samples.GetFormat(&format));
  K_TRY(BdifImageGetPlain(upright, format, plain.Out()));
  K_TRY(BdifImageCheckRange(plain));
  K_TRY(IirIsRaw(picture.format) ? PackPixels(*plain, samples, data.Out())
                                 : BdifImageEncode(plain, CodingOf(picture.format), data.Out()));

  K_TRY(IirIrisImageSetImageData(hIrisImage, nullptr));  // else they keep their size
  K_TRY(IirIrisImageSetImageWidth(hIrisImage, KUInt16(plain->width)));
  K_TRY(IirIrisImageSetImageHeight(hIrisImage, KUInt16(plain->height)));
  K_TRY(IirIrisImageSetIntensityDepth(hIrisImage, samples.depth));
  return IirIrisImageSetImageData(hIrisImage, data);
}

KResult IirIrisImageToKImage(HIirIrisImage hIrisImage, KUInt32 flags, HKImage* phImage) {
  K_NOT_NULL(hIrisImage);
  K_NOT_NULL(phImage);
  const IirPicture& picture = hIrisImage->picture;
  K_TRY(
      CheckIsKnown(picture.format, u"JPEG-LS image decompression is not supported",
                   u"IirIrisImage conversion to KImage from the specified image format is not implemented"));
  return IirIsRaw(picture.format)
             ? UnpackPixels(picture, hIrisImage->imageData, phImage)
             : BdifImageDecode(hIrisImage->imageData, CodingOf(picture.format), flags, phImage);
}
