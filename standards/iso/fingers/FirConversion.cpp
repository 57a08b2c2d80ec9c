#include "core/object/KError.h"
#include "standards/iso/fingers/FIRecord.h"

namespace {

using enum BdifStandard;
using enum FirImageCompressionAlgorithm;

// ---- Views ----

// Quality is a number in 1.0, one block in 2.5, and any number of blocks in 2.0.
KResult ConvertQuality(FirFingerView& view, const FirFingerView& source, const FIRecord& sourceRecord) {
  const BdifStandard sourceStandard = source.edition.standard;
  BdifQualityBlock block{{source.imageQuality}};
  if (source.edition.version == fir10) {
    KUInt32 algorithm;
    K_TRY(BdifQualityAlgorithmToCbeffProductId(sourceRecord.cbeffProductId, sourceStandard, &algorithm));
    block.vendorId = BdifFormatIdGetOwner(algorithm);
    block.algorithmId = BdifFormatIdGetType(algorithm);
    const bool isSaid = block.score != kbqUnknown || view.edition.standard == Ansi;
    return isSaid ? view.qualityBlocks.Add(block) : KResult(0);
  }
  if (source.edition.version == fir25 && view.edition.version == fir20)
    return BdifQualityBlocksFromAnsi(source.qualityBlocks, view.qualityBlocks);
  const bool hasIds = view.edition.version != fir10;
  K_TRY(BdifQualityBlocksSelect(source.qualityBlocks.begin(), source.qualityBlocks.count, sourceStandard,
                                &block.score, hasIds ? &block.vendorId : nullptr,
                                hasIds ? &block.algorithmId : nullptr));
  view.imageQuality = block.score;
  return hasIds ? view.qualityBlocks.Add(block) : KResult(0);
}

// Most ANSI readers want the quality of 1.0 left open.
KResult AdjustImageQuality(FirFingerView& view, const BdifEdition& source) {
  const auto& [standard, version] = view.edition;
  if (version != fir10) return 0;
  const bool isOpen = !(view.flags & FIR_ALLOW_ANSI_IMAGE_QUALITY) || view.imageQuality == kbqFailed;
  if (standard == Ansi && source != view.edition && isOpen) view.imageQuality = kbqUnknown;
  return FirIsImageQualityValid(standard, view.flags, view.imageQuality)
             ? KResult(0)
             : KErrorReportW(keArgument, u"Source finger view has invalid ImageQuality value");
}

KResult CopySegments(FirFingerView& view, const FirFingerView& source) {
  for (const KRef<FirFingerViewSegment>& segment : source.fingerSegments) {
    KRef<FirFingerViewSegment> copy;
    K_TRY(BdifClone(&*segment, &copy));
    if (view.edition != source.edition) {
      copy->fingerOrientation = 0;
      if (!FirIsSegmentPositionValid(view.edition.version, copy->fingerPosition))
        copy->fingerPosition = BdifFPPosition::Unknown;
    }
    K_TRY(view.fingerSegments.Join(&view, view.fingerSegments.count, copy));
  }
  return 0;
}

// Where no fingers were found, ANSI has one segment, of the whole image, and ISO none. Only ISO can say that
// there are several fingers, or that one was found.
KResult ConvertSegmentation(FirFingerView& view, const FirFingerView& source) {
  using enum BdifFPSegmentationStatus;
  const bool isFound = source.segmentation.status == Successful;
  if (source.segmentation.status == MultiFingerImpression ||
      (isFound && FirMeansFailure(view.edition.standard, source.fingerSegments.count)))
    return 0;
  view.segmentation = source.segmentation;
  if (source.segmentation.status != Failed) return CopySegments(view, source);
  if (view.edition.standard == Iso) return 0;
  const KPoint last{std::max<KInt32>(source.horzLineLength, 1) - 1,
                    std::max<KInt32>(source.vertLineLength, 1) - 1};
  KRef<FirFingerViewSegment> whole;
  K_TRY(FirFingerViewSegmentCreate(whole.Out()));
  whole->fingerQuality = kbqUnknown;
  K_TRY(whole->coordinates.AddRange(std::array{KPoint(), last}));
  return view.fingerSegments.Join(&view, 0, whole);
}

KResult CopyAll(FirFingerView& view, const FirFingerView& source) {
  view.captureDateAndTime = source.captureDateAndTime;
  view.captureDeviceTechnology = source.captureDeviceTechnology;
  view.captureDeviceVendorId = source.captureDeviceVendorId;
  view.captureDeviceTypeId = source.captureDeviceTypeId;
  view.imageQuality = source.imageQuality;
  view.segmentation = source.segmentation;
  view.comment = source.comment;
  K_TRY(view.qualityBlocks.CopyFrom(source.qualityBlocks));
  K_TRY(view.certificationBlocks.CopyFrom(source.certificationBlocks));
  K_TRY(view.annotations.CopyFrom(source.annotations));
  K_TRY(view.vendorExtendedData.CopyFrom(source.vendorExtendedData));
  return CopySegments(view, source);
}

KResult CopyWhatBothHave(FirFingerView& view, const FirFingerView& source, const FIRecord& sourceRecord) {
  if (view.edition.version == fir20) view.captureDeviceTypeId = sourceRecord.captureDeviceId;
  K_TRY(ConvertQuality(view, source, sourceRecord));
  if (view.edition.version == fir10 || source.edition.version == fir10) return 0;
  view.comment = source.comment;
  for (const BdifFPAnnotation& annotation : source.annotations)
    if (FirIsAnnotationPositionValid(view.edition.standard, annotation.fingerPosition))
      K_TRY(view.annotations.Add(annotation));
  return ConvertSegmentation(view, source);
}

// ---- Records ----

// What stands in each view, and in records of 1.0: all views must agree. Later views have other names for it.
struct SharedValue {
  KInt32 (*of)(const FirFingerView& view);
  const KWChar *differs20, *differs25;
};
constexpr SharedValue imageValues[] = {
    {[](const FirFingerView& view) { return KInt32(view.image.scaleUnits); },
     u"FirFingerView headers contain different scaleUnits values.",
     u"FirFingerView headers contain different scaleUnits values."},
    {[](const FirFingerView& view) { return KInt32(view.image.horzScanResolution); },
     u"FirFingerView headers contain different horzScanSpatialSamplingRate values.",
     u"FirFingerView headers contain different horzScanResolution values."},
    {[](const FirFingerView& view) { return KInt32(view.image.vertScanResolution); },
     u"FirFingerView headers contain different vertScanSpatialSamplingRate values.",
     u"FirFingerView headers contain different vertScanResolution values."},
    {[](const FirFingerView& view) { return KInt32(view.image.horzImageResolution); },
     u"FirFingerView headers contain different horzImageSpatialSamplingRate values.",
     u"FirFingerView headers contain different horzImageResolution values."},
    {[](const FirFingerView& view) { return KInt32(view.image.vertImageResolution); },
     u"FirFingerView headers contain different vertImageSpatialSamplingRate values.",
     u"FirFingerView headers contain different vertImageResolution values."},
    {[](const FirFingerView& view) { return KInt32(view.image.pixelDepth); },
     u"FirFingerView headers contain different bitDepth values.",
     u"FirFingerView headers contain different bitDepth values."},
};

constexpr FirImageCompressionAlgorithm WithoutLossless(FirImageCompressionAlgorithm value) {
  return value == JPEG_2000_Lossless ? JPEG_2000 : value;  // the files say for themselves which they are
}

KUInt16 DeviceIdIn(const FIRecord& record, KUInt16 value) {
  return record.edition.standard == Ansi && value > firMaxAnsiDeviceId ? KUInt16(0) : value;
}

KResult MoveToRecord(FIRecord& record, const FIRecord& source) {  // from views that have more
  const bool isFrom20 = source.edition.version == fir20;
  if (source.views.count == 0) return 0;
  const auto& first = static_cast<const FirFingerView&>(*source.views[0]);
  if (isFrom20) {
    K_TRY(BdifCheckSame<FirFingerView>(
        source, [](const auto& view) { return WithoutLossless(view.image.compression); },
        u"FirFingerView headers contain different imageCompressionAlgorithm values."));
    K_TRY(BdifCheckSame<FirFingerView>(
        source, [&](const auto& view) { return DeviceIdIn(record, view.captureDeviceTypeId); },
        u"FirFingerView headers contain different captureDeviceTypeId values."));
    record.captureDeviceId = DeviceIdIn(record, first.captureDeviceTypeId);
    record.image.compression = WithoutLossless(first.image.compression);
  }
  if (record.edition.version != fir10) return 0;
  for (const SharedValue& value : imageValues)
    K_TRY(BdifCheckSame<FirFingerView>(source, value.of, isFrom20 ? value.differs20 : value.differs25));
  const FirImageCompressionAlgorithm compression = record.image.compression;
  record.image = first.image;
  record.image.compression = compression;
  return 0;
}

KResult ConvertHeader(FIRecord& record, const FIRecord& source) {
  constexpr KUInt16 isoOnlyLevel = 35, levelBelow = 30;
  const KVersion from = source.edition.version, to = record.edition.version;
  if (from != to && to == fir20) return 0;
  record.captureDeviceId = DeviceIdIn(record, source.captureDeviceId);
  record.imageAcquisitionLevel = source.imageAcquisitionLevel;
  if (record.edition.standard == Ansi && source.imageAcquisitionLevel == isoOnlyLevel)
    record.imageAcquisitionLevel = levelBelow;
  if (from == to) {
    record.image = source.image;
    record.certificationFlag = source.certificationFlag;
    return 0;
  }
  record.image.compression = WithoutLossless(source.image.compression);
  return from == fir10 ? KResult(0) : MoveToRecord(record, source);
}

}  // namespace

KResult FirFingerViewConvert(HFIRecord hRecord, HFirFingerView hSrcFingerView, BdifFPPosition position,
                             KUInt32 flags, HFirFingerView* phFingerView) {
  K_NOT_NULL(phFingerView);
  K_NOT_NULL(hSrcFingerView);
  K_NOT_NULL(hRecord);
  const FirFingerView& source = *hSrcFingerView;
  const KVersion from = source.edition.version, to = hRecord->edition.version;
  const KRef<FIRecord> sourceRecord = BdifViewRecord<FIRecord>(source);
  KRef<FirFingerView> view;
  K_TRY(FirFingerViewCreate(hRecord->edition.standard, to, flags, view.Out()));
  if (!sourceRecord) return KErrorReportW(keNullReference);

  if (from != fir10 || from == to) position = source.position;
  if (FirIsPositionValid(to, position)) view->position = position;
  if (to != fir10) view->image = FirFingerViewGetImageSettings(source, sourceRecord);
  if (to == fir25) view->image.compression = NotBitPacked;  // the record has it
  K_TRY(from == to ? CopyAll(*view, source) : CopyWhatBothHave(*view, source, *sourceRecord));
  K_TRY(AdjustImageQuality(*view, source.edition));
  if (FirIsImpressionTypeValid(to, source.impressionType)) view->impressionType = source.impressionType;
  view->horzLineLength = source.horzLineLength;
  view->vertLineLength = source.vertLineLength;
  K_TRY(BdifClone(&*source.imageData, &view->imageData));
  *phFingerView = view.Detach();
  return 0;
}

KResult FIRecordCreateFromFIRecord(HFIRecord hSrcRecord, KUInt32 flags, BdifStandard standard,
                                   KVersion version, HFIRecord* phRecord) {
  K_NOT_NULL(hSrcRecord);
  K_NOT_NULL(phRecord);
  KRef<FIRecord> record;
  K_TRY(FIRecordCreate(standard, version, flags, record.Out()));
  K_TRY(BdifProductIdConvert(hSrcRecord->edition.standard, hSrcRecord->cbeffProductId, *record,
                             u"FIRecord specified by hSrcRecord has invalid CbeffProductId value",
                             &record->cbeffProductId));
  K_TRY(ConvertHeader(*record, *hSrcRecord));
  for (const KRef<BdifView>& source : hSrcRecord->views) {
    KRef<FirFingerView> view;
    const auto hSource = static_cast<HFirFingerView>(&*source);
    K_TRY(FirFingerViewConvert(record, hSource, hSource->position, flags, view.Out()));
    K_TRY(record->Restore(view));
  }
  if (hSrcRecord->edition.version == fir20 && version != fir20)
    record->imageAcquisitionLevel = FirChooseLevel(record->Images(), standard);
  *phRecord = record.Detach();
  return 0;
}

KResult FIRecord::Clone(HKObject* phClone) {
  HFIRecord hClone;
  K_TRY(FIRecordCreateFromFIRecord(this, flags, edition.standard, edition.version, &hClone));
  *phClone = hClone;
  return 0;
}
