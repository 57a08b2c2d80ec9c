#include "standards/iso/minutiae/FmrConversion.h"

#include <algorithm>

#include "standards/iso/minutiae/FmrNeighborSlots.h"

namespace {

// ---- Views ----

constexpr KInt32 ConvertAngle(KInt32 angle, BdifStandard target) {
  return target == BdifStandard::Iso ? (256 * angle + 90) / 180 % 256 : (180 * angle + 128) / 256 % 180;
}

void ConvertAngles(FmrFingerView& view, BdifStandard source) {
  const BdifStandard target = view.edition.standard;
  if (source == target) return;
  const auto convert = [=](auto&... angles) {
    ((angles = angles < 0 ? angles : ConvertAngle(angles, target)), ...);
  };
  for (FmrMinutia& minutia : view.minutiae) minutia.angle = KUInt8(ConvertAngle(minutia.angle, target));
  for (FmrCore& core : view.cores) convert(core.angle);
  for (FmrDelta& delta : view.deltas) convert(delta.angle1, delta.angle2, delta.angle3);
}

void ConvertMinutiaQualities(FmrFingerView& view, KVersion source) {
  const KVersion target = view.edition.version;
  if (source == target) return;
  for (FmrMinutia& minutia : view.minutiae)
    if (!FmrIsMinutiaQualityValid(target, minutia.quality) || (source == fmr20 && minutia.quality == 0))
      minutia.quality = target == fmr20 ? 0 : kbqUnknown;
}

KResult SelectQuality(const FmrFingerView& source, BdifQualityBlock* pBlock) {
  return BdifQualityBlocksSelect(source.qualityBlocks.begin(), source.qualityBlocks.count,
                                 source.edition.standard, &pBlock->score, &pBlock->vendorId,
                                 &pBlock->algorithmId);
}

// Quality is a number in 2.0, one block in 3.5, and any number of blocks in 3.0.
KResult ConvertQuality(FmrFingerView& view, const FmrFingerView& source, const FMRecord& sourceRecord) {
  BdifQualityBlock block;
  if (source.edition.version == view.edition.version) {
    view.fingerQuality = source.fingerQuality;
    return view.qualityBlocks.CopyFrom(source.qualityBlocks);
  }
  if (source.edition.version == fmr20) {
    KUInt32 algorithm;
    K_TRY(BdifQualityAlgorithmToCbeffProductId(sourceRecord.cbeffProductId, source.edition.standard,
                                               &algorithm));
    block = {{source.fingerQuality, BdifFormatIdGetOwner(algorithm), BdifFormatIdGetType(algorithm)}};
    return view.qualityBlocks.Add(block);
  }
  if (source.edition.version == fmr35 && view.edition.version == fmr30)
    return BdifQualityBlocksFromAnsi(source.qualityBlocks, view.qualityBlocks);
  K_TRY(SelectQuality(source, &block));
  view.fingerQuality = std::min<KUInt8>(block.score, 100);
  return view.edition.version == fmr20 ? KResult(0) : view.qualityBlocks.Add(block);
}

KResult CopyHeader(FmrFingerView& view, const FmrFingerView& source, const FMRecord& sourceRecord) {
  if (view.edition.version == fmr20) return 0;
  FmrImage image;
  K_TRY(FmrFingerViewGetImage(source, &image));
  view.sizeX = image.sizeX;
  view.sizeY = image.sizeY;
  view.horzImageResolution = image.horzResolution;
  view.vertImageResolution = image.vertResolution;
  view.minutiaeQualityFlag = view.edition.version == fmr30;
  if (source.edition.version != view.edition.version) {
    if (view.edition.version == fmr30 && sourceRecord.captureEquipmentId != 0) {
      view.captureDeviceTypeId = sourceRecord.captureEquipmentId;
      view.captureDeviceVendorId = bdifUnknownVendorId;
    }
    return 0;
  }
  view.minutiaeQualityFlag = source.minutiaeQualityFlag;
  view.captureDateAndTime = source.captureDateAndTime;
  view.captureDeviceTechnology = source.captureDeviceTechnology;
  view.captureDeviceVendorId = source.captureDeviceVendorId;
  view.captureDeviceTypeId = source.captureDeviceTypeId;
  view.horzScanResolution = source.horzScanResolution;
  view.vertScanResolution = source.vertScanResolution;
  view.ridgeEndingType = source.ridgeEndingType;
  return view.certificationBlocks.CopyFrom(source.certificationBlocks);
}

// ---- Records ----

// What stands in each view of one edition, and in the record of another: all views must agree.
struct SharedValue {
  KUInt16 (*of)(const FmrFingerView& view);
  KUInt16 FMRecord::*to;
  const KWChar* differs;
};
constexpr SharedValue equipmentId{
    [](const FmrFingerView& view) {  // a wider number has no place in 2.0
      return view.captureDeviceTypeId > 0x0FFF ? KUInt16(0) : view.captureDeviceTypeId;
    },
    &FMRecord::captureEquipmentId, u"FirFingerView headers contain different captureEquipmentId values."};
constexpr SharedValue imageValues[] = {
    {[](const FmrFingerView& view) { return view.sizeX; }, &FMRecord::sizeX,
     u"FirFingerView headers contain different sizeX values."},
    {[](const FmrFingerView& view) { return view.sizeY; }, &FMRecord::sizeY,
     u"FirFingerView headers contain different sizeY values."},
    {[](const FmrFingerView& view) { return view.horzImageResolution; }, &FMRecord::resolutionX,
     u"FirFingerView headers contain different resolutionX values."},
    {[](const FmrFingerView& view) { return view.vertImageResolution; }, &FMRecord::resolutionY,
     u"FirFingerView headers contain different resolutionY values."},
};

KResult MoveToRecord(FMRecord& record, const FMRecord& source, const SharedValue& value) {
  K_TRY(BdifCheckSame<FmrFingerView>(source, value.of, value.differs));
  if (source.views.count > 0) record.*value.to = value.of(static_cast<FmrFingerView&>(*source.views[0]));
  return 0;
}

KResult CopyHeader(FMRecord& record, const FMRecord& source) {
  const KVersion from = source.edition.version, to = record.edition.version;
  const auto fitsEquipmentId = [&](KUInt16 id) { return to == fmr20 && id > 0x0FFF ? KUInt16(0) : id; };
  if (from == to || (from == fmr35 && to == fmr20)) {
    record.captureEquipmentCompliance = source.captureEquipmentCompliance;
    if (record.edition.standard == BdifStandard::Ansi)
      record.captureEquipmentCompliance =
          record.captureEquipmentCompliance & FmrCaptureEquipmentCompliance::FBI;
    record.captureEquipmentId = fitsEquipmentId(source.captureEquipmentId);
  }
  if (from == to) {
    record.sizeX = source.sizeX;
    record.sizeY = source.sizeY;
    record.resolutionX = source.resolutionX;
    record.resolutionY = source.resolutionY;
    record.certificationFlag = source.certificationFlag;
    return 0;
  }
  if (from == fmr30) K_TRY(MoveToRecord(record, source, equipmentId));
  if (to == fmr20)
    for (const SharedValue& value : imageValues) K_TRY(MoveToRecord(record, source, value));
  return 0;
}

}  // namespace

KResult FmrFingerViewConvert(HFMRecord hRecord, HFmrFingerView hSrcFingerView, KUInt32 flags,
                             HFmrFingerView* phFingerView) {
  K_NOT_NULL(hSrcFingerView);
  K_NOT_NULL(hRecord);
  K_NOT_NULL(phFingerView);
  const FmrFingerView& source = *hSrcFingerView;
  const KRef<FMRecord> sourceRecord = BdifViewRecord<FMRecord>(source);
  if (!sourceRecord) return KErrorReportW(keFailed);
  const BdifEdition& edition = hRecord->edition;
  KRef<FmrFingerView> view;
  K_TRY(FmrFingerViewCreate(edition.standard, edition.version, flags | source.flags, view.Out()));
  if (FmrIsPositionValid(edition.version, source.fingerPosition))
    view->fingerPosition = source.fingerPosition;
  view->impressionType = FmrImpressionTypeConvert(source.edition, source.impressionType, edition);
  K_TRY(view->minutiae.CopyFrom(source.minutiae));
  K_TRY(view->cores.CopyFrom(source.cores));
  K_TRY(view->deltas.CopyFrom(source.deltas));
  K_TRY(view->drovane.CopyFrom(source.drovane));
  K_TRY(CopyHeader(*view, source, *sourceRecord));
  K_TRY(ConvertQuality(*view, source, *sourceRecord));
  ConvertMinutiaQualities(*view, source.edition.version);
  ConvertAngles(*view, source.edition.standard);
  if (source.edition.version != edition.version) K_TRY(FmrArrangeAllNeighbors(*view, hRecord, false));
  if (edition.version == fmr30) K_TRY(view->minutiae.RemoveDuplicates());
  *phFingerView = view.Detach();
  return 0;
}

KResult FMRecordCreateFromFMRecord(HFMRecord hSrcRecord, KUInt32 flags, BdifStandard standard,
                                   KVersion version, HFMRecord* phRecord) {
  K_NOT_NULL(hSrcRecord);
  K_NOT_NULL(phRecord);
  KRef<FMRecord> record;
  K_TRY(FMRecordCreateEx(standard, version, flags | hSrcRecord->flags, record.Out()));
  K_TRY(BdifProductIdConvert(hSrcRecord->edition.standard, hSrcRecord->cbeffProductId, *record,
                             u"FMRecord specified by hSrcRecord has invalid CbeffProductId value",
                             &record->cbeffProductId));
  K_TRY(CopyHeader(*record, *hSrcRecord));
  for (const KRef<BdifView>& source : hSrcRecord->views) {
    KRef<FmrFingerView> view;
    K_TRY(FmrFingerViewConvert(record, static_cast<HFmrFingerView>(static_cast<BdifView*>(source)), flags,
                               view.Out()));
    K_TRY(record->Restore(view));
  }
  *phRecord = record.Detach();
  return 0;
}

KResult FMRecord::Clone(HKObject* phClone) {
  HFMRecord hClone;
  K_TRY(FMRecordCreateFromFMRecord(this, flags, edition.standard, edition.version, &hClone));
  *phClone = hClone;
  return 0;
}
