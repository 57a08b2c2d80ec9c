#include "media/formats/jpeg/JpegInfo.h"

#include "core/object/KType.h"
#include "media/formats/jpeg/JpegReader.h"
#include "media/formats/jpeg/JpegWriter.h"

static constexpr KMember properties[] = {
    KPropertyOf<JpegInfoGetIsLossless, JpegInfoSetIsLossless>(u"IsLossless"),
    KPropertyOf<JpegInfoGetQuality, JpegInfoSetQuality>(u"Quality").Range(1, 100).Default(75),
    KFieldOf<&JpegInfo::colorSpace>(u"ColorSpace").ReadOnly(),
    KFieldOf<&JpegInfo::numberOfComponents>(u"NumberOfComponents").ReadOnly(),
    KFieldOf<&JpegInfo::xDensity>(u"XDensity").ReadOnly(),
    KFieldOf<&JpegInfo::yDensity>(u"YDensity").ReadOnly(),
    KFieldOf<&JpegInfo::densityUnit>(u"DensityUnit").ReadOnly(),
};

K_ENUM_TYPE(JpegColorSpace)
K_ENUM_TYPE(JpegDensityUnit)
K_OBJECT_TYPE(JpegInfo, KImageInfo, .upperName = u"JPEG_Info", .properties = properties)

KResult KImageFormatCreateJpeg(HKImageFormat* phImageFormat) {
  static constexpr KImageSignature signatures[] = {{.bytes = "\xFF\xD8\xFF"}};
  return KImageFormatCreate(
      {
          .infoTypeOf = JpegInfoTypeOf,
          .readerTypeOf = JpegReaderTypeOf,
          .writerTypeOf = JpegWriterTypeOf,
          .name = u"JPEG",
          .defaultFileExtension = u"jpg",
          .defaultInternetMediaType = u"image/jpeg",
          .fileFilter = u"*.jpg;*.jpeg;*.jpe;*.jif;*.jfif;*.jfi;*.jpb;*.jpl",
          .internetMediaType = u"image/jpeg;image/jpg;image/jp_;application/jpg;application/x-jpg;"
                               u"image/pjpeg;image/pipeg;image/vnd.swiftview-jpeg",
          .signatures = signatures,
      },
      phImageFormat);
}

KResult JpegInfoGetIsLossless(HJpegInfo hInfo, KBoolean* pValue) { K_GET(hInfo, isLossless, pValue); }
KResult JpegInfoGetQuality(HJpegInfo hInfo, KInt32* pValue) { K_GET(hInfo, quality, pValue); }

KResult JpegInfoSetIsLossless(HJpegInfo hInfo, KBoolean value) {
  K_NOT_NULL(hInfo);
  return KSet(hInfo, hInfo->isLossless, value, u"IsLossless");
}

static bool IsQuality(KInt32 value) { return value >= 1 && value <= 100; }

KResult JpegInfoSetQuality(HJpegInfo hInfo, KInt32 value) {
  K_NOT_NULL(hInfo);
  if (!IsQuality(value))
    return KErrorReportW(keArgumentOutOfRange, u"Quality must be in range 1..100.", u"value");
  return KSet(hInfo, hInfo->quality, value, u"Quality");
}

KResult JpegInfo::Clone(HKObject* phClone) {
  K_TRY(KImageInfo::Clone(phClone));
  const auto clone = static_cast<HJpegInfo>(*phClone);
  clone->colorSpace = colorSpace;
  clone->numberOfComponents = numberOfComponents;
  clone->xDensity = xDensity;
  clone->yDensity = yDensity;
  clone->densityUnit = densityUnit;
  return 0;
}

KResult JpegCheckImage(HKImage hImage) {
  if (KPixelFormatGetPixelType(hImage->pixelFormat) == KPixelType::Undefined)
    return KErrorReportW(keNotSupported, u"Not supported pixel format");
  if (hImage->width > KUInt32(K_INT_MAX) || hImage->height > KUInt32(K_INT_MAX))
    return KErrorReportW(keNotSupported, u"Not supported resolution");
  return 0;
}

KResult JpegInfo::FillFromImage(HKImage hImage, KUInt32 flags) {
  K_TRY(KImageInfo::FillFromImage(hImage, flags));
  K_TRY(JpegCheckImage(hImage));
  const bool isGray = KPixelFormatGetPixelType(hImage->pixelFormat) == KPixelType::Grayscale;
  colorSpace = isGray ? JpegColorSpace::Grayscale : JpegColorSpace::RGB;
  numberOfComponents = isGray ? 1 : 3;
  return 0;
}

KResult JpegInfo::GetPixelFormat(KUInt32 readFlags, KPixelFormat* pValue) const {
  if (width > KUInt32(K_INT_MAX) || height > KUInt32(K_INT_MAX))
    return KErrorReportW(keNotSupported, u"One of JPEG dimensions too large");
  if (!IsQuality(quality)) return KErrorReportW(keNotSupported, u"Invalid JPEG quality value");
  if (!KEnumIsValid(colorSpace)) return KErrorReportW(keNotImplemented);
  if (colorSpace == JpegColorSpace::Unknown) {
    if (!(readFlags & krfAnyPixelType))
      return KErrorReportW(keNotSupported, u"Unknown pixel type not supported for JPEG");
    return KPixelFormatCreate(KPixelType::Undefined, KExtraChannel::None, numberOfComponents,
                              KChannelFormat::UnsignedInteger, 8, 0, false, pValue);
  }
  *pValue = colorSpace == JpegColorSpace::Grayscale ? kpfGrayscale8U : kpfRgb8U;
  return 0;
}
