#include "media/formats/tiff/TiffLayout.h"

#include "core/object/KError.h"

namespace {

KResult Refuse(const KWChar* message = nullptr) { return KErrorReportW(keFormat, message); }

KUInt64 PartsOver(KUInt32 size, KUInt32 partSize) { return (KUInt64(size) + partSize - 1) / partSize; }

bool IsCountOfParts(const TiffTags& tags, KUInt64 countOfPlane) {
  const bool isPlanar = tags.planarConfiguration == TiffPlanarConfiguration::Planar;
  const KUInt64 planeCount = isPlanar ? tags.samplesPerPixel : 1;
  return tags.dataPartCount % planeCount == 0 && tags.dataPartCount / planeCount == countOfPlane;
}

KResult CompleteStrips(const TiffInfo& info, TiffTags& tags) {
  tags.tileWidth = tags.tileHeight = tags.tilesHorz = tags.tilesVert = 0;
  return IsCountOfParts(tags, PartsOver(info.height, tags.rowsPerStrip)) ? KResult(0) : Refuse();
}

KResult CompleteTiles(const TiffInfo& info, TiffTags& tags) {
  tags.rowsPerStrip = 0;
  if (tags.tileWidth == 0 || tags.tileHeight == 0) return Refuse(u"Invalid TIFF tile size");
  const KUInt64 across = PartsOver(info.width, tags.tileWidth),
                down = PartsOver(info.height, tags.tileHeight);
  if (!IsCountOfParts(tags, across * down)) return Refuse(u"Incorrect TIFF tile count");
  tags.tilesHorz = KInt32(across);
  tags.tilesVert = KInt32(down);
  return 0;
}

KResult CheckSamples(const TiffTags& tags) {
  const KInt32 count = tags.samplesPerPixel, extraCount = tags.extraSamples;
  const auto isWithColors = [=](KInt32 colorCount) {  // a sample more may go without being told
    return count == colorCount + extraCount || (count == colorCount + 1 && extraCount == 0);
  };
  switch (tags.photometricInterpretation) {
    case TiffPhotometricInterpretation::WhiteIsZero:
    case TiffPhotometricInterpretation::BlackIsZero:
      return isWithColors(1) ? KResult(0)
                             : Refuse(
                                   u"Invalid TIFF SamplesPerPixel or ExtraSamplesCount for monochrome "
                                   u"PhotometricInterpretation");
    case TiffPhotometricInterpretation::RGB:
      return isWithColors(3) ? KResult(0)
                             : Refuse(
                                   u"Invalid TIFF SamplesPerPixel or ExtraSamplesCount for RGB "
                                   u"PhotometricInterpretation");
    case TiffPhotometricInterpretation::RGB_Palette: {
      if (count != 1) return Refuse(u"TIFF SamplesPerPixel value is not 1 for indexed image");
      if (extraCount != 0) return Refuse(u"TIFF ExtraSamples defined for indexed image");
      const TiffSampleInfo& sample = tags.Samples()[0];
      if (sample.format != TiffSampleFormat::UnsignedInteger)
        return Refuse(u"Invalid TIFF pixel format for indexed image");
      const KInt64 colorCount = sample.bitCount < 30 ? 1 << sample.bitCount : 0;
      if (colorCount == 0 || !tags.colorMap || tags.colorMap->valuesLength != 3 * colorCount)
        return Refuse(u"Inconsistent number of colors in TIFF palette");
      return 0;
    }
    default:
      return 0;
  }
}

}  // namespace

KResult TiffCompleteLayout(HTiffInfo hInfo) {
  TiffTags& tags = hInfo->tags;
  if (hInfo->width == 0 || hInfo->height == 0 ||
      tags.photometricInterpretation == TiffPhotometricInterpretation(-1) || tags.dataPartCount == 0)
    return Refuse(u"At least one of the required TIFF tags is missing");
  if (tags.tileWidth != 0 && tags.tileHeight != 0) tags.dataOrganization = TiffDataOrganization::Tiles;
  const bool isTiled = tags.dataOrganization == TiffDataOrganization::Tiles;
  if (tags.DataParts()[0].byteCount == 0 && tags.compression != TiffCompression::Uncompressed)
    return Refuse(isTiled ? u"TIFF TileByteCounts not defined even though compression is used" : nullptr);
  K_TRY(isTiled ? CompleteTiles(*hInfo, tags) : CompleteStrips(*hInfo, tags));
  K_TRY(CheckSamples(tags));
  if (tags.sMinSampleValue && tags.sMinSampleValue->valuesLength != tags.samplesPerPixel)
    return Refuse(u"Invalid TIFF SMinSampleValue count");
  if (tags.sMaxSampleValue && tags.sMaxSampleValue->valuesLength != tags.samplesPerPixel)
    return Refuse(u"Invalid TIFF SMaxSampleValue count");
  return 0;
}
