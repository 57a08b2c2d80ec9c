#include <algorithm>
#include <set>
#include <tuple>
#include <vector>

#include "biometrics/model/KFRecordEditing.h"
#include "standards/iso/minutiae/FMCRecord.h"
#include "standards/iso/minutiae/FmrEdition.h"
#include "standards/iso/minutiae/FmrKFFeatures.h"
#include "standards/iso/minutiae/FmrNeighborSlots.h"

namespace {

KInt32 UnitsPerInch(FmcrMinutiaFormat format) { return format == FmcrMinutiaFormat::Compact ? 254 : 2540; }

// What the card can't tell apart is no neighbour of each other: neighbours are found for the places and
// angles that will be read back.
KResult PutOnCompactGrid(HKFSubRecord hSubRecord, bool removesDuplicates) {
  if (hSubRecord->minutiae.count == 0) return 0;
  std::set<std::tuple<KUInt16, KUInt16, KUInt8>> places;
  std::vector<KInt32> areRemoved;
  const auto onGrid = [](KInt32 place) { return KUInt16((1000 * ((508 * place + 500) / 1000) + 254) / 508); };
  for (KFMinutia& minutia : hSubRecord->minutiae) {
    minutia.x = onGrid(minutia.x);
    minutia.y = onGrid(minutia.y);
    minutia.angle = FmcrRoundAngle(minutia.angle);
    const bool isNew = places.emplace(minutia.x, minutia.y, minutia.angle).second;
    areRemoved.push_back(removesDuplicates && !isNew);
  }
  K_TRY(KFSubRecordRemoveMinutiae(hSubRecord, areRemoved.data()));
  return KFSubRecordResetMinutiaNeighbors(hSubRecord, false);
}

void ForgetQualities(FMCRecord& record) {  // for which a card has no place
  for (FmrMinutia& minutia : record.minutiae)
    minutia.quality = record.edition.version == fmr30 ? kbqUnknown : 0;
}

struct Rescaling {  // from the places of one format to those of the other
  const FMCRecord& record;
  KInt32 factor, divisor;

  bool Move(auto& point) const {  // false: it has no place there
    const KInt32 x = (point.x * factor + divisor / 2) / divisor,
                 y = (point.y * factor + divisor / 2) / divisor;
    point.x = KUInt16(x);
    point.y = KUInt16(y);
    return x <= record.MaxPlace() && y <= record.MaxPlace();
  }
  KResult MovePoints(auto& points) const {
    KInt32 kept = 0;
    for (auto point : points)
      if (Move(point)) points[kept++] = point;
    return points.SetCount(kept);
  }
};

KResult ChangeFormat(FMCRecord& record) {
  const bool isCompact = record.minutiaFormat == FmcrMinutiaFormat::Compact;
  const Rescaling rescaling{record, isCompact ? 1 : 10, isCompact ? 10 : 1};
  std::vector<bool> areRemoved;
  for (FmrMinutia& minutia : record.minutiae) {
    areRemoved.push_back(!rescaling.Move(minutia));
    if (isCompact) minutia.angle = FmcrRoundAngle(minutia.angle);
  }
  K_TRY(record.minutiae.Remove(areRemoved));
  K_TRY(rescaling.MovePoints(record.cores));
  return rescaling.MovePoints(record.deltas);
}

}  // namespace

KResult FMCRecordCreateFromKFRecord(HKFRecord hKFRecord, BdifStandard standard, KVersion version,
                                    FmcrMinutiaFormat minutiaFormat, FmcrMinutiaOrder order, KUInt32 flags,
                                    HFMCRecord* phRecord) {
  K_NOT_NULL(hKFRecord);
  K_NOT_NULL(phRecord);
  KRef<FMCRecord> record;
  K_TRY(FMCRecordCreate(standard, version, minutiaFormat, flags, record.Out()));
  if (!KFImpressionTypeIsValidFinger(hKFRecord->impressionType))
    return KErrorReportW(keArgument, u"hKFRecord is non-finger KFRecord");
  K_TRY(KFRecordUpdate(hKFRecord));
  KRef<KFRecord> source(hKFRecord);
  if (minutiaFormat == FmcrMinutiaFormat::Compact) {
    K_TRY(BdifClone(hKFRecord, &source));
    K_TRY(PutOnCompactGrid(source->subRecords[0], version == fmr30));
  }
  const KInt32 units = UnitsPerInch(minutiaFormat), last = record->MaxPlace();
  K_TRY(FmrFeaturesFromKFRecord(*source, record->edition, {units, units, last, last}, false, record));
  ForgetQualities(*record);
  if (version == fmr30)
    K_TRY(FmrArrangeAllNeighbors({u"FMCRecord", record->edition}, record->minutiae, false));
  K_TRY(FMCRecordSortMinutiae(record, order));
  *phRecord = record.Detach();
  return 0;
}

KResult FMCRecordToKFRecord(HFMCRecord hRecord, KUInt32 flags, HKFRecord* phKFRecord) {
  constexpr KInt32 maxOwnPlace = 2047;
  K_NOT_NULL(hRecord);
  K_NOT_NULL(phKFRecord);
  const KInt32 units = UnitsPerInch(hRecord->minutiaFormat),
               last = (hRecord->MaxPlace() * 1000 + units) / (2 * units),
               lastOwn = std::min(last, maxOwnPlace);
  KRef<KFRecord> record;
  K_TRY(KFRecordCreateEx(false, KUInt16(last + 1), KUInt16(last + 1), 500, 500, flags, record.Out()));
  K_TRY(FmrFeaturesToKFRecord(*hRecord, hRecord->edition, {units, units, lastOwn, lastOwn},
                              {.other = KFMinutiaType::Other}, record));
  record->requiresUpdate = false;
  *phKFRecord = record.Detach();
  return 0;
}

KResult FMCRecordConvertForCard(HKFRecord hRecord, BiometricTemplateFormat format, HKFRecord* phRecord) {
  const bool isCompact = format == BiometricTemplateFormat::MocCompact;
  KRef<FMCRecord> record;
  K_TRY(FMCRecordCreateFromKFRecord(hRecord, BdifStandard::Iso, isCompact ? fmr30 : fmr20,
                                    isCompact ? FmcrMinutiaFormat::Compact : FmcrMinutiaFormat::Normal,
                                    FmcrMinutiaOrder::None, 0, record.Out()));
  return FMCRecordToKFRecord(record, 0, phRecord);
}

KResult FMCRecordCreateFromFMCRecord(HFMCRecord hSrcRecord, BdifStandard standard, KVersion version,
                                     FmcrMinutiaFormat minutiaFormat, KUInt32 flags, HFMCRecord* phRecord) {
  K_NOT_NULL(hSrcRecord);
  K_NOT_NULL(phRecord);
  KRef<FMCRecord> record;
  K_TRY(FMCRecordCreate(standard, version, minutiaFormat, flags, record.Out()));
  K_TRY(record->minutiae.CopyFrom(hSrcRecord->minutiae));
  K_TRY(record->cores.CopyFrom(hSrcRecord->cores));
  K_TRY(record->deltas.CopyFrom(hSrcRecord->deltas));
  K_TRY(BdifClone<BerTlv>(hSrcRecord->vendorData, &record->vendorData));
  record->impressionType = hSrcRecord->impressionType;  // an edition without one keeps Unknown
  if (minutiaFormat != hSrcRecord->minutiaFormat) K_TRY(ChangeFormat(*record));
  if (version != hSrcRecord->edition.version) {
    ForgetQualities(*record);
    K_TRY(FmrArrangeAllNeighbors({u"FMCRecord", record->edition}, record->minutiae, false));
    if (version == fmr30) K_TRY(record->minutiae.RemoveDuplicates());
    if (version != fmr30) record->impressionType = BdifFPImpressionType::Unknown;
  }
  *phRecord = record.Detach();
  return 0;
}

KResult FMCRecord::Clone(HKObject* phClone) {
  HFMCRecord hClone;
  K_TRY(FMCRecordCreateFromFMCRecord(this, edition.standard, edition.version, minutiaFormat, 0, &hClone));
  *phClone = hClone;
  return 0;
}
