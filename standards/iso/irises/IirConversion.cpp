#include "standards/iso/irises/IirImages.h"

namespace {

using enum IirImageFormat;

// ---- Quality: a number in 1.0, and any number of blocks in 2.0 ----

KUInt8 NearestQuality(BdifStandard standard, KUInt8 score) {
  if (IirIsQualityValid(standard, score)) return score;
  if (standard == BdifStandard::Iso) return 100;  // which new images have
  return score < 26 ? 26 : kbqUnknown;
}

KResult ConvertQuality(const IirIrisImage& source, const IIRecord& sourceRecord, IirIrisImage& image) {
  const BdifStandard sourceStandard = source.edition.standard;
  BdifQualityBlock block{{source.quality}};
  if (source.edition.version == iir20)
    K_TRY(BdifQualityBlocksSelectLowest(source.qualityBlocks.begin(), source.qualityBlocks.count,
                                        sourceStandard, &block.score, nullptr, nullptr));
  if (image.edition.version == iir10) {
    image.quality = NearestQuality(image.edition.standard, block.score);
    return 0;
  }
  if (!BdifIsQualityScoreValid(block.score, image.edition.standard)) return 0;  // unknown, or out of range
  KUInt32 algorithm;
  K_TRY(BdifQualityAlgorithmToCbeffProductId(sourceRecord.cbeffProductId, sourceStandard, &algorithm));
  block.vendorId = BdifFormatIdGetOwner(algorithm);
  block.algorithmId = BdifFormatIdGetType(algorithm);
  return image.qualityBlocks.Add(block);
}

// ---- Data: what the other edition has no format for becomes lossless JPEG 2000 ----

constexpr bool IsJpeg2K(IirImageFormat value) { return value == Mono_JPEG_2000 || value == RGB_JPEG_2000; }

IirImageFormat ConvertFormat(IirImageFormat value, KUInt8 depth, KVersion target) {
  if (value == Mono_Raw && (target == iir10 || depth <= 8)) return value;
  return target == iir10 && depth > 16 ? RGB_JPEG_2000 : Mono_JPEG_2000;  // 2.0 has one code for both
}

KResult ConvertData(IirIrisImage& source, IirIrisImage& image) {
  const IirImageFormat from = source.picture.format, to = image.picture.format;
  if (from == to || (IsJpeg2K(from) && IsJpeg2K(to)) || !source.imageData)
    return BdifClone(&*source.imageData, &image.imageData);
  KRef<KImage> picture;
  K_TRY(IirIrisImageToKImage(&source, 0, picture.Out()));
  return IirIrisImageSetImage(&image, 0, picture);
}

// ---- What 1.0 says for all images, and 2.0 for each ----

void SetFromHeader(IirIrisImage& image, const IirHeader& header) {
  IirPicture& picture = image.picture;
  picture.format = ConvertFormat(header.imageFormat, header.intensityDepth, iir20);
  picture.horzOrientation = header.irisHorzOrientation;
  picture.vertOrientation = header.irisVertOrientation;
  picture.width = header.rawImageWidth;
  picture.height = header.rawImageHeight;
  picture.depth = header.intensityDepth;
  image.boundary.smallestDiameter = image.boundary.largestDiameter = header.irisDiameter;
}

struct SharedValue {
  KInt32 (*of)(const IirIrisImage& image);
  const KWChar* differs;
};
constexpr SharedValue sharedValues[] = {
    {[](const IirIrisImage& image) { return KInt32(image.picture.depth); },
     u"IirIrisImage headers contain different intensityDepth values."},
    {[](const IirIrisImage& image) { return KInt32(image.picture.height); },
     u"IirIrisImage headers contain different imageHeight values."},
    {[](const IirIrisImage& image) { return KInt32(image.picture.width); },
     u"IirIrisImage headers contain different imageWidth values."},
    {[](const IirIrisImage& image) { return KInt32(image.picture.format); },
     u"IirIrisImage headers contain different imageFormat values."},
    {[](const IirIrisImage& image) { return KInt32(image.boundary.largestDiameter); },
     u"IirIrisImage headers contain different irisDiameterLargest values."},
    {[](const IirIrisImage& image) { return KInt32(image.picture.vertOrientation); },
     u"IirIrisImage headers contain different irisVertOrientation values."},
    {[](const IirIrisImage& image) { return KInt32(image.picture.horzOrientation); },
     u"IirIrisImage headers contain different irisHorzOrientation values."},
};

KResult SetFromImages(IirHeader& header, const IIRecord& source) {
  if (source.views.count == 0) return 0;
  for (const SharedValue& value : sharedValues)
    K_TRY(BdifCheckSame<IirIrisImage>(source, value.of, value.differs));
  const auto& first = static_cast<const IirIrisImage&>(*source.views[0]);
  header.imageFormat = ConvertFormat(first.picture.format, first.picture.depth, iir10);
  header.irisHorzOrientation = first.picture.horzOrientation;
  header.irisVertOrientation = first.picture.vertOrientation;
  header.rawImageWidth = first.picture.width;
  header.rawImageHeight = first.picture.height;
  header.intensityDepth = first.picture.depth;
  header.irisDiameter = first.boundary.largestDiameter;
  return 0;
}

// ---- Images ----

KResult CopyAll(IirIrisImage& image, const IirIrisImage& source) {
  image.capture = source.capture;
  image.quality = source.quality;
  image.picture = source.picture;
  image.boundary = source.boundary;
  return image.qualityBlocks.CopyFrom(source.qualityBlocks);
}

KResult ConvertImage(IirIrisImage& source, const IIRecord& sourceRecord, const IIRecord& record,
                     HIirIrisImage* phIrisImage) {
  const auto& [standard, version] = record.edition;
  KRef<IirIrisImage> image;
  K_TRY(IirIrisImageCreate(standard, version, 0, image.Out()));
  image->position = source.position;
  if (source.edition.version == version) {
    K_TRY(CopyAll(*image, source));
  } else {
    image->picture.rotationAngle = source.picture.rotationAngle;
    image->picture.rotationAngleUncertainty = source.picture.rotationAngleUncertainty;
    if (version == iir20) SetFromHeader(*image, sourceRecord);
    record.ShareWith(*image);
  }
  if (source.edition != record.edition) K_TRY(ConvertQuality(source, sourceRecord, *image));
  K_TRY(ConvertData(source, *image));
  *phIrisImage = image.Detach();
  return 0;
}

}  // namespace

KResult IIRecordCreateFromIIRecord(HIIRecord hSrcRecord, KUInt32 flags, BdifStandard standard,
                                   KVersion version, HIIRecord* phRecord) {
  K_NOT_NULL(hSrcRecord);
  K_NOT_NULL(phRecord);
  if (standard == BdifStandard::Ansi && version == iir20)
    return KErrorReportW(keNotImplemented, u"Ansi standard is not supported in version 2.0.");
  const IIRecord& source = *hSrcRecord;
  KRef<IIRecord> record;
  K_TRY(IIRecordCreate(standard, version, flags, record.Out()));
  if (source.edition.version == iir10 && version == iir10)
    static_cast<IirHeader&>(*record) = source;
  else if (version == iir10)
    K_TRY(SetFromImages(*record, source));
  if (standard == BdifStandard::Iso) record->guid = {};
  K_TRY(BdifProductIdConvert(source.edition.standard, source.cbeffProductId, *record,
                             u"IIRecord specified by hSrcRecord has invalid CbeffProductId value",
                             &record->cbeffProductId));
  for (const KRef<BdifView>& view : source.views) {
    KRef<IirIrisImage> image;
    K_TRY(ConvertImage(static_cast<IirIrisImage&>(*view), source, *record, image.Out()));
    K_TRY(record->Attach(image));
  }
  *phRecord = record.Detach();
  return 0;
}

KResult IIRecord::Clone(HKObject* phClone) {
  HIIRecord hClone;
  K_TRY(IIRecordCreateFromIIRecord(this, flags, edition.standard, edition.version, &hClone));
  *phClone = hClone;
  return 0;
}
