#include "media/capture/KVideoFormat.h"

#include "core/base/KFormat.h"
#include "core/object/KError.h"

namespace {

consteval KNamedValue Spelled(std::u16string_view name, std::u16string_view code) {
  return {name, KInt64(code[0]) | KInt64(code[1]) << 8 | KInt64(code[2]) << 16 | KInt64(code[3]) << 24};
}
consteval KNamedValue Spelled(std::u16string_view name) { return Spelled(name, name); }

constexpr KNamedValue subtypes[] = {{u"Unknown", 0},
                                    {u"RGB24", 20},
                                    {u"ARGB32", 21},
                                    {u"RGB32", 22},
                                    {u"RGB555", 24},
                                    {u"RGB565", 23},
                                    {u"RGB8", 41},
                                    {u"L8", 50},
                                    {u"L16", 81},
                                    Spelled(u"AI44"),
                                    Spelled(u"AYUV"),
                                    Spelled(u"YUY2"),
                                    Spelled(u"YVYU"),
                                    Spelled(u"YVU9"),
                                    Spelled(u"UYVY"),
                                    Spelled(u"NV11"),
                                    Spelled(u"NV12"),
                                    Spelled(u"YV12"),
                                    Spelled(u"I420"),
                                    Spelled(u"IYUV"),
                                    Spelled(u"Y210"),
                                    Spelled(u"Y216"),
                                    Spelled(u"Y410"),
                                    Spelled(u"Y416"),
                                    Spelled(u"Y41P"),
                                    Spelled(u"Y41T"),
                                    Spelled(u"Y42T"),
                                    Spelled(u"P210"),
                                    Spelled(u"P216"),
                                    Spelled(u"P010"),
                                    Spelled(u"P016"),
                                    Spelled(u"MP43"),
                                    Spelled(u"MP4S"),
                                    Spelled(u"M4S2"),
                                    Spelled(u"MP4V"),
                                    Spelled(u"WMV1"),
                                    Spelled(u"WMV2"),
                                    Spelled(u"WMV3"),
                                    Spelled(u"WVC1"),
                                    Spelled(u"MSS1"),
                                    Spelled(u"MSS2"),
                                    Spelled(u"MPG1"),
                                    Spelled(u"H264"),
                                    Spelled(u"MJPG"),
                                    Spelled(u"DX50"),
                                    Spelled(u"AVC1"),
                                    Spelled(u"V210", u"v210"),
                                    Spelled(u"V216", u"v216"),
                                    Spelled(u"V410", u"v410"),
                                    Spelled(u"DVSL", u"dvsl"),
                                    Spelled(u"DVSD", u"dvsd"),
                                    Spelled(u"DVHD", u"dvhd"),
                                    Spelled(u"DV25", u"dv25"),
                                    Spelled(u"DV50", u"dv50"),
                                    Spelled(u"DVH1", u"dvh1"),
                                    Spelled(u"DVC", u"dvc ")};

constexpr KMethod constructors[] = {KMethodOf<KVideoFormatCreate>(u"Create")};
constexpr KMember properties[] = {
    KPropertyOf<KMediaFormatGetMediaSubtype, KMediaFormatSetMediaSubtype>(u"MediaSubtype").Standard(subtypes),
    KPropertyOf<KVideoFormatGetWidth, KVideoFormatSetWidth>(u"Width"),
    KPropertyOf<KVideoFormatGetHeight, KVideoFormatSetHeight>(u"Height"),
    KPropertyOf<KVideoFormatGetFrameRate, KVideoFormatSetFrameRate>(u"FrameRate"),
    KPropertyOf<KVideoFormatGetInterlaceMode, KVideoFormatSetInterlaceMode>(u"InterlaceMode"),
    KPropertyOf<KVideoFormatGetPixelAspectRatio, KVideoFormatSetPixelAspectRatio>(u"PixelAspectRatio"),
    KPropertyOf<KVideoFormatGetStride>(u"Stride"),
};

std::array<KUInt32, 8> FieldsOf(const KVideoFormat& format) {
  return {format.mediaSubtype,
          format.width,
          format.height,
          format.frameRate.numerator,
          format.frameRate.denominator,
          KUInt32(format.interlaceMode),
          format.pixelAspectRatio.numerator,
          format.pixelAspectRatio.denominator};
}

KResult SetRational(HKVideoFormat hVideoFormat, KURational KVideoFormat::*field, const KURational* pValue,
                    const KWChar* name) {
  K_NOT_NULL(hVideoFormat);
  K_NOT_NULL(pValue);
  if ((pValue->numerator == 0) != (pValue->denominator == 0))
    return KErrorReportW(keArgument, u"Value pValue points to is invalid", u"pValue");
  return KSet(hVideoFormat, hVideoFormat->*field, *pValue, name);
}

}  // namespace

K_ENUM_TYPE(KVideoInterlaceMode)
K_OBJECT_TYPE(KVideoFormat, KMediaFormat, .constructors = constructors, .properties = properties)

KResult KVideoFormat::CopyFrom(HKObject hSrcObject) {
  K_TRY(KMediaFormat::CopyFrom(hSrcObject));
  if (const auto* source = dynamic_cast<HKVideoFormat>(hSrcObject)) stride = source->stride;
  return 0;
}

KResult KVideoFormat::IsCompatibleWith(HKMediaFormat hOtherVideoFormat, bool exact, KBoolean* pResult) {
  K_NOT_NULL(hOtherVideoFormat);
  const auto* other = dynamic_cast<HKVideoFormat>(hOtherVideoFormat);
  *pResult = other && KMediaFieldsMatch(FieldsOf(*this), FieldsOf(*other), exact);
  return 0;
}

KResult KVideoFormat::ToString(HKString, HKString* phValue) {
  KRef<KString> subtype;
  K_TRY(SubtypeToString(subtypes, subtype.Out()));
  const KWChar* const scan = interlaceMode == KVideoInterlaceMode::Progressive  ? u"p"
                             : interlaceMode == KVideoInterlaceMode::Interlaced ? u"i"
                                                                                : u"";
  return KStringFormatW(phValue, u"{NS}, {I}x{I}{S}, {V} fps, {V::}", subtype, width, height, scan,
                        KURationalTypeOf, &frameRate, sizeof frameRate, KURationalTypeOf, &pixelAspectRatio,
                        sizeof pixelAspectRatio);
}

KResult KVideoFormatCreate(HKVideoFormat* phVideoFormat) {
  K_NOT_NULL(phVideoFormat);
  return KCreate(phVideoFormat);
}

KResult KVideoFormatGetWidth(HKVideoFormat hVideoFormat, KUInt32* pValue) {
  K_GET(hVideoFormat, width, pValue);
}
KResult KVideoFormatGetHeight(HKVideoFormat hVideoFormat, KUInt32* pValue) {
  K_GET(hVideoFormat, height, pValue);
}
KResult KVideoFormatGetStride(HKVideoFormat hVideoFormat, KSSizeType* pValue) {
  K_GET(hVideoFormat, stride, pValue);
}
KResult KVideoFormatGetFrameRate(HKVideoFormat hVideoFormat, KURational* pValue) {
  K_GET(hVideoFormat, frameRate, pValue);
}
KResult KVideoFormatGetInterlaceMode(HKVideoFormat hVideoFormat, KVideoInterlaceMode* pValue) {
  K_GET(hVideoFormat, interlaceMode, pValue);
}
KResult KVideoFormatGetPixelAspectRatio(HKVideoFormat hVideoFormat, KURational* pValue) {
  K_GET(hVideoFormat, pixelAspectRatio, pValue);
}

KResult KVideoFormatSetWidth(HKVideoFormat hVideoFormat, KUInt32 value) {
  K_NOT_NULL(hVideoFormat);
  return KSet(hVideoFormat, hVideoFormat->width, value, u"Width");
}
KResult KVideoFormatSetHeight(HKVideoFormat hVideoFormat, KUInt32 value) {
  K_NOT_NULL(hVideoFormat);
  return KSet(hVideoFormat, hVideoFormat->height, value, u"Height");
}
KResult KVideoFormatSetStride(HKVideoFormat hVideoFormat, KSSizeType value) {
  K_NOT_NULL(hVideoFormat);
  return KSet(hVideoFormat, hVideoFormat->stride, value, u"Stride");
}
KResult KVideoFormatSetFrameRate(HKVideoFormat hVideoFormat, const KURational* pValue) {
  return SetRational(hVideoFormat, &KVideoFormat::frameRate, pValue, u"FrameRate");
}
KResult KVideoFormatSetInterlaceMode(HKVideoFormat hVideoFormat, KVideoInterlaceMode value) {
  K_NOT_NULL(hVideoFormat);
  K_VALID_ENUM(value);
  return KSet(hVideoFormat, hVideoFormat->interlaceMode, value, u"InterlaceMode");
}
KResult KVideoFormatSetPixelAspectRatio(HKVideoFormat hVideoFormat, const KURational* pValue) {
  return SetRational(hVideoFormat, &KVideoFormat::pixelAspectRatio, pValue, u"PixelAspectRatio");
}
