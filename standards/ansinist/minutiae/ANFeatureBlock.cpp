#include "standards/ansinist/minutiae/ANFeatureBlock.h"

#include <algorithm>

#include "core/object/KError.h"
#include "standards/ansinist/minutiae/ANFeatureFields.h"
#include "standards/ansinist/minutiae/ANOwnFeatures.h"
#include "standards/ansinist/minutiae/ANType9Record.h"
#include "standards/ansinist/records/ANCheck.h"
#include "standards/ansinist/records/ANNewFields.h"

namespace {

using namespace features;

// ---- From the fields to a record of finger minutiae ----

struct Import {
  const ANType9Record& record;
  const Product type;
  KUInt32 flags;
  FMRecord& to;
  FmrFingerView& view;

  template <class T>
  KResult ForEach(KInt32 field, const ANLayout& layout, auto take) const;
  KUInt16 Resolution(KInt32 field) const;
  KResult ReadImage() const;
  KResult ReadMinutiae() const;
  KResult ReadRidgeCounts() const;
  KResult ReadPoints() const;
};

template <class T>
KResult Import::ForEach(KInt32 field, const ANLayout& layout, auto take) const {
  const HANField hField = record.Find(field);
  for (KInt32 i = 0; hField && i < hField->subFields.count; i++) {
    const ANTexts& texts = hField->subFields[i]->items;
    T value;
    if (texts.count == KInt32(layout.items.size())) layout.Read(texts, &value);
    K_TRY(take(value, i));
  }
  return 0;
}

KUInt16 Import::Resolution(KInt32 field) const {
  const KInt32 scale = NumberIn(record, field);
  const bool isInInches = NumberIn(record, scaleUnitsField) == KInt32(BdifScaleUnits::PixelsPerInch);
  return KUInt16(isInInches ? KInt32(float(scale) / 2.54F + 0.5F) : scale);
}
KResult Import::ReadImage() const {
  const Equipment device = ReadFirst<Equipment>(record, equipmentField, equipment);
  const Quality rating = ReadFirst<Quality>(record, qualityField, quality);
  const KUInt8 score = std::min<KUInt8>(rating.score, 100);
  const auto impression = record.ImpressionType();
  const bool hasOwnImage = type.Version() != fmr20;
  to.captureEquipmentCompliance = device.compliance;
  to.captureEquipmentId = KUInt16(device.id);
  (hasOwnImage ? view.sizeX : to.sizeX) = KUInt16(NumberIn(record, widthField));
  (hasOwnImage ? view.sizeY : to.sizeY) = KUInt16(NumberIn(record, heightField));
  (hasOwnImage ? view.horzImageResolution : to.resolutionX) = Resolution(horzScaleField);
  (hasOwnImage ? view.vertImageResolution : to.resolutionY) = Resolution(vertScaleField);
  if (FmrIsImpressionTypeValid(view.edition, impression)) view.impressionType = impression;
  K_TRY(FmrFingerViewSetFingerPosition(&view, BdifFPPosition(NumberIn(record, positionField))));
  if (!hasOwnImage) {
    view.fingerQuality = score;
    return 0;
  }
  const BdifQualityBlock block{{score, rating.vendorId, rating.productId}};
  return FmrFingerViewAddQualityBlock(&view, &block);
}
KResult Import::ReadMinutiae() const {
  return ForEach<Minutia>(minutiaeField, minutiae, [&](const Minutia& from, KInt32) {
    const auto kind = from.type == 0 ? BdifFPMinutiaType::Other : BdifFPMinutiaType(from.type);
    const FmrMinutia minutia{KUInt16(from.x), KUInt16(from.y), kind, from.angle, from.quality};
    return FmrFingerViewAddMinutia(&view, &minutia);
  });
}
KResult Import::ReadRidgeCounts() const {
  if (type.formatType == plainFormat || flags & FMRFV_SKIP_RIDGE_COUNTS) return 0;
  const KInt32 slotCount = ReadFirst<Method>(record, ridgeCountsField, method).NeighborCount();
  if (slotCount == 0) return 0;
  FmrNeighbors& slots = slotCount == 4 ? view.minutiae.fourNeighbors : view.minutiae.eightNeighbors;
  const KInt32 firstNumber = type.Version() == fmr20;
  const bool isOurs = BdifFormatIdGetOwner(type.id) == DROVANE_CBEFF_OWNER;
  K_TRY(slots.SetPresent(true, view.minutiae.count));
  std::ranges::fill(slots.slots, BdifFPMinutiaNeighbor());
  return ForEach<Neighbor>(ridgeCountsField, neighbors, [&](const Neighbor& from, KInt32 i) {
    const KInt32 minutia = (i - 1) / slotCount;
    if (i == 0 || from.IsNone() || minutia >= view.minutiae.count) return KResult(0);
    const KUInt8 ridgeCount = isOurs && from.ridgeCount == maxRidgeCount
                                  ? unknownRidgeCount
                                  : KUInt8(from.ridgeCount - !firstNumber);
    const BdifFPMinutiaNeighbor neighbor{{from.neighbor - firstNumber, ridgeCount}};
    return slots.Set(minutia, (i - 1) % slotCount, view.minutiae.count, &neighbor);
  });
}
KResult Import::ReadPoints() const {
  if (flags & FMRFV_SKIP_CORES_AND_DELTAS) return 0;
  if (type.formatType != plainFormat)
    K_TRY(ForEach<Point>(coresField, cores, [&](const Point& from, KInt32) {
      const FmrCore core{{KUInt16(from.x), KUInt16(from.y), from.angle}};
      return FmrFingerViewAddCore(&view, &core);
    }));
  const HANField hAngles = record.Find(deltaAnglesField);
  return ForEach<Point>(deltasField, deltas, [&](const Point& from, KInt32 i) {
    Angles angles;
    if (hAngles && i < hAngles->subFields.count) deltaAngles.Read(hAngles->subFields[i]->items, &angles);
    const FmrDelta delta{{KUInt16(from.x), KUInt16(from.y), from.angle, angles.second, angles.third}};
    return FmrFingerViewAddDelta(&view, &delta);
  });
}

// With a check, it is told what is wrong with this system's own features.
KResult ReadBlock(const ANType9Record& record, const ANCheck* pCheck, KUInt32 flags, HFMRecord* phRecord) {
  const Product type = ProductOf(record);
  *phRecord = nullptr;
  if (!type.IsKnown()) return 0;
  KRef<FMRecord> to;
  KRef<FmrFingerView> view;
  const KUInt32 anyProduct = BdifIsProductIdValid(type.id, 0) ? 0 : FMR_ALLOW_ANY_CBEFF_PRODUCT_ID;
  K_TRY(FMRecordCreateEx(BdifStandard::Ansi, type.Version(), anyProduct, to.Out()));
  K_TRY(FMRecordSetCbeffProductId(to, type.id));
  K_TRY(FMRecordAddFingerViewEx(to, FMRFV_SKIP_AREA_CHECK, view.Out()));
  const Import import{record, type, flags, *to, *view};
  K_TRY(import.ReadImage());
  K_TRY(import.ReadMinutiae());
  K_TRY(import.ReadRidgeCounts());
  K_TRY(import.ReadPoints());
  KUInt16 productType;
  if (!(flags & FMRFV_SKIP_DROVANE_FIELDS) && ANHasOwnFeatures(record, &productType))
    K_TRY(ANOwnFeaturesRead(record, pCheck, *view));
  *phRecord = to.Detach();
  return 0;
}

// ---- From a view to the fields ----

struct Export {
  const ANCheck& check;
  const FMRecord& record;
  const FmrFingerView& view;
  FmrImage image;
  ANNewFields& to;

  bool HasRidgeCounts() const {
    return !(check.flags & FMRFV_SKIP_RIDGE_COUNTS) &&
           (view.minutiae.fourNeighbors.isPresent || view.minutiae.eightNeighbors.isPresent);
  }
  bool HasPoints() const {
    return !(check.flags & FMRFV_SKIP_CORES_AND_DELTAS) && view.cores.count + view.deltas.count > 0;
  }
  KResult CheckPlace(const auto& point, KInt32 field, KInt32 index, const KWChar* message, KInt32 code) const;
  KResult CheckView() const;
  KResult WriteHead(KUInt8 number) const;
  KResult WriteMinutiae() const;
  KResult WriteRidgeCounts() const;
  KResult WritePoints() const;
};

KResult Export::CheckPlace(const auto& point, KInt32 field, KInt32 index, const KWChar* message,
                           KInt32 code) const {
  const bool isInImage =
      view.flags & FMRFV_SKIP_AREA_CHECK || (point.x < image.sizeX && point.y < image.sizeY);
  const bool isValid = isInImage && (check.hRecord->version >= an51 || (point.x > 0 && point.y > 0));
  return isValid ? KResult(0) : check.Report(field, index, message, bctValue, code);
}
KResult Export::CheckView() const {
  const struct {
    KInt32 field;
    bool isBroken;
    const KWChar* message;
  } rules[] = {
      {positionField, KInt32(view.fingerPosition) > 10, u"Finger position is invalid in " AN_FEATURE_FIELDS},
      {minutiaeField, view.minutiae.count == 0,
       u"At least one minutia must be for INCITS-378 fields block in a Type-9 record"},
      {widthField, image.sizeX < 10,
       u"FmrFingerView's horizontal line length (HLL) is NOT valid for " AN_FEATURE_FIELDS},
      {heightField, image.sizeY < 10,
       u"FmrFingerView's vertcal line length (VLL) is NOT valid for " AN_FEATURE_FIELDS},
      {ridgeCountsField,
       HasRidgeCounts() && view.minutiae.fourNeighbors.isPresent && view.minutiae.eightNeighbors.isPresent,
       u"FmrFingerView contains more than one type of ridge count data and only one type of ridge count data "
       u"is supported in " AN_FEATURE_FIELDS},
  };
  for (const auto& [field, isBroken, message] : rules)
    if (isBroken) K_TRY(check.Report(field, -1, message, bctValue, keArgumentOutOfRange));
  return 0;
}

KResult Export::WriteHead(KUInt8 number) const {
  const bool isIn20 = record.edition.version == fmr20;
  const KUInt16 formatType = !isIn20                           ? format35
                             : HasRidgeCounts() || HasPoints() ? extendedFormat
                                                               : plainFormat;
  const Product source{cbeffOwner, formatType, record.cbeffProductId};
  const Equipment device{record.captureEquipmentCompliance, record.captureEquipmentId};
  Quality rating{view.fingerQuality};
  if (!isIn20) {
    constexpr KInt32 index = 0;  // the field has room for one
    K_INDEX(index, view.qualityBlocks.count);
    const BdifQualityBlock& block = view.qualityBlocks[index];
    rating = {block.score, block.vendorId, block.algorithmId};
  }
  K_TRY(to.Add(productField, product, &source));
  K_TRY(to.Add(equipmentField, equipment, &device));
  const struct {
    KInt32 field, value;
  } numbers[] = {
      {widthField, image.sizeX},
      {heightField, image.sizeY},
      {scaleUnitsField, KInt32(BdifScaleUnits::PixelsPerCentimeter)},
      {horzScaleField, image.horzResolution},
      {vertScaleField, image.vertResolution},
      {viewField, number},
      {positionField, KInt32(view.fingerPosition)},
      {countField, view.minutiae.count},
  };
  for (const auto& [field, value] : numbers) K_TRY(to.Add(field, minutiaCount, &value));
  return to.Add(qualityField, quality, &rating);
}

KResult Export::WriteMinutiae() const {
  for (KInt32 i = 0; i < view.minutiae.count; i++) {
    const FmrMinutia& from = view.minutiae[i];
    K_TRY(CheckPlace(from, minutiaeField, i, u"Minutia position is NOT valid for for " AN_FEATURE_FIELDS,
                     keArgumentFormat));
    const bool isOther = from.type == BdifFPMinutiaType::Other;
    const Minutia minutia{i + 1,
                          from.x,
                          from.y,
                          from.angle,
                          isOther ? KUInt8(0) : KUInt8(from.type),
                          from.quality > 100 ? KUInt8(0) : from.quality};
    K_TRY(to.Add(minutiaeField, minutiae, &minutia));
  }
  return 0;
}
KResult Export::WriteRidgeCounts() const {
  if (!HasRidgeCounts()) return 0;
  const bool hasEight = view.minutiae.eightNeighbors.isPresent;
  const FmrNeighbors& slots = hasEight ? view.minutiae.eightNeighbors : view.minutiae.fourNeighbors;
  const KInt32 firstNumber = record.edition.version == fmr20;
  const bool isOurs = BdifFormatIdGetOwner(record.cbeffProductId) == DROVANE_CBEFF_OWNER;
  const Method source{KUInt8(hasEight ? 2 : 1)};
  K_TRY(to.Add(ridgeCountsField, method, &source));
  for (KInt32 i = 0; i < view.minutiae.count; i++)
    for (const BdifFPMinutiaNeighbor& from : slots.Of(i)) {
      Neighbor neighbor{KUInt16(i + firstNumber)};
      if (from.index >= 0) {
        neighbor.neighbor = KUInt16(from.index + firstNumber);
        const bool isUnknown = from.ridgeCount == unknownRidgeCount;
        neighbor.ridgeCount = !isUnknown ? KUInt8(from.ridgeCount + !firstNumber)
                              : isOurs   ? maxRidgeCount
                                         : unknownRidgeCount;
      }
      if (neighbor.ridgeCount > maxRidgeCount)
        return KErrorReportW(keArgumentOutOfRange,
                             u"Number of ridges crossed (NRC) is invalid for " AN_FEATURE_FIELDS);
      K_TRY(to.Add(ridgeCountsField, neighbors, &neighbor));
    }
  return 0;
}
KResult Export::WritePoints() const {
  constexpr KUInt16 coordinate = 0x3FFF;
  if (!HasPoints()) return 0;
  for (KInt32 i = 0; i < view.cores.count; i++) {
    const FmrCore& from = view.cores[i];
    K_TRY(CheckPlace(from, coresField, i, u"Core location is NOT valid for for " AN_FEATURE_FIELDS,
                     keArgumentOutOfRange));
    const Point core{KUInt32(from.x & coordinate), KUInt32(from.y & coordinate), from.angle};
    K_TRY(to.Add(coresField, cores, &core));
  }
  for (KInt32 i = 0; i < view.deltas.count; i++) {
    const FmrDelta& from = view.deltas[i];
    K_TRY(CheckPlace(from, deltasField, i, u"Delta location is NOT valid for for " AN_FEATURE_FIELDS,
                     keArgumentOutOfRange));
    const Point delta{KUInt32(from.x & coordinate), KUInt32(from.y & coordinate), from.angle1};
    K_TRY(to.Add(deltasField, deltas, &delta));
  }
  const auto hasMoreAngles = [](const FmrDelta& delta) { return std::max(delta.angle2, delta.angle3) >= 0; };
  if (std::ranges::none_of(view.deltas, hasMoreAngles)) return 0;
  for (const FmrDelta& from : view.deltas) {
    const Angles angles{from.angle2, from.angle3};
    K_TRY(to.Add(deltaAnglesField, deltaAngles, &angles));
  }
  return 0;
}

}  // namespace

KResult ANFeatureBlockCheck(const ANCheck& check) {
  const auto& record = static_cast<const ANType9Record&>(*check.hRecord);
  const auto& findings = record.conformanceTestResults;
  const KInt32 known = findings.count;
  K_TRY(features::Check(check));
  KRef<FMRecord> features;
  const KResult result = ReadBlock(record, &check, 0, features.Out());
  if (result >= 0 || findings.count == known) return result;
  KRef<KError> error;  // the new findings say why, and other records are still to be read
  return KErrorGetLast(0, error.Out());
}

KResult ANType9RecordGetFeatures(HANType9Record hRecord, KUInt32 flags, HFMRecord* phValue) {
  K_TRY(ANRecordCheckStandard(hRecord));
  K_NOT_NULL(phValue);
  return ReadBlock(*hRecord, nullptr, flags, phValue);
}
KResult ANType9RecordGetIncits378(HANType9Record hRecord, HFMRecord* phValue) {
  return ANType9RecordGetFeatures(hRecord, 0, phValue);
}

KResult ANType9RecordSetM1FromFMRecord(HANType9Record hRecord, HFMRecord hFMRecord,
                                       KUInt8 fmrFingerViewNumber, KUInt32 flags) {
  K_TRY(ANRecordCheckStandard(hRecord));
  if (flags & FMRFV_USE_DROVANE_FIELDS)
    return KErrorReportW(keNotSupported,
                         u"FMRFV_USE_DROVANE_FIELDS flag is NOT supported in a Type-9 record");
  if (hRecord->version < an50 || hRecord->HasStandardFormat())
    return KErrorReportW(keNotSupported, anNoPlaceForFeatures);
  if (!hFMRecord) return ANType9RecordClearM1Block(hRecord);
  if (hFMRecord->edition.standard != BdifStandard::Ansi)
    return KErrorReportW(keNotSupported, u"Only FMRecord with Ansi standard is supported");
  K_IN_RANGE(fmrFingerViewNumber, 0, 15);
  if (fmrFingerViewNumber >= hFMRecord->views.count)
    return KErrorReportW(keNotSupported,
                         u"fmrFingerViewIndex is greater than or equal to FmrFingerView count in FMRecord");

  const auto& view = static_cast<const FmrFingerView&>(*hFMRecord->views[fmrFingerViewNumber]);
  const bool isOurs = BdifFormatIdGetOwner(hFMRecord->cbeffProductId) == DROVANE_CBEFF_OWNER &&
                      !(flags & AN_TYPE_9_RECORD_M1_SKIP_DROVANE_FIELDS);
  const ANCheck check{hRecord, flags};
  ANNewFields fields(hRecord);
  Export features{check, *hFMRecord, view, {}, fields};
  K_TRY(FmrFingerViewGetImageIn(view, hFMRecord, &features.image));
  K_TRY(features.CheckView());
  fields.Drop(productField, lastField);
  K_TRY(features.WriteHead(fmrFingerViewNumber));
  K_TRY(features.WriteMinutiae());
  K_TRY(features.WriteRidgeCounts());
  K_TRY(features.WritePoints());
  K_TRY(ANOwnFeaturesWrite(*hRecord, isOurs ? &view : nullptr, hFMRecord->cbeffProductId, &fields));
  return fields.Exchange();
}
KResult ANType9RecordClearM1Block(HANType9Record hRecord) {
  K_NOT_NULL(hRecord);
  if (!ProductOf(*hRecord).IsKnown()) return 0;
  ANNewFields fields(hRecord);
  fields.Drop(productField, lastField);
  K_TRY(ANOwnFeaturesWrite(*hRecord, nullptr, 0, &fields));
  return fields.Exchange();
}
