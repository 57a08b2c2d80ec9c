#include "standards/iso/common/BdifImageCoding.h"

#include "media/formats/jpeg/JpegInfo.h"
#include "media/formats/jpeg2000/Jpeg2KInfo.h"
#include "media/image/KImageReader.h"
#include "media/image/KImageRotateFlip.h"
#include "media/image/KImageWriter.h"
#include "media/image/KImages.h"
#include "media/image/KPixelRange.h"

KResult BdifImageEncode(HKImage hImage, const BdifImageCoding& coding, HKBuffer* phData) {
  KRef<KImageFormat> format;
  KRef<KImageInfo> info;
  K_TRY(coding.getFormat(format.Out()));
  K_TRY(KImageFormatCreateInfo(format, hImage, 0, info.Out()));
  if (coding.jpegQuality > 0) K_TRY(JpegInfoSetQuality(static_cast<HJpegInfo>(&*info), coding.jpegQuality));
  if (coding.jpeg2KProfile != Jpeg2KProfile::None)
    K_TRY(KJpeg2KInfoSetProfile(static_cast<HJpeg2KInfo>(&*info), coding.jpeg2KProfile));
  if (coding.isJpegLossless) K_TRY(JpegInfoSetIsLossless(static_cast<HJpegInfo>(&*info), true));
  if (coding.isJpeg2KLossless) K_TRY(KJpeg2KInfoSetRatio(static_cast<HJpeg2KInfo>(&*info), 0));
  return KImageSaveToMemory(hImage, format, info, 0, phData);
}

KResult BdifImageDecode(HKBuffer hData, const BdifImageCoding& coding, KUInt32 flags, HKImage* phImage) {
  KRef<KImageFormat> format;
  if (coding.getFormat) K_TRY(coding.getFormat(format.Out()));
  const auto bytes = KBufferBytes(hData);
  return KImageCreateFromMemory(bytes.data(), bytes.size(), format, flags, nullptr, phImage);
}

KResult BdifImageGetUpright(HKImage hImage, HKImage* phUpright) {
  constexpr KUInt32 maxLength = 0xFFFF;
  KRef<KImage> upright;
  K_TRY(KImageGetUpright(hImage, upright.Out()));
  if (upright->width > maxLength)
    return KErrorReportW(keArgument, u"Specified hImage width is greater than K_USHORT_MAX");
  if (upright->height > maxLength)
    return KErrorReportW(keArgument, u"Specified hImage height is greater than K_USHORT_MAX");
  *phUpright = upright.Detach();
  return 0;
}

KResult BdifImageGetPixelFormat(KPixelType pixelType, KInt32 bitsPerChannel, KPixelFormat* pValue) {
  return KPixelFormatCreate(pixelType, KExtraChannel::None, pixelType == KPixelType::Rgb ? 3 : 1,
                            KChannelFormat::UnsignedInteger, bitsPerChannel, 0, false, pValue);
}

KResult BdifImageGetPlain(HKImage hImage, KPixelFormat pixelFormat, HKImage* phPlain) {
  if (hImage->pixelFormat != pixelFormat)
    return KImagesConvert(hImage, pixelFormat, nullptr, nullptr, phPlain);
  *phPlain = KRef<KImage>(hImage).Detach();  // with its own range of values
  return 0;
}

KResult BdifImageCheckRange(HKImage hImage) {
  KRef<KArray> minValue, maxValue;
  KBoolean isMinDefault, isMaxDefault;
  K_TRY(KImageGetMinValue(hImage, minValue.Out()));
  K_TRY(KImageGetMaxValue(hImage, maxValue.Out()));
  K_TRY(KPixelFormatIsDefaultMinValue(minValue, hImage->pixelFormat, &isMinDefault));
  K_TRY(KPixelFormatIsDefaultMaxValue(maxValue, hImage->pixelFormat, &isMaxDefault));
  if (isMinDefault && isMaxDefault) return 0;
  return KErrorReportW(keArgument, u"Specified hImage has non-default min and max values");
}
