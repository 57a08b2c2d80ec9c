#include "media/formats/jpeg2000/Jpeg2KInfo.h"

#include "core/object/KArray.h"
#include "core/object/KType.h"
#include "media/formats/KHeaderField.h"
#include "media/formats/jpeg2000/Jpeg2KReader.h"
#include "media/formats/jpeg2000/Jpeg2KWriter.h"

template <auto resolution, auto field>
static KResult GetPart(HJpeg2KInfo hInfo, member::ValueOf<field>* pValue) {
  return KCopyOut(hInfo->header.*resolution.*field, pValue);
}
template <auto field>
static KResult GetArray(HJpeg2KInfo hInfo, HKArray* phValue) {
  const auto& values = hInfo->header.*field;
  using T = typename member::ValueOf<field>::value_type;
  return KValueCreateArray(KTypeLink<T>::typeOf, values.data(), values.size() * sizeof(T),
                           KInt32(values.size()), KAttributes::None, phValue);
}
static KResult GetPaletteColumnCount(HJpeg2KInfo hInfo, KUInt8* pValue) {
  return KCopyOut(KUInt8(hInfo->header.paletteColumnBitDepths.size()), pValue);
}

template <auto field>
static constexpr KMember FieldOf(const KWChar* name) {
  return KHeaderFieldOf<&Jpeg2KInfo::header, field>(name);
}
template <auto field>
static constexpr KMember ArrayOf(const KWChar* name) {
  return KPropertyOf<GetArray<field>>(name);
}
template <auto field>
static constexpr KMember CaptureOf(const KWChar* name) {
  return KPropertyOf<GetPart<&Jpeg2KHeader::captureResolution, field>>(name);
}
template <auto field>
static constexpr KMember DisplayOf(const KWChar* name) {
  return KPropertyOf<GetPart<&Jpeg2KHeader::displayResolution, field>>(name);
}

static constexpr KMember properties[] = {
    FieldOf<&Jpeg2KHeader::brand>(u"Brand"),
    FieldOf<&Jpeg2KHeader::minorVersion>(u"MinorVersion"),
    ArrayOf<&Jpeg2KHeader::compatibilities>(u"Compatibilities"),
    FieldOf<&Jpeg2KHeader::componentCount>(u"ComponentCount"),
    FieldOf<&Jpeg2KHeader::bitsPerComponent>(u"BitsPerComponent"),
    FieldOf<&Jpeg2KHeader::compressionType>(u"CompressionType"),
    FieldOf<&Jpeg2KHeader::unknownColorspace>(u"UnknownColorspace"),
    FieldOf<&Jpeg2KHeader::intellectualProperty>(u"IntelectualProperty"),
    ArrayOf<&Jpeg2KHeader::bitsPerComponents>(u"BitsPerComponents"),
    FieldOf<&Jpeg2KHeader::specificationMethod>(u"SpecificationMethod"),
    FieldOf<&Jpeg2KHeader::colorspace>(u"Colorspace"),
    FieldOf<&Jpeg2KHeader::paletteEntryCount>(u"PaletteEntryCount"),
    KPropertyOf<GetPaletteColumnCount>(u"PaletteColumnCount"),
    ArrayOf<&Jpeg2KHeader::paletteColumnBitDepths>(u"PaletteColumnBitDepths"),
    ArrayOf<&Jpeg2KHeader::componentMappings>(u"ComponentMappings"),
    ArrayOf<&Jpeg2KHeader::channelDefinitions>(u"ChannelDefinitions"),
    CaptureOf<&Jpeg2KResolution::vertNumerator>(u"VRcN"),
    CaptureOf<&Jpeg2KResolution::vertDenominator>(u"VRcD"),
    CaptureOf<&Jpeg2KResolution::horzNumerator>(u"HRcN"),
    CaptureOf<&Jpeg2KResolution::horzDenominator>(u"HRcD"),
    CaptureOf<&Jpeg2KResolution::vertExponent>(u"VRcE"),
    CaptureOf<&Jpeg2KResolution::horzExponent>(u"HRcE"),
    DisplayOf<&Jpeg2KResolution::vertNumerator>(u"VRdN"),
    DisplayOf<&Jpeg2KResolution::vertDenominator>(u"VRdD"),
    DisplayOf<&Jpeg2KResolution::horzNumerator>(u"HRdN"),
    DisplayOf<&Jpeg2KResolution::horzDenominator>(u"HRdD"),
    DisplayOf<&Jpeg2KResolution::vertExponent>(u"VRdE"),
    DisplayOf<&Jpeg2KResolution::horzExponent>(u"HRdE"),
    KPropertyOf<KJpeg2KInfoGetProfile, KJpeg2KInfoSetProfile>(u"Profile").Default(0),
    KPropertyOf<KJpeg2KInfoGetRatio, KJpeg2KInfoSetRatio>(u"Ratio").Default(10),
};

K_OBJECT_TYPE(Jpeg2KInfo, KImageInfo, .upperName = u"JPEG_2K_Info", .properties = properties)

KResult KImageFormatCreateJpeg2K(HKImageFormat* phImageFormat) {
  static constexpr KImageSignature signatures[] = {{.bytes = Jpeg2KHeader::signature},
                                                   {.bytes = Jpeg2KHeader::codeStreamSignature}};
  return KImageFormatCreate(
      {
          .infoTypeOf = Jpeg2KInfoTypeOf,
          .readerTypeOf = Jpeg2KReaderTypeOf,
          .writerTypeOf = Jpeg2KWriterTypeOf,
          .name = u"JPEG 2000",
          .defaultFileExtension = u"jp2",
          .defaultInternetMediaType = u"image/jp2",
          .fileFilter = u"*.jp2;*.j2k",
          .internetMediaType =
              u"image/jp2;image/jpeg2000;image/jpeg2000-image;image/x-jpeg2000-image;image/j2k",
          .signatures = signatures,
      },
      phImageFormat);
}

KResult KJpeg2KInfoGetProfile(HJpeg2KInfo hInfo, Jpeg2KProfile* pValue) { K_GET(hInfo, profile, pValue); }
KResult KJpeg2KInfoGetRatio(HJpeg2KInfo hInfo, KSingle* pValue) { K_GET(hInfo, ratio, pValue); }

KResult KJpeg2KInfoSetProfile(HJpeg2KInfo hInfo, Jpeg2KProfile value) {
  K_NOT_NULL(hInfo);
  K_VALID_ENUM(value);
  return KSet(hInfo, hInfo->profile, value, u"Profile");
}

KResult KJpeg2KInfoSetRatio(HJpeg2KInfo hInfo, KSingle value) {
  K_NOT_NULL(hInfo);
  K_TRY(KSet(hInfo, hInfo->ratio, value, u"Ratio"));
  return KSet(hInfo, hInfo->profile, Jpeg2KProfile::None, u"Profile");
}

KResult Jpeg2KInfo::CopyFrom(HKObject hSrcObject) {
  K_TRY(KImageInfo::CopyFrom(hSrcObject));
  const auto hSrcInfo = dynamic_cast<HJpeg2KInfo>(hSrcObject);
  if (!hSrcInfo) return 0;
  header = hSrcInfo->header;
  profile = hSrcInfo->profile;  // which went with the ratio
  return 0;
}

KResult Jpeg2KInfo::FillFromImage(HKImage hImage, KUInt32 flags) {
  K_TRY(KImageInfo::FillFromImage(hImage, flags));
  K_TRY(Jpeg2KCheckImage(hImage, Jpeg2KProfile::None));
  return header.FillFromPixelFormat(hImage->pixelFormat);
}

KResult Jpeg2KCheckImage(HKImage hImage, Jpeg2KProfile profile) {
  if (profile != Jpeg2KProfile::None) {
    if (KPixelFormatGetPixelType(hImage->pixelFormat) == KPixelType::Undefined)
      return KErrorReportW(
          keArgument,
          u"JPEG 2000 format with profile is not compatible with images with undefined pixel type");
    if (KSampleFormatGetBitsPerChannel(hImage->pixelFormat) < 8)
      return KErrorReportW(
          keArgument,
          u"JPEG 2000 format with profile is not compatible with images with less than 8 bits per channel");
  }
  if (hImage->width > KUInt32(K_INT_MAX) || hImage->height > KUInt32(K_INT_MAX))
    return KErrorReportW(keNotSupported,
                         u"JPEG 2000 format does not support images with dimensions greater than K_INT_MAX");
  return 0;
}
