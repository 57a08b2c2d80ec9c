#include <algorithm>
#include <vector>

#include "biometrics/model/KFRecordEditing.h"
#include "biometrics/model/KFRecordQuality.h"
#include "core/object/KType.h"
#include "standards/iso/FmrConversion.h"
#include "standards/iso/FmrNeighborSlots.h"

// Here a turn has as many units as the standard says and goes the other way; places are pixels, not 1/500
// inch.

namespace {

constexpr KInt32 maxPlace = 0x3FFF, maxOwnPlace = 2047;
constexpr KUInt8 unknownRidgeCount = 255, maxOwnRidgeCount = 14;

KInt32 UnitsOfTurn(const BdifEdition& edition) { return edition.standard == BdifStandard::Iso ? 256 : 180; }
constexpr KUInt16 PerCentimeter(KUInt16 perInch) { return KUInt16((perInch * 100 + 127) / 254); }

// ---- To a view ----

struct Export {
  const KFRecord& source;
  FmrFingerView& view;
  KUInt32 flags;
  std::vector<KInt32> newIndexes = {};  // of the record's minutiae; -1: left out

  bool Place(const auto& from, auto& to) const {  // false: it has none here
    const KInt32 x = (2 * from.x * source.horzResolution + 500) / 1000,
                 y = (2 * from.y * source.vertResolution + 500) / 1000;
    to.x = KUInt16(x);
    to.y = KUInt16(y);
    return x <= maxPlace && y <= maxPlace &&
           (view.flags & FMRFV_SKIP_AREA_CHECK || (x < source.width && y < source.height));
  }
  KInt32 Angle(KInt32 angle) const {
    const KInt32 turn = UnitsOfTurn(view.edition);
    return angle < 0 ? angle : (turn - (angle * turn + 128) / 256) % turn;
  }
  KUInt8 MinutiaAngle(KInt32 angle) const {
    const KInt32 turn = UnitsOfTurn(view.edition);
    return flags & FMRFV_REVERSE_THEN_ROUND_ANGLES ? KUInt8(((256 - angle) * turn + 128) / 256 % turn)
                                                   : KUInt8(Angle(angle));
  }
  KUInt8 MinutiaQuality(KUInt8 quality) const {
    const KUInt8 none = view.edition.version == fmr20 ? 0 : kbqUnknown;
    return quality == 0 || quality > 100 ? none : quality;
  }

  KResult AddMinutiae();
  KResult AddNeighbors(FmrNeighbors& neighbors) const;
  KResult AddPoints() const;
  KResult AddOwnFields() const;
};

KResult Export::AddMinutiae() {
  for (const KFMinutia& own : source.subRecords[0]->minutiae) {
    FmrMinutia minutia;
    const bool isKept = Place(own, minutia);
    newIndexes.push_back(isKept ? view.minutiae.count : -1);
    if (!isKept) continue;
    minutia.type =
        own.type == KFMinutiaType::Unknown ? BdifFPMinutiaType::Other : BdifFPMinutiaType(own.type);
    minutia.angle = MinutiaAngle(own.angle);
    minutia.quality = MinutiaQuality(own.quality);
    K_TRY(view.minutiae.Add(minutia));
    if (view.minutiae.curvatures.isPresent) K_TRY(view.minutiae.curvatures.values.Add(own.curvature));
    if (view.minutiae.gs.isPresent) K_TRY(view.minutiae.gs.values.Add(own.g));
  }
  return 0;
}

KResult Export::AddNeighbors(FmrNeighbors& neighbors) const {
  if (!neighbors.isPresent) return 0;
  K_TRY(neighbors.slots.SetCount(view.minutiae.count * neighbors.slotCount));
  for (KSizeType i = 0; i < newIndexes.size(); i++) {
    if (newIndexes[i] < 0) continue;
    const KFNeighbors& own = source.subRecords[0]->neighbors[KInt32(i)];
    if (own.count < neighbors.slotCount) return KErrorReportW(keFailed);
    const auto slots = neighbors.Of(newIndexes[i]);
    for (KInt32 j = 0; j < neighbors.slotCount; j++) {
      const KInt32 index = KFNeighborIndex(own.slots[j].index), rc = own.slots[j].ridgeCount;
      BdifFPMinutiaNeighbor& slot = slots[KSizeType(neighbors.slotCount - 1 - j)];
      slot = {};
      if (index < 0 || newIndexes[KSizeType(index)] < 0) continue;
      K_ARGUMENT(rc != 0, rc, keArgumentOutOfRange, "is out of range");
      slot = {{newIndexes[KSizeType(index)], rc == unknownRidgeCount ? unknownRidgeCount : KUInt8(rc - 1)}};
    }
  }
  return 0;
}

KResult Export::AddPoints() const {
  for (const KFCore& own : source.cores) {
    FmrCore core;
    if (!Place(own, core)) continue;
    core.angle = Angle(own.angle);
    K_TRY(view.cores.Add(core));
  }
  for (const KFDelta& own : source.deltas) {
    FmrDelta delta;
    if (!Place(own, delta)) continue;
    delta.angle1 = Angle(own.angle1);
    delta.angle2 = Angle(own.angle2);
    delta.angle3 = Angle(own.angle3);
    K_TRY(view.deltas.Add(delta));
  }
  return 0;
}

KResult Export::AddOwnFields() const {
  FmrDrovaneFields& own = view.drovane;
  own.orientationsWidth = source.blockOrientationsWidth;
  own.orientationsHeight = source.blockOrientationsHeight;
  K_TRY(own.blockOrientations.CopyFrom(source.blockOrientations));
  own.fingerQuality = source.quality;
  own.fingerG = source.g;
  own.subRecordQuality = source.subRecords[0]->kind;
  own.hasPossiblePositions = true;
  if (source.possiblePositions.count > 255)
    return KErrorReportW(keFailed,
                         u"KFRecord saved finger possible position count is invalid for FmrFingerView.");
  for (const KFPosition position : source.possiblePositions)
    K_TRY(own.possiblePositions.Add(KUInt8(position)));
  return 0;
}

KResult SetQuality(const KFRecord& source, FmrFingerView& view) {
  const KUInt8 quality = source.quality > 100 && source.quality < kbqUnknown ? 100 : source.quality;
  if (view.edition.version == fmr20) {
    view.fingerQuality = std::min<KUInt8>(quality, 100);
    return 0;
  }
  if (quality == kbqUnknown && view.edition.version == fmr30) return 0;
  if (!BdifIsQualityScoreValid(quality, view.edition.standard))
    return KErrorReportW(
        keFailed,
        u"KFRecord saved finger quality is invalid for FmrFingerView, with given standard and version");
  KUInt16 algorithmId;
  K_TRY(KFQualityAlgorithmIdLookup(source.cbeffProductType, &algorithmId));
  return view.qualityBlocks.Add(
      {{quality, DROVANE_CBEFF_OWNER, algorithmId ? KUInt16(algorithmId + 0x8000) : KUInt16(0xFFFF)}});
}

// ANSI's steps of 2 degrees are coarser than ours. Neighbours are found for the angles that will be read
// back.
KResult PutOnAnsiGrid(KFRecord& record) {
  bool isChanged = false;
  for (KFMinutia& minutia : record.subRecords[0]->minutiae) {
    const KInt32 stored = (180 - (180 * minutia.angle + 128) / 256) % 180;
    const KUInt8 angle = KUInt8((46170 - 256 * stored) / 180);
    isChanged |= angle != minutia.angle;
    minutia.angle = angle;
  }
  return isChanged ? KFSubRecordResetMinutiaNeighbors(record.subRecords[0], false) : KResult(0);
}

bool HasFour(KFRidgeCountsType type) { return KFRidgeCountsTypeGetSectorCount(type) == 4; }
bool HasEight(KFRidgeCountsType type) { return KFRidgeCountsTypeGetSectorCount(type) == 8; }

// ---- From a view ----

struct Import {
  const FmrFingerView& view;
  KFRecord& record;
  KInt32 maxX, maxY;
  std::vector<KInt32> newIndexes = {};  // of the view's minutiae; -1: left out

  bool Place(const auto& from, auto& to) const {
    const KInt32 x = (record.horzResolution + 1000 * from.x) / (2 * record.horzResolution),
                 y = (record.vertResolution + 1000 * from.y) / (2 * record.vertResolution);
    to.x = KUInt16(x);
    to.y = KUInt16(y);
    return x <= maxOwnPlace && y <= maxOwnPlace &&
           (record.flags & KFR_UNBOUNDED_COORDINATES || (x <= maxX && y <= maxY));
  }
  KInt32 Angle(KInt32 angle) const {
    const KInt32 turn = UnitsOfTurn(view.edition);
    return angle < 0 ? angle : ((turn - angle) * 256 + turn / 2) / turn % 256;
  }

  KResult AddMinutiae();
  KInt32 SlotOf(KInt32 minutia, KInt32 neighbor, KInt32 slotCount, KInt32* pDistance) const;
  KResult AddNeighbors(const FmrNeighbors& neighbors) const;
  KResult AddPoints() const;
  KResult AddOwnFields() const;
};

KResult Import::AddMinutiae() {
  const bool hasQuality = view.edition.version != fmr30 || view.minutiaeQualityFlag;
  const auto byteOf = [](const FmrMinutiaBytes& bytes, KInt32 i) {
    return bytes.isPresent ? bytes.values[i] : KUInt8(255);
  };
  for (KInt32 i = 0; i < view.minutiae.count; i++) {
    const FmrMinutia& from = view.minutiae[i];
    KFMinutia minutia;
    const bool isKept = Place(from, minutia);
    newIndexes.push_back(isKept ? record.subRecords[0]->minutiae.count : -1);
    if (!isKept) continue;
    minutia.type = from.type == BdifFPMinutiaType::Other ? KFMinutiaType::Unknown : KFMinutiaType(from.type);
    minutia.angle = KUInt8(Angle(from.angle));
    minutia.quality = hasQuality && from.quality <= 100 ? from.quality : 0;
    if (minutia.quality) record.minutiaFormat = record.minutiaFormat | KFMinutiaFormat::HasQuality;
    minutia.curvature = byteOf(view.minutiae.curvatures, i);
    minutia.g = byteOf(view.minutiae.gs, i);
    K_TRY(KFRecordAddMinutia(&record, &minutia));
  }
  return 0;
}

KInt32 Import::SlotOf(KInt32 minutia, KInt32 neighbor, KInt32 slotCount, KInt32* pDistance) const {
  const KFMinutia &a = record.subRecords[0]->minutiae[minutia], &b = record.subRecords[0]->minutiae[neighbor];
  const KInt32 dx = b.x - a.x, dy = b.y - a.y;
  *pDistance = dx * dx + dy * dy;
  return KUInt8(FmrDirectionOf(dx, dy) - a.angle) * slotCount / 256;
}

KResult Import::AddNeighbors(const FmrNeighbors& neighbors) const {
  const auto put = [&](KInt32 minutia, KInt32 slot, KInt32 neighbor, KUInt8 ridgeCount) {
    const KUInt8 own = ridgeCount == unknownRidgeCount
                           ? unknownRidgeCount
                           : KUInt8(std::min(ridgeCount + 1, KInt32(maxOwnRidgeCount)));
    const KFMinutiaNeighbor value{neighbor, own};
    return KFRecordSetMinutiaNeighbor(&record, minutia, slot, &value);
  };
  for (KInt32 i = 0; i < view.minutiae.count; i++) {
    const KInt32 minutia = newIndexes[KSizeType(i)];
    if (minutia < 0) continue;
    KInt32 nearest[8];
    std::ranges::fill(nearest, K_INT_MAX);
    for (const BdifFPMinutiaNeighbor& slot : neighbors.Of(i)) {
      const KInt32 neighbor = slot.index < 0 ? -1 : newIndexes[KSizeType(slot.index)];
      if (neighbor < 0) continue;
      KInt32 distance;
      const KInt32 own = SlotOf(minutia, neighbor, neighbors.slotCount, &distance);
      if (distance >= nearest[own]) continue;
      nearest[own] = distance;
      K_TRY(put(minutia, own, neighbor, slot.ridgeCount));
    }
  }
  if (view.edition.version == fmr20) return 0;
  for (const FmrExtraNeighbor& extra : neighbors.extras) {
    const auto newIndexOf = [&](KInt32 i) { return i < view.minutiae.count ? newIndexes[KSizeType(i)] : -1; };
    const KInt32 minutia = newIndexOf(extra.minutia), neighbor = newIndexOf(extra.neighbor);
    if (extra.neighbor >= view.minutiae.count) return KErrorReportW(keFailed, u"Index is not valid");
    if (minutia < 0 || neighbor < 0) continue;
    KInt32 distance;
    K_TRY(
        put(minutia, SlotOf(minutia, neighbor, neighbors.slotCount, &distance), neighbor, extra.ridgeCount));
  }
  return 0;
}

KResult Import::AddPoints() const {
  for (const FmrCore& from : view.cores) {
    KFCore core;
    if (!Place(from, core)) continue;
    core.angle = Angle(from.angle);
    K_TRY(KFRecordAddCore(&record, &core));
  }
  for (const FmrDelta& from : view.deltas) {
    KFDelta delta;
    if (!Place(from, delta)) continue;
    delta.angle1 = Angle(from.angle1);
    delta.angle2 = Angle(from.angle2);
    delta.angle3 = Angle(from.angle3);
    K_TRY(KFRecordAddDelta(&record, &delta));
  }
  return 0;
}

KResult Import::AddOwnFields() const {
  const FmrDrovaneFields& own = view.drovane;
  if (own.orientationsWidth > 0)
    K_TRY(KFRecordSetBlockOrientations(&record, own.orientationsWidth, own.orientationsHeight,
                                       own.blockOrientations.begin(), own.blockOrientations.count));
  // Extraction rates prints beyond what the record's setters take.
  if (own.fingerQuality >= 0) record.quality = KUInt8(own.fingerQuality);
  if (own.fingerG >= 0) record.g = KUInt8(own.fingerG);
  if (own.subRecordQuality >= 0) record.subRecords[0]->kind = KUInt8(own.subRecordQuality);
  for (const KUInt8 position : own.possiblePositions)
    K_TRY(KFRecordAddPossiblePosition(&record, KFPosition(position)));
  return 0;
}

KResult PerInch(const BdifEdition& edition, KInt32 perCentimeter, KUInt16* pValue) {
  const KInt32 value =
      edition.standard == BdifStandard::Iso && perCentimeter == 98 ? 250 : (perCentimeter * 127 + 25) / 50;
  if (value > 0xFFFF)
    return KErrorReportW(
        keOverflow,
        u"ResolutionX or ResolutionY converted to KFRecord resolution is greater than K_USHORT_MAX");
  *pValue = KUInt16(value);
  return 0;
}

KInt32 LastPlace(KInt32 size, KInt32 resolution) {  // that comes back inside the image
  KInt32 place = size * 500 / resolution;
  while (place > 0 && (2 * resolution * place + 500) / 1000 >= size) place--;
  return place;
}

}  // namespace

KResult FmrFingerViewCreateFromKFRecord(HFMRecord hRecord, HKFRecord hKFRecord, KUInt32 flags,
                                        HFmrFingerView* phFingerView) {
  K_NOT_NULL(hKFRecord);
  K_NOT_NULL(phFingerView);
  K_NOT_NULL(hRecord);
  const BdifEdition& edition = hRecord->edition;
  const KUInt32 viewFlags =
      hRecord->flags | (hKFRecord->flags & KFR_UNBOUNDED_COORDINATES ? FMRFV_SKIP_AREA_CHECK : 0);
  KRef<FmrFingerView> view;
  K_TRY(FmrFingerViewCreate(edition.standard, edition.version, viewFlags, view.Out()));
  K_TRY(FmrFingerViewSetFingerPosition(view, BdifFPPosition(hKFRecord->position)));

  K_TRY(KFRecordUpdate(hKFRecord));
  KRef<KFRecord> source(hKFRecord);
  if (edition.standard == BdifStandard::Ansi) {
    HKObject hClone;
    K_TRY(KObjectClone(hKFRecord, &hClone));
    source = KRef<KFRecord>();
    *source.Out() = static_cast<HKFRecord>(hClone);
    K_TRY(PutOnAnsiGrid(*source));
  }

  view->impressionType = FmrImpressionTypeFromKFImpressionType(edition, source->impressionType);
  view->minutiae.fourNeighbors.isPresent = HasFour(source->ridgeCountsType);
  view->minutiae.eightNeighbors.isPresent = HasEight(source->ridgeCountsType);
  view->minutiae.curvatures.isPresent = KHas(source->minutiaFormat, KFMinutiaFormat::HasCurvature);
  view->minutiae.gs.isPresent = KHas(source->minutiaFormat, KFMinutiaFormat::HasG);
  if (edition.version != fmr20) {
    view->minutiaeQualityFlag =
        edition.version == fmr30 && KHas(source->minutiaFormat, KFMinutiaFormat::HasQuality);
    K_TRY(FmrFingerViewSetSizeX(view, source->width));
    K_TRY(FmrFingerViewSetSizeY(view, source->height));
    K_TRY(FmrFingerViewSetHorzImageResolution(view, PerCentimeter(source->horzResolution)));
    K_TRY(FmrFingerViewSetVertImageResolution(view, PerCentimeter(source->vertResolution)));
  }
  K_TRY(SetQuality(*source, *view));

  Export exported{*source, *view, flags};
  K_TRY(exported.AddMinutiae());
  K_TRY(exported.AddNeighbors(view->minutiae.fourNeighbors));
  K_TRY(exported.AddNeighbors(view->minutiae.eightNeighbors));
  K_TRY(exported.AddPoints());
  K_TRY(exported.AddOwnFields());
  if (edition.version != fmr20) K_TRY(FmrArrangeAllNeighbors(*view, hRecord, false));
  if (edition.version == fmr30) K_TRY(view->minutiae.RemoveDuplicates());  // rounding can join two
  *phFingerView = view.Detach();
  return 0;
}

KResult FmrFingerViewToKFRecord(HFmrFingerView hFingerView, KUInt32 flags, HKFRecord* phKFRecord) {
  K_NOT_NULL(hFingerView);
  K_NOT_NULL(phKFRecord);
  const FmrFingerView& view = *hFingerView;
  const KRef<FMRecord> hRecord = BdifViewRecord<FMRecord>(view);
  K_NOT_NULL(hRecord);
  FmrImage image;
  K_TRY(FmrFingerViewGetImage(view, &image));
  const KUInt16 width = std::max<KUInt16>(image.sizeX, 1), height = std::max<KUInt16>(image.sizeY, 1);
  KUInt16 horzResolution = 0, vertResolution = 0;
  K_TRY(PerInch(view.edition, image.horzResolution, &horzResolution));
  K_TRY(PerInch(view.edition, image.vertResolution, &vertResolution));

  KRef<KFRecord> record;
  K_TRY(KFRecordCreateEx(false, width, height, horzResolution, vertResolution,
                         flags | (view.flags & FMRFV_SKIP_AREA_CHECK ? KUInt32(KFR_UNBOUNDED_COORDINATES) : 0),
                         record.Out()));
  const auto impressionType = view.impressionType == BdifFPImpressionType::VerticalRoll
                                  ? BdifFPImpressionType::LiveScanPlain
                                  : view.impressionType;
  K_TRY(KFRecordSetImpressionType(record, KFImpressionType(impressionType)));
  K_TRY(KFRecordSetPosition(record, KFPosition(view.fingerPosition)));
  KUInt8 quality = view.fingerQuality;
  if (view.edition.version != fmr20)
    K_TRY(BdifQualityBlocksSelect(view.qualityBlocks.begin(), view.qualityBlocks.count, view.edition.standard,
                                  &quality, nullptr, nullptr));
  K_TRY(KFRecordSetQuality(record, quality));
  if (view.edition.standard == BdifStandard::Ansi &&
      BdifFormatIdGetOwner(hRecord->cbeffProductId) == DROVANE_CBEFF_OWNER)
    K_TRY(KFRecordSetCbeffProductType(record, BdifFormatIdGetType(hRecord->cbeffProductId)));
  if (view.minutiae.curvatures.isPresent)
    record->minutiaFormat = record->minutiaFormat | KFMinutiaFormat::HasCurvature;
  if (view.minutiae.gs.isPresent) record->minutiaFormat = record->minutiaFormat | KFMinutiaFormat::HasG;

  Import import{view, *record, LastPlace(width, horzResolution), LastPlace(height, vertResolution)};
  K_TRY(import.AddMinutiae());
  const FmrNeighbors& neighbors =
      view.minutiae.eightNeighbors.isPresent ? view.minutiae.eightNeighbors : view.minutiae.fourNeighbors;
  if (neighbors.isPresent) {
    K_TRY(KFRecordSetRidgeCountsType(record, neighbors.slotCount == 8
                                                 ? KFRidgeCountsType::EightNeighborsWithIndexes
                                                 : KFRidgeCountsType::FourNeighborsWithIndexes));
    K_TRY(import.AddNeighbors(neighbors));
  }
  K_TRY(import.AddPoints());
  K_TRY(import.AddOwnFields());
  record->requiresUpdate = false;
  *phKFRecord = record.Detach();
  return 0;
}

KResult FMRecordCreateForKFRecord(KUInt16 sizeX, KUInt16 sizeY, KUInt16 horzResolution,
                                  KUInt16 vertResolution, KUInt32 flags, BdifStandard standard,
                                  KVersion version, HFMRecord* phRecord) {
  K_VALID_ENUM(standard);
  const KUInt16 resolutionX = PerCentimeter(horzResolution), resolutionY = PerCentimeter(vertResolution);
  if (std::min(resolutionX, resolutionY) < FmrMinResolution(standard))
    return KErrorReportW(keArgument, u"Specified KFRecord(s) resolution is invalid");
  K_NOT_NULL(phRecord);
  KRef<FMRecord> record;
  K_TRY(FMRecordCreateEx(standard, version, flags, record.Out()));
  if (record->edition.version == fmr20) {
    record->resolutionX = resolutionX;
    record->resolutionY = resolutionY;
    record->sizeX = sizeX;
    record->sizeY = sizeY;
  }
  *phRecord = record.Detach();
  return 0;
}

KResult FMRecordAddFingerViewFromKFRecord(HFMRecord hRecord, HKFRecord hKFRecord, KUInt32 flags,
                                          HFmrFingerView* phFingerView) {
  K_NOT_NULL(hRecord);
  KRef<FmrFingerView> view;
  K_TRY(FmrFingerViewCreateFromKFRecord(hRecord, hKFRecord, flags, view.Out()));
  K_TRY(hRecord->Attach(view));
  if (phFingerView) *phFingerView = view.Detach();
  return 0;
}

KResult FMRecordCreateFromKFRecord(HKFRecord hKFRecord, KUInt32 flags, BdifStandard standard,
                                   KVersion version, HFMRecord* phRecord) {
  K_NOT_NULL(hKFRecord);
  if (!KFImpressionTypeIsValidFinger(hKFRecord->impressionType))
    return KErrorReportW(keArgument, u"hKFRecord is non-finger KFRecord");
  K_NOT_NULL(phRecord);
  KRef<FMRecord> record;
  K_TRY(FMRecordCreateForKFRecord(hKFRecord->width, hKFRecord->height, hKFRecord->horzResolution,
                                  hKFRecord->vertResolution, flags, standard, version, record.Out()));
  if (standard == BdifStandard::Ansi)
    record->cbeffProductId = BdifProductId(DROVANE_CBEFF_OWNER, hKFRecord->cbeffProductType);
  K_TRY(FMRecordAddFingerViewFromKFRecord(record, hKFRecord, flags, nullptr));
  *phRecord = record.Detach();
  return 0;
}
