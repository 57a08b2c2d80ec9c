#include "media/formats/bmp/BmpInfo.h"

#include "core/object/KType.h"
#include "media/formats/KHeaderField.h"
#include "media/formats/bmp/BmpReader.h"
#include "media/formats/bmp/BmpWriter.h"

template <auto field>
static constexpr KMember FieldOf(const KWChar* name) {
  return KHeaderFieldOf<&BmpInfo::header, field>(name);
}

static constexpr KMember properties[] = {
    FieldOf<&BmpHeader::version>(u"Version"),
    FieldOf<&BmpHeader::fileSize>(u"FileSize"),
    FieldOf<&BmpHeader::hotSpotX>(u"HotSpotX"),
    FieldOf<&BmpHeader::hotSpotY>(u"HotSpotY"),
    FieldOf<&BmpHeader::offsetToBits>(u"OffsetToBits"),
    FieldOf<&BmpHeader::headerSize>(u"HeaderSize"),
    FieldOf<&BmpHeader::recording>(u"Recording"),
    FieldOf<&BmpHeader::stride>(u"Stride"),
    FieldOf<&BmpHeader::size>(u"Size"),
    FieldOf<&BmpHeader::planes>(u"Planes"),
    FieldOf<&BmpHeader::bitsPerPixel>(u"BitsPerPixel"),
    FieldOf<&BmpHeader::compression>(u"Compression"),
    FieldOf<&BmpHeader::horzResolution>(u"HorzResolution"),
    FieldOf<&BmpHeader::vertResolution>(u"VertResolution"),
    FieldOf<&BmpHeader::colorsUsed>(u"ColorsUsed"),
    FieldOf<&BmpHeader::colorsImportant>(u"ColorsImportant"),
    FieldOf<&BmpHeader::resolutionUnits>(u"ResolutionUnits"),
    FieldOf<&BmpHeader::os2Reserved>(u"OS2Reserved"),
    FieldOf<&BmpHeader::halftoning>(u"Halftoning"),
    FieldOf<&BmpHeader::halftoningSize1>(u"HalftoningSize1"),
    FieldOf<&BmpHeader::halftoningSize2>(u"HalftoningSize2"),
    FieldOf<&BmpHeader::colorEncoding>(u"ColorEncoding"),
    FieldOf<&BmpHeader::os2Identifier>(u"OS2Identifier"),
    FieldOf<&BmpHeader::redMask>(u"RedMask"),
    FieldOf<&BmpHeader::greenMask>(u"GreenMask"),
    FieldOf<&BmpHeader::blueMask>(u"BlueMask"),
    FieldOf<&BmpHeader::alphaMask>(u"AlphaMask"),
    FieldOf<&BmpHeader::colorSpace>(u"ColorSpace"),
    FieldOf<&BmpHeader::redEndpointX>(u"RedEndpointX"),
    FieldOf<&BmpHeader::redEndpointY>(u"RedEndpointY"),
    FieldOf<&BmpHeader::redEndpointZ>(u"RedEndpointZ"),
    FieldOf<&BmpHeader::greenEndpointX>(u"GreenEndpointX"),
    FieldOf<&BmpHeader::greenEndpointY>(u"GreenEndpointY"),
    FieldOf<&BmpHeader::greenEndpointZ>(u"GreenEndpointZ"),
    FieldOf<&BmpHeader::blueEndpointX>(u"BlueEndpointX"),
    FieldOf<&BmpHeader::blueEndpointY>(u"BlueEndpointY"),
    FieldOf<&BmpHeader::blueEndpointZ>(u"BlueEndpointZ"),
    FieldOf<&BmpHeader::redGamma>(u"RedGamma"),
    FieldOf<&BmpHeader::greenGamma>(u"GreenGamma"),
    FieldOf<&BmpHeader::blueGamma>(u"BlueGamma"),
    FieldOf<&BmpHeader::intent>(u"Intent"),
    FieldOf<&BmpHeader::profileData>(u"ProfileData"),
    FieldOf<&BmpHeader::profileSize>(u"ProfileSize"),
    FieldOf<&BmpHeader::reserved>(u"Reserved"),
};

K_OBJECT_TYPE(BmpInfo, KImageInfo, .upperName = u"BMP_Info", .properties = properties)

KResult KImageFormatCreateBmp(HKImageFormat* phImageFormat) {
  static constexpr KImageSignature signatures[] = {{.bytes = "BM"}};
  return KImageFormatCreate(
      {
          .infoTypeOf = BmpInfoTypeOf,
          .readerTypeOf = BmpReaderTypeOf,
          .writerTypeOf = BmpWriterTypeOf,
          .name = u"BMP",
          .defaultFileExtension = u"bmp",
          .defaultInternetMediaType = u"image/bmp",
          .fileFilter = u"*.bmp;*.dib",
          .internetMediaType = u"image/bmp;image/x-bmp;image/x-bitmap;image/x-win-bitmap;"
                               u"image/x-windows-bmp;image/ms-bmp;image/x-ms-bmp;application/bmp;"
                               u"application/x-bmp;application/x-win-bitmap",
          .signatures = signatures,
      },
      phImageFormat);
}

KResult BmpCheckImage(HKImage hImage) {
  if (KPixelFormatGetPixelType(hImage->pixelFormat) == KPixelType::Undefined)
    return KErrorReportW(keNotSupported, u"BMP format does not support images with undefined pixel type");
  if (hImage->width > KUInt32(K_INT_MAX) || hImage->height > KUInt32(K_INT_MAX))
    return KErrorReportW(keNotSupported,
                         u"BMP format does not support images with dimensions greater than K_INT_MAX");
  return 0;
}

KResult BmpInfo::CopyFrom(HKObject hSrcObject) {
  K_TRY(KImageInfo::CopyFrom(hSrcObject));
  if (const auto hBmpInfo = dynamic_cast<HBmpInfo>(hSrcObject)) header = hBmpInfo->header;
  return 0;
}

KResult BmpInfo::FillFromImage(HKImage hImage, KUInt32 flags) {
  K_TRY(KImageInfo::FillFromImage(hImage, flags));
  K_TRY(BmpCheckImage(hImage));
  const KPixelFormat pixelFormat = hImage->pixelFormat;
  if (KSampleFormatGetExtraChannel(pixelFormat) != KExtraChannel::None) {
    header.bitsPerPixel = 32;
    header.compression = BmpCompression::BitFields;
    header.SetUsualMasks();
    header.alphaMask = 0xFF000000;
  } else if (KPixelFormatGetPixelType(pixelFormat) == KPixelType::Rgb &&
             !KSampleFormatIsIndexed(pixelFormat)) {
    header.bitsPerPixel = 24;
  } else {
    const KInt32 bits = KPixelFormatGetBitsPerPlanePixel(pixelFormat);
    header.bitsPerPixel = bits == 1 ? 1 : bits <= 4 ? 4 : 8;
  }
  return 0;
}
