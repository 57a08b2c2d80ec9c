#include "media/formats/webp/WebPInfo.h"

#include "core/object/KType.h"
#include "media/formats/webp/WebPReader.h"
#include "media/formats/webp/WebPWriter.h"

static constexpr KMember properties[] = {
    KPropertyOf<WebPInfoGetIsLossless, WebPInfoSetIsLossless>(u"IsLossless").Default(true),
    KPropertyOf<WebPInfoGetQuality, WebPInfoSetQuality>(u"Quality").Range(0, 100).Default(75),
    KPropertyOf<WebPInfoGetMethod, WebPInfoSetMethod>(u"Method").Range(0, 6).Default(4),
    KPropertyOf<WebPInfoGetPreset, WebPInfoSetPreset>(u"Preset").Default(0),
};

K_ENUM_TYPE(WebPInfoPreset)
K_OBJECT_TYPE(WebPInfo, KImageInfo, .upperName = u"WEBP_Info", .properties = properties)

KResult KImageFormatCreateWebP(HKImageFormat* phImageFormat) {
  using namespace std::literals;
  static constexpr KImageSignature signatures[] = {
      {.bytes = "RIFF\0\0\0\0WEBP"sv, .mask = "\xFF\xFF\xFF\xFF\0\0\0\0\xFF\xFF\xFF\xFF"sv}};
  return KImageFormatCreate(
      {
          .infoTypeOf = WebPInfoTypeOf,
          .readerTypeOf = WebPReaderTypeOf,
          .writerTypeOf = WebPWriterTypeOf,
          .name = u"WEBP",
          .defaultFileExtension = u"webp",
          .defaultInternetMediaType = u"image/webp",
          .fileFilter = u"*.webp",
          .internetMediaType = u"image/webp",
          .signatures = signatures,
      },
      phImageFormat);
}

KResult WebPInfoGetIsLossless(HWebPInfo hInfo, KBoolean* pValue) { K_GET(hInfo, isLossless, pValue); }
KResult WebPInfoGetQuality(HWebPInfo hInfo, KSingle* pValue) { K_GET(hInfo, quality, pValue); }
KResult WebPInfoGetMethod(HWebPInfo hInfo, KInt32* pValue) { K_GET(hInfo, method, pValue); }
KResult WebPInfoGetPreset(HWebPInfo hInfo, WebPInfoPreset* pValue) { K_GET(hInfo, preset, pValue); }

KResult WebPInfoSetIsLossless(HWebPInfo hInfo, KBoolean value) {
  K_NOT_NULL(hInfo);
  return KSet(hInfo, hInfo->isLossless, value, u"IsLossless");
}

KResult WebPInfoSetQuality(HWebPInfo hInfo, KSingle value) {
  K_NOT_NULL(hInfo);
  if (!(value >= 0 && value <= 100))
    return KErrorReportW(keArgumentOutOfRange, u"Quality must be in range 0..100", u"value");
  return KSet(hInfo, hInfo->quality, value, u"Quality");
}

KResult WebPInfoSetMethod(HWebPInfo hInfo, KInt32 value) {
  K_NOT_NULL(hInfo);
  if (value < 0 || value > 6)
    return KErrorReportW(keArgumentOutOfRange, u"Method must be in range 1..6", u"value");
  return KSet(hInfo, hInfo->method, value, u"Method");
}

KResult WebPInfoSetPreset(HWebPInfo hInfo, WebPInfoPreset value) {
  K_NOT_NULL(hInfo);
  if (value < WebPInfoPreset::Default || value > WebPInfoPreset::Drawing)
    return KErrorReportW(keArgumentEnum, u"Invalid Preset value", u"value");
  return KSet(hInfo, hInfo->preset, value, u"Preset");
}

static constexpr KUInt32 maxSide = 16383;

KResult WebPCheckInfo(const WebPInfo& info) {
  if (info.width > maxSide || info.height > maxSide)
    return KErrorReportW(keNotSupported, u"At least one of WebP dimensions is too large");
  if (!(info.quality >= 0 && info.quality <= 100))
    return KErrorReportW(keNotSupported, u"Invalid WebP quality value");
  if (info.method < 0 || info.method > 6) return KErrorReportW(keNotSupported, u"Invalid WebP method value");
  return 0;
}

KResult WebPCheckImage(HKImage hImage) {
  return hImage->width > maxSide || hImage->height > maxSide
             ? KErrorReportW(keNotSupported, u"Not supported resolution")
             : KResult(0);
}

KResult WebPInfo::FillFromImage(HKImage hImage, KUInt32 flags) {
  K_TRY(KImageInfo::FillFromImage(hImage, flags));
  return WebPCheckImage(hImage);
}
