#include "standards/ansinist/minutiae/ANType9Conversion.h"

#include <algorithm>
#include <vector>

#include "standards/ansinist/pictures/ANFImageBinaryRecord.h"
#include "standards/ansinist/pictures/ANImageAsciiBinaryRecord.h"
#include "standards/ansinist/records/ANFrictionRidge.h"
#include "standards/ansinist/records/ANTemplate.h"
#include "standards/iso/minutiae/FmrNeighborSlots.h"

namespace {

using Neighbor = BdifFPMinutiaNeighbor;
constexpr KUInt32 featureFlags = 0x68030000;  // that interchange records know, too
constexpr KInt32 maxPointCount = 15;
constexpr KUInt8 unknownRidgeCount = 255, maxRidgeCount = 14;
constexpr KInt32 ownResolution = 500;  // of places in records that are matched

struct Size {
  KInt64 x, y;
};
constexpr Size LimitsOf(bool isPalm) {
  const auto [x, y] = ANMinutiaLimitsOf(isPalm);
  return {x, y};
}

// The last place in units of one resolution that comes back inside the size in units of the other.
KInt64 LastPlace(KInt64 size, KInt64 unitsOfSize, KInt64 units) {
  KInt64 place = size * units / unitsOfSize;
  while (place > 0 && (2 * place * unitsOfSize + units) / (2 * units) >= size) place--;
  return place;
}
constexpr KInt64 hundredthsPerInch = 2540;

// ---- From a print ----

KFImpressionType KnownImpression(KFImpressionType value, bool isPalm, KVersion version) {
  using enum KFImpressionType;
  const bool isUnrestricted = value == Other || value == Unknown || value == RolledContactlessMoving ||
                              value == PlainContactlessMoving;
  if (isPalm) return isUnrestricted ? LiveScanPalm : value;
  const KVersion since = ANFImpressionTypeGetMinimalVersion(KInt32(value));
  if (since != KVersion() && since <= version) return value;
  const bool isPlain = KFImpressionTypeIsLiveScanContact(value) && KFImpressionTypeIsPlain(value);
  return !isPlain && KFImpressionTypeIsLiveScan(value) && KFImpressionTypeIsRolled(value) ? LiveScanRolled
                                                                                          : LiveScanPlain;
}
BdifFPPosition KnownPosition(KFPosition value, KVersion version) {
  if (!KFPositionIsPalm(value) || ANFPalmPositionIsValidInVersion(KInt32(value), version))
    return BdifFPPosition(value);
  return KInt32(value) > 33 ? BdifFPPosition::LeftOther : BdifFPPosition::RightOther;
}

struct Export {
  KFRecord& from;
  HANType9Record to;
  bool isPalm, hasRidgeCounts, isLimited;
  Size limits;
  KInt64 maxY = 0;
  std::vector<KInt32> newIndexes = {};  // of the print's minutiae; -1: left out

  const KListOf<KFMinutia>& Minutiae() const { return from.subRecords[0]->minutiae; }
  void SetHeight(bool hasFeaturesOutside);
  bool Place(const auto& point, auto& place) const;
  KResult AddPoints() const;
  KResult AddMinutiae();
  KResult AddNeighbors() const;
  KResult Run(bool hasFeaturesOutside);
};

void Export::SetHeight(bool hasFeaturesOutside) {
  KInt64 height = from.height;
  const auto cover = [&](const auto& points) {
    for (const auto& point : points) height = std::max(height, KInt64(point.y) + 1);
  };
  if (hasFeaturesOutside) {
    cover(Minutiae());
    if (!isPalm) cover(from.cores);
    if (!isPalm) cover(from.deltas);
  }
  maxY = std::min(LastPlace(height, from.vertResolution, hundredthsPerInch), limits.y);
}
bool Export::Place(const auto& point, auto& place) const {
  const KInt64 x = (point.x * 254 + 25) / 50, y = (point.y * 254 + 25) / 50;
  place.x = decltype(place.x)(x);
  place.y = decltype(place.y)(std::max<KInt64>(maxY - y, 0));
  return x <= limits.x && y <= limits.y;
}
KResult Export::AddPoints() const {
  for (const KFCore& own : from.cores)
    if (ANFCore core; Place(own, core)) K_TRY(ANType9RecordAddCoreEx(to, &core));
  for (const KFDelta& own : from.deltas)
    if (ANFDelta delta; Place(own, delta)) K_TRY(ANType9RecordAddDeltaEx(to, &delta));
  return 0;
}
KResult Export::AddMinutiae() {
  KInt32 count = 0;
  for (const KFMinutia& own : Minutiae()) {
    ANFPMinutia minutia;
    const bool isKept = (!isLimited || count < anMaxLimitedMinutiae) && Place(own, minutia);
    newIndexes.push_back(isKept ? count++ : -1);
    if (!isKept) continue;
    const KInt32 degrees = (own.angle * 360 + 128) >> 8, turned = 540 - degrees;
    minutia.type = BdifFPMinutiaType(own.type);
    minutia.theta = own.type == KFMinutiaType::Other ? 0 : KUInt16(turned < 360 ? turned : turned - 360);
    minutia.quality =
        own.quality == 0 ? 1 : KUInt8(63 - (61 * std::min<KInt32>(own.quality, 100) + 50) / 100);
    K_TRY(ANType9RecordAddMinutiaEx(to, &minutia));
  }
  return 0;
}
KResult Export::AddNeighbors() const {
  for (KInt32 i = 0; i < Minutiae().count; i++) {
    const KInt32 minutia = newIndexes[KSizeType(i)];
    KInt32 count;
    if (minutia < 0) continue;
    K_TRY(KFRecordGetMinutiaNeighborCount(&from, i, &count));
    if (count < anNeighborSlotCount) return KErrorReportW(keFailed);
    for (KInt32 j = 0; j < anNeighborSlotCount; j++) {
      KFMinutiaNeighbor own;
      K_TRY(KFRecordGetMinutiaNeighbor(&from, i, j, &own));
      const KInt32 index = own.index < 0 ? -1 : newIndexes[KSizeType(own.index)];
      if (index < 0 || own.ridgeCount == unknownRidgeCount) continue;
      const Neighbor neighbor{{index, std::min(own.ridgeCount, maxRidgeCount)}};
      K_TRY(ANType9RecordSetMinutiaNeighbor(to, minutia, j, &neighbor));
    }
  }
  return 0;
}
KResult Export::Run(bool hasFeaturesOutside) {
  K_TRY(ANType9RecordSetHasMinutiae(to, true));
  K_TRY(ANType9RecordSetMinutiaeRidgeCounts(to, true, hasRidgeCounts));
  K_TRY(ANType9RecordAddPositionEx(to, KnownPosition(from.position, to->version)));
  for (const KFPosition possible : from.possiblePositions)
    K_TRY(ANType9RecordAddPositionEx(to, KnownPosition(possible, to->version)));
  SetHeight(hasFeaturesOutside);
  if (!isPalm) {
    const ANFPatternClass pattern{BdifFPatternClass(from.patternClass), nullptr};
    K_TRY(ANType9RecordAddPatternClassEx(to, &pattern));
    K_TRY(AddPoints());
  }
  K_TRY(AddMinutiae());
  return hasRidgeCounts ? AddNeighbors() : KResult(0);
}

// ---- To a print ----

struct Image {  // of the print; without one, its features tell how large it is
  bool isKnown = false;
  KInt64 width = 0, height = 0, horzResolution = ownResolution, vertResolution = ownResolution;
  Size last = {0, 0};  // place in 0.01 mm
};

KResult ReadImage(HANFImageBinaryRecord hRecord, Image* pImage) {
  KUInt32 resolution;  // pixels per metre
  K_TRY(hRecord->GetImageResolution(&resolution));
  const KInt64 units = resolution / 5;  // as many in 20 cm
  if (units == 0) return 0;
  const KInt64 perInch = std::max<KInt64>(1, (KInt64(resolution) * 254 + 5000) / 10000);
  *pImage = {true, hRecord->HorzLineLength(), hRecord->VertLineLength(), perInch, perInch, {}};
  pImage->last = {LastPlace(pImage->width, units, 20000), LastPlace(pImage->height, units, 20000)};
  return 0;
}
KResult ReadImage(HANImageAsciiBinaryRecord hRecord, Image* pImage) {
  KInt32 width, height, horzScale, vertScale;
  BdifScaleUnits units;
  K_TRY(ANImageAsciiBinaryRecordGetHorzLineLength(hRecord, &width));
  K_TRY(ANImageAsciiBinaryRecordGetVertLineLength(hRecord, &height));
  K_TRY(ANImageAsciiBinaryRecordGetScaleUnits(hRecord, &units));
  K_TRY(ANImageAsciiBinaryRecordGetHorzPixelScale(hRecord, &horzScale));
  K_TRY(ANImageAsciiBinaryRecordGetVertPixelScale(hRecord, &vertScale));
  if (units == BdifScaleUnits::None) return 0;
  if (units != BdifScaleUnits::PixelsPerInch && units != BdifScaleUnits::PixelsPerCentimeter)
    return KErrorReportW(keNotImplemented, u"Handling of BdifScaleUnits value is not implemented");
  const auto perInch = [units](KInt64 scale) {
    return std::max<KInt64>(1, units == BdifScaleUnits::PixelsPerInch ? scale : (scale * 254 + 50) / 100);
  };
  *pImage = {true, std::max(width, 1), std::max(height, 1), perInch(horzScale), perInch(vertScale), {}};
  if (std::max(pImage->horzResolution, pImage->vertResolution) > 0xFFFF)
    return KErrorReportW(keOverflow,
                         u"resulting KFRecord horz or vert resolution is greater than K_USHORT_MAX");
  pImage->last = {LastPlace(pImage->width, pImage->horzResolution, hundredthsPerInch),
                  LastPlace(pImage->height, pImage->vertResolution, hundredthsPerInch)};
  return 0;
}
KResult FindImage(HANType9Record hRecord, bool isPalm, Image* pImage) {
  const KRef<ANTemplate> transaction = hRecord->Owner();
  KInt32 idc;
  K_TRY(ANRecordGetIdc(hRecord, &idc));
  for (KInt32 i = 0; transaction && i < transaction->records.count; i++) {
    const HANRecord hOther = transaction->records[i];
    const ANPicture picture = hOther->recordType->picture;
    KInt32 otherIdc;
    K_TRY(ANRecordGetIdc(hOther, &otherIdc));
    if (otherIdc != idc || hOther->validationLevel != ANValidationLevel::Standard) continue;
    if (picture != ANPicture::Latent && picture != (isPalm ? ANPicture::Palm : ANPicture::Finger)) continue;
    return hOther->IsBinary() ? ReadImage(static_cast<HANFImageBinaryRecord>(hOther), pImage)
                              : ReadImage(static_cast<HANImageAsciiBinaryRecord>(hOther), pImage);
  }
  return 0;
}

template <auto getCount, auto get, class T>
KResult ReadAll(HANType9Record hRecord, std::vector<T>* pValues) {
  KInt32 count;
  K_TRY(getCount(hRecord, &count));
  pValues->resize(KSizeType(count));
  for (KInt32 i = 0; i < count; i++) K_TRY(get(hRecord, i, &(*pValues)[KSizeType(i)]));
  return 0;
}

struct Import {
  HANType9Record from;
  KUInt32 flags;
  ANMinutiaeForm form;
  std::vector<ANFCore> cores = {};
  std::vector<ANFDelta> deltas = {};
  std::vector<ANFPMinutia> minutiae = {};
  Image image = {};
  KRef<KFRecord> to = {};
  Size limits = {};                     // of places in the print
  std::vector<KInt32> newIndexes = {};  // of the record's minutiae; -1: left out

  KResult ReadFeatures();
  KResult Create();
  KResult AddPositions() const;
  bool Place(const auto& point, auto& place) const;
  KResult AddPoints() const;
  KResult AddMinutiae();
  KResult AddNeighbors() const;
  KResult Run();
};

KResult Import::ReadFeatures() {
  if (!form.isPalm) {
    K_TRY((ReadAll<ANType9RecordGetCoreCount, ANType9RecordGetCore>(from, &cores)));
    K_TRY((ReadAll<ANType9RecordGetDeltaCount, ANType9RecordGetDelta>(from, &deltas)));
  }
  ANFPMinutia* arMinutiae = nullptr;
  KInt32 count = 0;
  K_TRY(ANType9RecordGetMinutiae(from, &arMinutiae, &count));
  minutiae.assign(arMinutiae, arMinutiae + count);
  KMemoryFree(arMinutiae);
  return 0;
}

KResult Import::Create() {
  const auto cover = [this](const auto& points) {
    for (const auto& point : points)
      image.last = {std::max<KInt64>(image.last.x, point.x), std::max<KInt64>(image.last.y, point.y)};
  };
  K_TRY(FindImage(from, form.isPalm, &image));
  if (!image.isKnown || flags & KFR_UNBOUNDED_COORDINATES) {
    cover(cores);
    cover(deltas);
    cover(minutiae);
  }
  const auto sizeOf = [](KInt64 last) {
    return std::min<KInt64>((last * 1000 + hundredthsPerInch) / 5080 + 1, 0xFFFF);
  };
  if (!image.isKnown) {
    image.width = sizeOf(image.last.x);
    image.height = sizeOf(image.last.y);
  }
  const KInt64 most = form.isPalm ? 0x3FFF : 2047;
  limits = {most, most};
  if (!(flags & KFR_UNBOUNDED_COORDINATES))
    limits = {std::min(most, LastPlace(image.width, image.horzResolution, ownResolution)),
              std::min(most, LastPlace(image.height, image.vertResolution, ownResolution))};
  return KFRecordCreateEx(form.isPalm, KUInt16(image.width), KUInt16(image.height),
                          KUInt16(image.horzResolution), KUInt16(image.vertResolution), flags, to.Out());
}

KResult Import::AddPositions() const {
  std::vector<BdifFPPosition> positions;
  std::vector<ANFPatternClass> patterns;
  K_TRY((ReadAll<ANType9RecordGetPositionCount, ANType9RecordGetPosition>(from, &positions)));
  K_TRY((ReadAll<ANType9RecordGetPatternClassCount, ANType9RecordGetPatternClass>(from, &patterns)));
  if (positions.empty()) positions = {form.isPalm ? BdifFPPosition::UnknownPalm : BdifFPPosition::Unknown};
  K_TRY(KFRecordSetImpressionType(to, KFImpressionType(from->ImpressionType())));
  K_TRY(KFRecordSetPosition(to, KFPosition(positions[0])));
  for (KSizeType i = 1; i < positions.size(); i++)
    K_TRY(KFRecordAddPossiblePosition(to, KFPosition(positions[i])));
  const bool hasPattern = !form.isPalm && !patterns.empty() && patterns[0].value != anVendorPatternClass;
  return hasPattern ? KFRecordSetPatternClass(to, KFPatternClass(patterns[0].value)) : KResult(0);
}

bool Import::Place(const auto& point, auto& place) const {
  if (point.x > image.last.x || point.y > image.last.y) return false;
  const KInt64 x = (KInt64(point.x) * 1000 + hundredthsPerInch) / 5080,
               y = ((image.last.y - point.y) * 1000 + hundredthsPerInch) / 5080;
  place.x = KUInt16(x);
  place.y = KUInt16(y);
  return x <= limits.x && y <= limits.y;
}
KResult Import::AddPoints() const {
  for (const ANFCore& other : cores)
    if (KFCore core; to->cores.count < maxPointCount && Place(other, core)) K_TRY(KFRecordAddCore(to, &core));
  for (const ANFDelta& other : deltas)
    if (KFDelta delta; to->deltas.count < maxPointCount && Place(other, delta))
      K_TRY(KFRecordAddDelta(to, &delta));
  return 0;
}
KResult Import::AddMinutiae() {
  const KListOf<KFMinutia>& added = to->subRecords[0]->minutiae;
  for (const ANFPMinutia& other : minutiae) {
    KFMinutia minutia;
    const bool isKept = added.count < to->MaxMinutiaCount() && Place(other, minutia);
    newIndexes.push_back(isKept ? added.count : -1);
    if (!isKept) continue;
    minutia.type =
        other.type == BdifFPMinutiaType::Unspecified ? KFMinutiaType::Unknown : KFMinutiaType(other.type);
    if (other.type != BdifFPMinutiaType::Other) minutia.angle = KUInt8((138420 - 256 * other.theta) / 360);
    if (other.quality >= 2 && other.quality <= 63) {
      minutia.quality = KUInt8((12661 - 200 * other.quality) / 122);
      to->minutiaFormat = to->minutiaFormat | KFMinutiaFormat::HasQuality;
    }
    K_TRY(KFRecordAddMinutia(to, &minutia));
  }
  return 0;
}
KResult Import::AddNeighbors() const {
  const KListOf<KFMinutia>& added = to->subRecords[0]->minutiae;
  for (KInt32 i = 0; i < KInt32(minutiae.size()); i++) {
    const KInt32 minutia = newIndexes[KSizeType(i)];
    if (minutia < 0) continue;
    KInt32 count;
    K_TRY(ANType9RecordGetMinutiaNeighborCount(from, i, &count));
    KInt64 nearest[anNeighborSlotCount];
    std::ranges::fill(nearest, K_INT_MAX);
    for (KInt32 j = 0; j < count; j++) {
      Neighbor other;
      K_TRY(ANType9RecordGetMinutiaNeighbor(from, i, j, &other));
      const bool exists = other.index >= 0 && other.index < KInt32(minutiae.size());
      const KInt32 index = exists ? newIndexes[KSizeType(other.index)] : -1;
      if (index < 0) continue;
      const KInt32 dx = added[index].x - added[minutia].x, dy = added[index].y - added[minutia].y;
      const KInt32 slot = KUInt8(FmrDirectionOf(dx, dy) - added[minutia].angle) * anNeighborSlotCount / 256;
      const KInt64 distance = KInt64(dx) * dx + KInt64(dy) * dy;
      if (distance >= nearest[slot]) continue;
      nearest[slot] = distance;
      const KFMinutiaNeighbor neighbor{index, std::max<KUInt8>(other.ridgeCount, 1)};  // they count from 1
      K_TRY(KFRecordSetMinutiaNeighbor(to, minutia, slot, &neighbor));
    }
  }
  return 0;
}
KResult Import::Run() {
  K_TRY(ReadFeatures());
  K_TRY(Create());
  K_TRY(AddPositions());
  K_TRY(AddPoints());
  K_TRY(AddMinutiae());
  if (form.HasSlots()) {
    K_TRY(KFRecordSetRidgeCountsType(to, KFRidgeCountsType::EightNeighborsWithIndexes));
    K_TRY(AddNeighbors());
  }
  return KFRecordSetRequiresUpdate(to, false);
}

}  // namespace

KResult ANType9RecordFromKFRecord(KVersion version, KInt32 idc, KBoolean standardFormat, HKFRecord hNFRecord,
                                  KUInt32 flags, HANType9Record* phRecord) {
  K_NOT_NULL(hNFRecord);
  K_NOT_NULL(phRecord);
  const bool isPalm = hNFRecord->IsPalm(), hasFeaturesOutside = hNFRecord->flags & KFR_UNBOUNDED_COORDINATES;
  KRef<ANType9Record> record;
  K_TRY(KFRecordUpdate(hNFRecord));
  K_TRY(ANType9RecordCreate(
      version, idc, BdifFPImpressionType(KnownImpression(hNFRecord->impressionType, isPalm, version)), false,
      flags | (hasFeaturesOutside ? KUInt32(AN_SKIP_AREA_CHECK) : 0), record.Out()));
  const bool isStandard = standardFormat || version < an50;
  K_TRY(ANType9RecordSetMinutiaeFormat(record, isStandard));
  if (!isStandard) {
    KRef<FMRecord> features;
    // 5.0 takes no ridge count of 0, which prints have. Those of the later edition begin with 1.
    K_TRY(FMRecordCreateFromKFRecord(hNFRecord, flags & featureFlags, BdifStandard::Ansi,
                                     version == an50 ? fmr35 : fmr20, features.Out()));
    K_TRY(ANType9RecordSetM1FromFMRecord(record, features, 0, flags & featureFlags));
  } else {
    const bool isLimited = record->MinutiaeForm().isLimited;
    const KFRidgeCountsType type = hNFRecord->ridgeCountsType;
    const bool hasRidgeCounts = isLimited && (type == KFRidgeCountsType::EightNeighbors ||
                                              type == KFRidgeCountsType::EightNeighborsWithIndexes);
    Export print{*hNFRecord, record, isPalm, hasRidgeCounts, isLimited, LimitsOf(isPalm)};
    K_TRY(print.Run(hasFeaturesOutside));
  }
  K_TRY(ANRecordEndUpdate(record));
  *phRecord = record.Detach();
  return 0;
}

KResult ANType9RecordToKFRecord(HANType9Record hRecord, KUInt32 flags, HKFRecord* phNFRecord) {
  K_TRY(ANRecordCheckStandard(hRecord));
  K_NOT_NULL(phNFRecord);
  KBoolean isValid = hRecord->isValidated;
  if (!isValid) K_TRY(ANRecordIsValid(hRecord, &isValid));
  if (!isValid) return KErrorReportW(keArgumentFormat, u"Type-9 record is not valid");
  if (!hRecord->HasStandardFormat()) {
    KRef<FMRecord> features;
    if (hRecord->version < an50)
      return KErrorReportW(keInvalidOperation, u"Type-9 record contains no standard format minutiae");
    K_TRY(ANType9RecordGetFeatures(hRecord, flags, features.Out()));
    if (!features)
      return KErrorReportW(keArgumentFormat, u"Type-9 record do NOT contain INCITS 378 data block");
    return FmrFingerViewToKFRecord(static_cast<HFmrFingerView>(static_cast<BdifView*>(features->views[0])),
                                   flags, phNFRecord);
  }
  Import import{hRecord, flags, hRecord->MinutiaeForm()};
  K_TRY(import.Run());
  *phNFRecord = import.to.Detach();
  return 0;
}
