#include "standards/ansinist/pictures/ANImageAsciiBinaryRecord.h"

#include <algorithm>
#include <cmath>

#include "core/base/KFormat.h"
#include "media/image/KImageCopy.h"
#include "media/image/KImageRotateFlip.h"
#include "media/image/KPixelRange.h"
#include "standards/ansinist/records/ANCheck.h"

using Compression = ANImageCompressionAlgorithm;
using ColorSpace = ANImageColorSpace;

static constexpr KMember properties[] = {
    K_AN_PROPERTY_OF(ANImageAsciiBinaryRecord, HorzLineLength),
    K_AN_PROPERTY_OF(ANImageAsciiBinaryRecord, VertLineLength),
    K_AN_PROPERTY_OF(ANImageAsciiBinaryRecord, ScaleUnits),
    K_AN_PROPERTY_OF(ANImageAsciiBinaryRecord, HorzPixelScale),
    K_AN_PROPERTY_OF(ANImageAsciiBinaryRecord, VertPixelScale),
    KPropertyOf<ANImageAsciiBinaryRecordGetCompressionAlgorithm>(u"CompressionAlgorithm"),
    KPropertyOf<ANImageAsciiBinaryRecordGetVendorCompressionAlgorithm>(u"VendorCompressionAlgorithm"),
    K_AN_PROPERTY_OF(ANImageAsciiBinaryRecord, BitsPerPixel),
    K_AN_PROPERTY_OF(ANImageAsciiBinaryRecord, ColorSpace),
    K_AN_PROPERTY_OF(ANImageAsciiBinaryRecord, ScanHorzPixelScale),
    K_AN_PROPERTY_OF(ANImageAsciiBinaryRecord, ScanVertPixelScale),
    K_AN_PROPERTY_OF(ANImageAsciiBinaryRecord, Comment),
    K_AN_PROPERTY_OF(ANImageAsciiBinaryRecord, DeviceMonitoringMode),
};
static constexpr KMethod constructors[] = {KMethodOf<ANRecordCreate>(u"ANRecordCreate")};

K_ENUM_TYPE(ANDeviceMonitoringMode)
K_OBJECT_TYPE(ANImageAsciiBinaryRecord, ANAsciiBinaryRecord, .constructors = constructors,
              .properties = properties)

// ---- Its values ----

// What describes a picture can be missing only where the picture can.
static KResult SetDescription(HANImageAsciiBinaryRecord hRecord, const ANLayout& layout, const void* pValue,
                              const KWChar* isMandatory, KInt32 code = keArgumentOutOfRange) {
  ANValues values(hRecord, layout);
  K_TRY(values.Open());
  const bool isOptional = hRecord->version > an40 && values.info && !values.info->isMandatory;
  return pValue || isOptional ? values.SetOnly(pValue) : KErrorReportW(code, isMandatory);
}
#define DESCRIPTION(Name, Type, layout, none, isMandatory)                                     \
  KResult ANImageAsciiBinaryRecordGet##Name(HANImageAsciiBinaryRecord hRecord, Type* pValue) { \
    return ANGetValue(hRecord, layout, none, pValue);                                          \
  }                                                                                            \
  KResult ANImageAsciiBinaryRecordSet##Name(HANImageAsciiBinaryRecord hRecord, Type value) {   \
    return SetDescription(hRecord, layout, value == none ? nullptr : &value,                   \
                          isMandatory u" field is mandatory in image ASCII-binary record");    \
  }
DESCRIPTION(HorzLineLength, KInt32, anHorzLineLength, -1, u"Horizontal line length (HLL)")
DESCRIPTION(VertLineLength, KInt32, anVertLineLength, -1, u"Vertical line length (VLL)")
DESCRIPTION(ScaleUnits, BdifScaleUnits, anScaleUnits, BdifScaleUnits::Unspecified, u"Scale units (SLC)")
DESCRIPTION(HorzPixelScale, KInt32, anHorzPixelScale, -1, u"Transmitted horizontal pixel scale (THPS)")
DESCRIPTION(VertPixelScale, KInt32, anVertPixelScale, -1, u"Transmitted vertical pixel scale (TVPS)")

K_AN_VALUE(ANImageAsciiBinaryRecord, ScanHorzPixelScale, KInt32, anScanHorzPixelScale, -1, true)
K_AN_VALUE(ANImageAsciiBinaryRecord, ScanVertPixelScale, KInt32, anScanVertPixelScale, -1, true)
K_AN_TEXT(ANImageAsciiBinaryRecord, Comment, anComment, true)
K_AN_VALUE(ANImageAsciiBinaryRecord, DeviceMonitoringMode, ANDeviceMonitoringMode, anDeviceMonitoringMode,
           ANDeviceMonitoringMode::Unspecified, true)

KResult ANImageAsciiBinaryRecordGetCompressionAlgorithm(HANImageAsciiBinaryRecord hRecord,
                                                        ANImageCompressionAlgorithm* pValue) {
  ANPacking packing;
  K_TRY(ANGetValue(hRecord, anCompressionAlgorithm, {}, &packing));
  K_NOT_NULL(pValue);
  *pValue = packing.algorithm;
  return 0;
}
KResult ANImageAsciiBinaryRecordGetVendorCompressionAlgorithm(HANImageAsciiBinaryRecord hRecord,
                                                              HKString* phValue) {
  ANPacking packing;
  K_TRY(ANGetValue(hRecord, anCompressionAlgorithm, {}, &packing));
  K_NOT_NULL(phValue);
  *phValue = packing.vendorName.Detach();
  return 0;
}

// Faces' records don't say it: their colours do. So do those of other records that lack the field.
KResult ANImageAsciiBinaryRecordGetBitsPerPixel(HANImageAsciiBinaryRecord hRecord, KUInt8* pValue) {
  constexpr KUInt8 none = 255;
  KUInt8 depth;
  ColorSpace colorSpace;
  K_TRY(ANGetValue(hRecord, anBitsPerPixel, none, &depth));
  K_TRY(ANImageAsciiBinaryRecordGetColorSpace(hRecord, &colorSpace));
  K_NOT_NULL(pValue);
  const bool isGray = colorSpace == ColorSpace::Gray || hRecord->IsFrictionRidge();
  *pValue = depth != none || !hRecord->HasImage() ? depth : isGray ? 8 : 24;
  return 0;
}
KResult ANImageAsciiBinaryRecordSetBitsPerPixel(HANImageAsciiBinaryRecord hRecord, KUInt8 value) {
  ANValues values(hRecord, anBitsPerPixel);
  K_TRY(values.Open());
  if (!values.info) return 0;
  return SetDescription(hRecord, anBitsPerPixel, value == 255 ? nullptr : &value,
                        u"Bits per pixel (BPX) field is mandatory in image ASCII-binary record");
}

KResult ANImageAsciiBinaryRecordGetColorSpace(HANImageAsciiBinaryRecord hRecord, ANImageColorSpace* pValue) {
  return ANGetValue(hRecord, anColorSpace, ColorSpace::Unspecified, pValue);
}
KResult ANImageAsciiBinaryRecordSetColorSpace(HANImageAsciiBinaryRecord hRecord, ANImageColorSpace value) {
  ANValues values(hRecord, anColorSpace);
  K_TRY(values.Open());
  if (value == ColorSpace::Unspecified) {
    const ANPicture picture = hRecord->recordType->picture;
    if (picture == ANPicture::Face || (picture == ANPicture::Eye && hRecord->version <= an40))
      return KErrorReportW(keArgument,
                           u"Color space (CSP) field is mandatory in image ASCII-binary record in the image "
                           u"ASCII-binary record");
    return values.SetOnly(nullptr);
  }
  if (!ANIsColorSpace(value, {*hRecord, hRecord->version}))
    return KErrorReportW(anColorSpace.refusal.code, anColorSpace.refusal.message, anColorSpace.refusal.param);
  return values.info ? values.SetOnly(&value) : KResult(0);  // fingers are grey, and don't say so
}

KResult ANSetProfile(HANRecord hRecord, const ANLayout& layout, KInt32 value) {
  ANValues values(hRecord, layout);
  K_TRY(values.Open());
  if (value == -1) return values.SetOnly(nullptr);
  K_TRY(values.CheckAvailable());
  K_IN_RANGE(value, 0, 65535);
  return values.SetOnly(&value);
}

// ---- What must hold between its fields ----

static KResult CheckPresence(const ANCheck& check, const ANImageAsciiBinaryRecord& record) {
  struct Description {
    const ANLayout& layout;
    const KWChar *name, *nameIfFound;
  };
  static constexpr Description descriptions[] = {
      {anHorzLineLength, u"HLL", u"HLL"},
      {anVertLineLength, u"VLL", u"VLL"},
      {anScaleUnits, u"SLC", u"SLC"},
      {anHorzPixelScale, u"HPS", u"HPS"},
      {anVertPixelScale, u"VPS", u"VPS"},
      {anCompressionAlgorithm, u"CGA", u"CGA"},
      {anColorSpace, u"CSP", u"Color space (CSP)"},
      {anBitsPerPixel, u"BPX", u"BPX"},
  };
  const bool hasImage = record.HasImage();
  for (const auto& [layout, name, nameIfFound] : descriptions) {
    const ANFieldInfo* const info = record.recordType->FindField(record.version, layout);
    if (!info || hasImage == !!record.Find(info->number)) continue;
    const bool canBeDerived = &layout == &anBitsPerPixel && !(check.flags & AN_COLLECT_CONFORMANCE_RESULTS);
    if (hasImage && canBeDerived) continue;
    KRef<KString> message;
    K_TRY(KStringFormatW(
        message.Out(),
        hasImage ? u"{S} field NOT found when image data is present in an image ASCII-binary record"
                 : u"{S} field is found when no image data is present in an image ASCII-binary "
                   u"record",
        hasImage ? name : nameIfFound));
    K_TRY(check.Report(info->number, -1, message, bctConsistency, keArgumentFormat));
  }
  return 0;
}

static KResult CheckScanScales(const ANCheck& check, const ANImageAsciiBinaryRecord& record) {
  struct Scales {
    const ANLayout &scanned, &transmitted;
    KInt32 level;
    const KWChar *unwanted, *tooSmall;
  };
  static constexpr Scales directions[] = {
      {anScanHorzPixelScale, anHorzPixelScale, bctConsistency,
       u"Scanned horizontal pixel scale (SHPS) should be absent when no image is present in ASCII-binary "
       u"record",
       u"Horizontal scanned pixel scale can not be less than transmitting pixel scale for "
       u"variable-resolution "
       u"friction ridge images"},
      {anScanVertPixelScale, anVertPixelScale, bctValue,
       u"Scanned vertical pixel scale (SVPS) should be absent when no image is present in ASCII-binary "
       u"record",
       u"Vertical scanned pixel scale can not be less than transmitting pixel scale for variable-resolution "
       u"friction ridge images"},
  };
  for (const auto& [scanned, transmitted, level, unwanted, tooSmall] : directions) {
    const ANFieldInfo* const info = record.recordType->FindField(record.version, scanned);
    const KInt32 scale = ANNumberOf(record, scanned);
    if (!info || !record.Find(info->number)) continue;
    if (record.version >= an52 && record.IsFrictionRidge() && !record.HasImage())
      K_TRY(check.Report(info->number, -1, unwanted, level, keArgumentFormat));
    if (record.version >= an50 && record.IsFrictionRidge() && scale >= 0 &&
        scale < ANNumberOf(record, transmitted))
      K_TRY(check.Report(info->number, -1, tooSmall, bctConsistency, keArgumentFormat));
  }
  return 0;
}

static KResult CheckDataSize(const ANCheck& check, const ANImageAsciiBinaryRecord& record) {
  if (record.recordType->picture != ANPicture::Face || !record.HasData()) return 0;
  const KInt64 width = ANNumberOf(record, anHorzLineLength), height = ANNumberOf(record, anVertLineLength);
  return width < 0 || height < 0 || KInt64(record.data->size) <= width * height * 6 + 1
             ? KResult(0)
             : check.Report(anDataField, -1, u"DAT field size exceeds max value for ASCII-binary record",
                            bctValue, keArgumentFormat);
}

KResult ANImageAsciiBinaryRecord::CheckConsistency(const ANCheck& check) {
  K_TRY(ANAsciiBinaryRecord::CheckConsistency(check));
  K_TRY(CheckDataSize(check, *this));
  K_TRY(CheckPresence(check, *this));
  K_TRY(CheckScanScales(check, *this));
  if (!HasImage()) return 0;
  const ANFieldInfo* const colors = recordType->FindField(version, anColorSpace);
  Compression compression;
  ColorSpace colorSpace;
  KUInt8 depth;
  K_TRY(ANImageAsciiBinaryRecordGetCompressionAlgorithm(this, &compression));
  K_TRY(ANImageAsciiBinaryRecordGetColorSpace(this, &colorSpace));
  K_TRY(ANImageAsciiBinaryRecordGetBitsPerPixel(this, &depth));
  return ANImageCompressionIsCompatible(compression, depth, colorSpace)
             ? KResult(0)
             : check.Report(colors ? colors->number : 13, -1,
                            u"CGA, BPX and CSP field values are incompatible in an image ASCII-binary record",
                            bctConsistency, keArgumentFormat);
}

KResult ANImageAsciiBinaryRecord::CanChangeVersion(KVersion newVersion) {
  ANPacking packing;
  K_TRY(ANAsciiBinaryRecord::CanChangeVersion(newVersion));
  K_TRY(ANGetValue(this, anCompressionAlgorithm, {}, &packing));
  const bool stays = packing.algorithm == Compression::Unspecified ||
                     newVersion >= ANFirstVersionOf(packing.algorithm, {*this, newVersion}, true);
  return stays ? KResult(0)
               : KErrorReportW(keInvalidOperation,
                               u"Can not change version of the image ASCII-binary record because CGA field "
                               u"value is not valid in the specified version");
}

// ---- Pictures ----

KResult ANImageAsciiBinaryRecord::SetCompression(KInt32 algorithm) {
  const ANPacking packing{Compression(algorithm)};
  return ANValues(this, anCompressionAlgorithm).SetOnly(&packing);
}

namespace {

struct Description {  // of a picture as the fields have it
  KInt32 width, height, horzScale, vertScale;
  KUInt8 depth;
  ColorSpace colorSpace;
};

// The picture without palette, planes and transparency, and grey where colours can't be told.
KResult Normalize(const ANImageAsciiBinaryRecord& record, HKImage hImage, KRef<KImage>& normalized) {
  const KPixelType type = KPixelFormatGetPixelType(hImage->pixelFormat);
  normalized = hImage;
  if (type == KPixelType::Undefined || record.version < an21) return 0;
  const bool isGray = type == KPixelType::Grayscale || record.IsFrictionRidge();
  const KInt32 bits =
      record.recordType->picture == ANPicture::Face ? 8 : KSampleFormatGetBitsPerChannel(hImage->pixelFormat);
  KPixelFormat wanted;
  K_TRY(KPixelFormatCreate(isGray ? KPixelType::Grayscale : KPixelType::Rgb, KExtraChannel::None,
                           isGray ? 1 : 3, KChannelFormat::UnsignedInteger, bits, 0, false, &wanted));
  return wanted == hImage->pixelFormat ? KResult(0)
                                       : KImageCreateFromImage(wanted, 0, hImage, 0, normalized.Out());
}

KResult CheckNew(const ANRecord& record, const ANLayout& layout, const auto& value) {
  const auto& [code, message, param] = layout.refusal;
  return layout.FaultOf(&value, {record, record.version}) ? KErrorReportW(code, message, param) : KResult(0);
}

KResult DescribeScales(const ANImageAsciiBinaryRecord& record, HKImage hImage, BdifScaleUnits units,
                       Description* pDescription) {
  if (hImage->resolutionIsAspectRatio != (units == BdifScaleUnits::None))
    return KErrorReportW(keArgument, u"Scale units do not match specified image resolution");
  const KDouble perInch = units == BdifScaleUnits::PixelsPerCentimeter ? 2.54 : 1;
  const KDouble horz = hImage->horzResolution / perInch, vert = hImage->vertResolution / perInch;
  const KDouble most = ANMostScale(record.version);
  if (!(horz <= most && vert <= most)) return KErrorReportW(keOverflow);
  const ANFingerScales& scales = anFingerScales[KInt32(units)];
  const KInt32 least = !record.IsFrictionRidge()                           ? 0
                       : record.flags & AN_LOW_FRICTION_RIDGE_PIXEL_SCALES ? scales.low
                                                                           : scales.least;
  if (!(horz >= least && vert >= least))
    return KErrorReportW(keBadModuleFormat,
                         u"Specified hImage resolution is less than minimal acceptable value");
  pDescription->horzScale = KInt32(std::floor(horz + 0.5));
  pDescription->vertScale = KInt32(std::floor(vert + 0.5));
  K_TRY(CheckNew(record, anHorzPixelScale, pDescription->horzScale));
  return CheckNew(record, anVertPixelScale, pDescription->vertScale);
}

// Why the record can't have these pixels, or NULL.
const KWChar* FaultOfPixels(const ANImageAsciiBinaryRecord& record, HKImage hImage, Compression compression,
                            Description* pDescription) {
  const KPixelFormat format = hImage->pixelFormat;
  const KPixelType type = KPixelFormatGetPixelType(format);
  pDescription->colorSpace = type == KPixelType::Grayscale ? ColorSpace::Gray
                             : type == KPixelType::Rgb     ? ColorSpace::RGB
                                                           : ColorSpace::Unspecified;
  if (pDescription->colorSpace == ColorSpace::Unspecified ||
      !ANIsColorSpace(pDescription->colorSpace, {record, record.version}))
    return u"Image color space is not compatible for hImage ASCII-binary record";
  if (KSampleFormatIsSeparated(format)) return u"Specified hImage pixel format must be non-separated";
  if (KSampleFormatIsIndexed(format)) return u"Specified hImage pixel format for image must be non-indexed";
  if (KSampleFormatGetExtraChannel(format) != KExtraChannel::None)
    return u"Specified hImage can not have extra channel";
  const KInt32 bits = KSampleFormatGetBitsPerChannel(format) * KSampleFormatGetChannelCount(format);
  if (KSampleFormatGetChannelFormat(format) != KChannelFormat::UnsignedInteger || bits > 99 ||
      !ANIsDepth(KUInt8(bits), {record, record.version}))
    return u"Specified image pixel format is not compatible with image ASCII-binary record";
  pDescription->depth = KUInt8(bits);
  if (!ANImageCompressionIsCompatible(compression, bits, pDescription->colorSpace))
    return u"Specified image pixel format is not compatible with the specified compression algorithm";
  KBoolean isLow = true, isHigh = true;
  const bool isUsual =
      (!hImage->minValue || KPixelFormatIsDefaultMinValue(hImage->minValue, format, &isLow) >= 0) &&
      (!hImage->maxValue || KPixelFormatIsDefaultMaxValue(hImage->maxValue, format, &isHigh) >= 0);
  return isUsual && isLow && isHigh ? nullptr : u"Specified hImage has non-default min and max values";
}

}  // namespace

KResult ANImageAsciiBinaryRecordSetImage(HANImageAsciiBinaryRecord hRecord, HKImage hImage, KUInt32) {
  K_NOT_NULL(hImage);
  BdifScaleUnits units;
  Compression compression;
  K_TRY(ANImageAsciiBinaryRecordGetScaleUnits(hRecord, &units));
  K_TRY(ANImageAsciiBinaryRecordGetCompressionAlgorithm(hRecord, &compression));
  const ANContext context{*hRecord, hRecord->version};
  if (!ANIsScaleUnits(KInt32(units), context))
    return KErrorReportW(keArgument, u"Scale units value is invalid for specified type record");
  if (context.version < ANFirstVersionOf(compression, context, false))
    return KErrorReportW(keArgument, u"Compression algorithm value is invalid for specified type record");
  KRef<KImage> upright, image;
  K_TRY(KImageGetUpright(hImage, upright.Out()));
  if (upright->width > KUInt32(K_INT_MAX) || !ANIsLineLength(KInt32(upright->width), context.version))
    return KErrorReportW(keArgument, u"Specified hImage width is not valid for specified version");
  if (upright->height > KUInt32(K_INT_MAX) || !ANIsLineLength(KInt32(upright->height), context.version))
    return KErrorReportW(keArgument, u"Specified hImage height is not valid for specified version");
  Description description{KInt32(upright->width), KInt32(upright->height)};
  K_TRY(DescribeScales(*hRecord, upright, units, &description));
  K_TRY(Normalize(*hRecord, upright, image));
  if (const KWChar* const fault = FaultOfPixels(*hRecord, image, compression, &description))
    return KErrorReportW(keBadModuleFormat, fault);

  KRef<KBuffer> data;  // all that can fail comes before the first change
  K_TRY(ANImageToRecordData(hRecord->ImageProfile(), image, compression, data.Out()));
  K_TRY(ANRecordBeginUpdate(hRecord));
  KResult result = ANImageAsciiBinaryRecordSetHorzLineLength(hRecord, description.width);
  if (result >= 0) result = ANImageAsciiBinaryRecordSetVertLineLength(hRecord, description.height);
  if (result >= 0) result = ANImageAsciiBinaryRecordSetHorzPixelScale(hRecord, description.horzScale);
  if (result >= 0) result = ANImageAsciiBinaryRecordSetVertPixelScale(hRecord, description.vertScale);
  if (result >= 0) result = ANImageAsciiBinaryRecordSetBitsPerPixel(hRecord, description.depth);
  if (result >= 0) result = ANImageAsciiBinaryRecordSetColorSpace(hRecord, description.colorSpace);
  if (result >= 0) result = ANRecordSetData(hRecord, data);
  KKeepFirst(result, ANRecordEndUpdate(hRecord));
  return result;
}

KResult ANImageAsciiBinaryRecordToImage(HANImageAsciiBinaryRecord hRecord, KUInt32 flags, HKImage* phImage) {
  KInt32 width, height, horzScale, vertScale;
  BdifScaleUnits units;
  ANPacking packing;
  KUInt8 depth;
  ColorSpace colorSpace;
  K_TRY(ANImageAsciiBinaryRecordGetHorzLineLength(hRecord, &width));
  K_NOT_NULL(phImage);
  K_TRY(ANImageAsciiBinaryRecordGetVertLineLength(hRecord, &height));
  K_TRY(ANImageAsciiBinaryRecordGetHorzPixelScale(hRecord, &horzScale));
  K_TRY(ANImageAsciiBinaryRecordGetVertPixelScale(hRecord, &vertScale));
  K_TRY(ANImageAsciiBinaryRecordGetScaleUnits(hRecord, &units));
  K_TRY(ANGetValue(hRecord, anCompressionAlgorithm, {}, &packing));
  K_TRY(ANImageAsciiBinaryRecordGetBitsPerPixel(hRecord, &depth));
  K_TRY(ANImageAsciiBinaryRecordGetColorSpace(hRecord, &colorSpace));
  if (depth == 0)
    return KErrorReportW(keArgumentOutOfRange, u"pRecord->bitsPerPixel is zero", u"pRecord->bitsPerPixel");
  if (units < BdifScaleUnits::None || units > BdifScaleUnits::PixelsPerCentimeter)
    return KErrorReportW(keNotImplemented);

  if (packing.algorithm == Compression::Vendor) {
    KBoolean isWsq;
    K_TRY(ANRecordDataIsWsq(hRecord, &isWsq));
    if (KStringViewW(packing.vendorName) != u"WSQ" || !isWsq ||
        !ANImageCompressionIsCompatible(Compression::WSQ_20, depth, colorSpace))
      return KErrorReportW(keNotSupported, u"Compression algorithm is vendor-defined");
    packing.algorithm = Compression::WSQ_20;
  }
  if (colorSpace == ColorSpace::Unspecified && hRecord->IsFrictionRidge()) colorSpace = ColorSpace::Gray;
  const auto perInch = [units](KInt32 scale) {
    return units == BdifScaleUnits::PixelsPerCentimeter ? KSingle(std::floor(scale * 2.54 + 0.5))
                                                        : KSingle(scale);
  };
  return ANRecordDataToImage(hRecord, KUInt32(std::max(width, 0)), KUInt32(std::max(height, 0)),
                             perInch(std::max(horzScale, 0)), perInch(std::max(vertScale, 0)),
                             units == BdifScaleUnits::None, packing.algorithm, depth, colorSpace, flags,
                             phImage);
}
