#include "media/formats/tiff/TiffPixelFormat.h"

#include <algorithm>

#include "core/object/KType.h"
#include "media/formats/tiff/TiffReader.h"

namespace {

KResult Refuse(const KWChar* message = nullptr) { return KErrorReportW(keNotSupported, message); }

bool IsFacsimile(TiffCompression compression) {
  return compression == TiffCompression::Group3Fax || compression == TiffCompression::Group4Fax;
}

KResult CheckStorage(const TiffInfo& info) {
  const TiffTags& tags = info.tags;
  if (info.width > KUInt32(K_INT_MAX) || info.height > KUInt32(K_INT_MAX))
    return Refuse(u"One of image dimensions too large.");
  if (!IsFacsimile(tags.compression) && tags.compression != TiffCompression::Uncompressed &&
      tags.compression != TiffCompression::LZW && tags.compression != TiffCompression::PackBits)
    return Refuse(u"Not supported compression type");
  if (!KEnumIsValid(tags.fillOrder)) return Refuse(u"Not supported fill order");
  if (!KEnumIsValid(tags.planarConfiguration)) return Refuse(u"Not supported planar configuration");
  return 0;
}

struct Format {  // as a pixel format is put together
  KPixelType pixelType = KPixelType::Undefined;
  KExtraChannel extraChannel = KExtraChannel::None;
  KInt32 channelCount = 0;
  KChannelFormat channelFormat = KChannelFormat::UnsignedInteger;
  KInt32 bitsPerChannel = 0, bitsPerIndex = 0;
};

KResult GetChannels(const TiffTags& tags, Format& format) {
  constexpr KUInt32 bitCounts[] = {1, 2, 4, 8, 16, 32, 64};
  const auto samples = tags.Samples();
  const TiffSampleInfo first = samples.empty() ? TiffSampleInfo() : samples[0];
  if (std::ranges::count(bitCounts, first.bitCount) == 0 ||
      (IsFacsimile(tags.compression) && first.bitCount > 1))
    return Refuse(u"Not supported bits per channel value");
  if (first.bitCount < 8 && samples.size() > 1) return Refuse();
  if (first.format < TiffSampleFormat::UnsignedInteger || first.format > TiffSampleFormat::FloatingPoint)
    return Refuse(u"Not supported sample format");
  for (const TiffSampleInfo& sample : samples)
    if (sample.bitCount != first.bitCount || sample.format != first.format) return Refuse();
  format.channelCount = tags.samplesPerPixel;
  format.channelFormat = KChannelFormat(KInt32(first.format) - 1);
  format.bitsPerChannel = KInt32(first.bitCount);
  return 0;
}

KResult GetExtraChannel(const TiffTags& tags, Format& format) {
  if (tags.extraSamples == 0) return 0;
  if (tags.extraSamples > 1) return Refuse(u"Not supported extra sample count");
  const TiffExtraSampleType type = tags.Samples().back().extraType;
  if (tags.samplesPerPixel < 2) return Refuse();
  if (type == TiffExtraSampleType::UnassociatedAlpha)
    format.extraChannel = KExtraChannel::Alpha;
  else if (type == TiffExtraSampleType::AssociatedAlpha)
    format.extraChannel = KExtraChannel::PAlpha;
  else
    return Refuse();
  return 0;
}

KResult SetColors(const TiffTags& tags, KPixelType pixelType, KInt32 colorCount, Format& format) {
  format.pixelType = pixelType;
  if (format.channelCount == colorCount + tags.extraSamples) return 0;
  if (format.channelCount != colorCount + 1) return Refuse();
  format.extraChannel = KExtraChannel::PAlpha;  // it isn't told
  return 0;
}

KResult SetPalette(const TiffTags& tags, Format& format) {
  struct ColorType {
    KTypeCode code;
    KChannelFormat format;
    KInt32 bits;
  };
  using enum KChannelFormat;
  static constexpr ColorType colorTypes[] = {
      {KTypeCode::Byte, UnsignedInteger, 8},    {KTypeCode::SByte, SignedInteger, 8},
      {KTypeCode::UInt16, UnsignedInteger, 16}, {KTypeCode::Int16, SignedInteger, 16},
      {KTypeCode::UInt32, UnsignedInteger, 32}, {KTypeCode::Int32, SignedInteger, 32},
      {KTypeCode::Single, FloatingPoint, 32},   {KTypeCode::Double, FloatingPoint, 64},
  };
  const KTypeCode code = tags.colorMap ? tags.colorMap->valueType->declaration.typeCode : KTypeCode::None;
  const ColorType* const pType = std::ranges::find(colorTypes, code, &ColorType::code);
  if (pType == std::end(colorTypes)) return Refuse();
  format = {.pixelType = KPixelType::Rgb,
            .channelCount = 3,
            .channelFormat = pType->format,
            .bitsPerChannel = pType->bits,
            .bitsPerIndex = format.bitsPerChannel};
  return 0;
}

KResult SetPixelType(const TiffTags& tags, KUInt32 flags, Format& format) {
  switch (tags.photometricInterpretation) {
    case TiffPhotometricInterpretation::WhiteIsZero:
    case TiffPhotometricInterpretation::BlackIsZero:
      return SetColors(tags, KPixelType::Grayscale, 1, format);
    case TiffPhotometricInterpretation::RGB:
      return SetColors(tags, KPixelType::Rgb, 3, format);
    case TiffPhotometricInterpretation::RGB_Palette:
      return SetPalette(tags, format);
    default:
      if (!(flags & tiffUndefinedPixels)) return Refuse(u"Unknown pixel type not supported");
      format.extraChannel = KExtraChannel::None;
      return 0;
  }
}

bool IsPossible(TiffPredictor predictor, const Format& format) {
  const bool isFloat = format.channelFormat == KChannelFormat::FloatingPoint;
  return predictor == TiffPredictor::None ||
         (predictor == TiffPredictor::HorizontalDifferencing && format.bitsPerChannel >= 8 && !isFloat) ||
         (predictor == TiffPredictor::FPHorizontalDifferencing && isFloat);
}

}  // namespace

KResult TiffPixelFormatFromInfo(HTiffInfo hInfo, KUInt32 flags, KPixelFormat* pPixelFormat) {
  K_NOT_NULL(hInfo);
  K_NOT_NULL(pPixelFormat);
  const TiffTags& tags = hInfo->tags;
  Format format;
  K_TRY(CheckStorage(*hInfo));
  K_TRY(GetChannels(tags, format));
  K_TRY(GetExtraChannel(tags, format));
  K_TRY(SetPixelType(tags, flags, format));
  if (!IsPossible(tags.predictor, format)) return Refuse();
  const bool isSeparated =
      tags.planarConfiguration == TiffPlanarConfiguration::Planar && tags.samplesPerPixel > 1;
  return KPixelFormatCreate(format.pixelType, format.extraChannel, format.channelCount, format.channelFormat,
                            format.bitsPerChannel, format.bitsPerIndex, isSeparated, pPixelFormat);
}
