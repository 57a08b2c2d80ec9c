#include "biometrics/fingers/identification/KfmTurboRecord.h"

#include <algorithm>

#include "biometrics/model/KFRecordEditing.h"
#include "biometrics/model/KFRecordQuality.h"
#include "biometrics/model/KFVector.h"

namespace {

constexpr KUInt16 fingerFeatures = 257;  // the version of such a block
constexpr KInt32 neighborDistanceLimit = 240;

void LoadPositions(const KFRecord& record, KfmTurboHeader& header) {
  struct Group {
    KUInt8 position;
    KUInt16 mask;
  };
  static constexpr Group groups[] = {{11, 0x003C}, {12, 0x0780}, {13, 0x0042}};
  header.position = 0;
  header.positionMask = 0xFFFF;
  if (const KInt32 position = KInt32(record.position); position > 0 && position < header.positionCount) {
    header.position = KUInt8(position);
    header.positionMask = KUInt16(1 << position);
    return;
  }
  KUInt32 mask = 0;
  for (const KFPosition position : record.possiblePositions) mask |= 1u << (KUInt32(position) & 31);
  for (const Group& group : groups)
    if (mask && (mask & ~group.mask) == 0) {
      header.position = group.position;
      header.positionMask = KUInt16(mask);
    }
}

// How the extra sub-records of older generators differ from today's.
struct Adjustment {
  KUInt8 turn = 0;
  KInt32 gPercent = 100;
};

Adjustment AdjustmentOf(const KFMatchingParams& params, KInt32 productType, KInt32 subRecord) {
  static constexpr KUInt8 turns[] = {0, 5, 11, 16, 21, 26};
  static constexpr KInt32 oldestPercents[] = {100, 100, 100, 120, 90, 90},
                          oldPercents[] = {100, 100, 80, 100, 100, 100};
  if (!params.useLargeTemplateInteroperability || productType > 0x104) return {};
  return {turns[subRecord], productType == 0x100  ? oldestPercents[subRecord]
                            : productType > 0x100 ? oldPercents[subRecord]
                                                  : 100};
}

KfmTurboMinutia Convert(const KFMinutia& minutia, const KFNeighbors& entry, KInt32 count, bool isIso,
                        Adjustment adjustment) {
  KfmTurboMinutia m{};
  m.x = minutia.x;
  m.y = minutia.y;
  m.type = KUInt32(minutia.type);
  m.angle = KUInt8(minutia.angle + adjustment.turn);
  m.curvature = isIso ? 255 : minutia.curvature;
  const bool hasG = !isIso && minutia.g != 255;
  m.g = hasG ? KUInt8(std::min(255, minutia.g * adjustment.gPercent / 100)) : KUInt8(255);
  for (KInt32 k = 0; k < kfmSectorCount; k++) {
    const KFMinutiaNeighbor& slot = entry.slots[k];
    const KInt32 index = KFNeighborIndex(slot.index);
    m.primary[k] = index >= 0 && index < count ? KUInt8(index) : kfmNoNeighbor;
    m.secondary[k] = kfmNoNeighbor;
    m.ridgeCounts[k] = isIso || slot.ridgeCount >= 14 ? 0 : slot.ridgeCount;
  }
  return m;
}

KResult AddSubRecord(HKFSubRecord pSubRecord, KfmConversion conversion, Adjustment adjustment,
                     KfmTurboRecord& record, KInt32 index) {
  K_NOT_NULL(pSubRecord);
  K_TRY(KFSubRecordUpdate(pSubRecord));
  const KInt32 minutiaCount = pSubRecord->minutiae.count;
  K_IN_RANGE(minutiaCount, 0, kfmMaxMinutiaCount);
  record.subRecords[index] = {KUInt8(minutiaCount), conversion.isIso ? KUInt8(255) : pSubRecord->kind};
  for (KInt32 i = 0; i < minutiaCount; i++) {
    const KFMinutia& minutia = pSubRecord->minutiae[i];
    K_TRY(record.minutiae.Add(
        Convert(minutia, pSubRecord->neighbors[i], minutiaCount, conversion.isIso, adjustment)));
    record.qualityCounts[KSizeType(index)][std::min<KSizeType>(record.maxMinutiaQuality, minutia.quality)]++;
  }
  if (!conversion.keepsNeighbors) KfmComputeSectorNeighbors(record.Minutiae(index));
  return 0;
}

// ---- Neighbours ----

struct Nearest {  // of a sector, the nearest first
  struct Entry {
    KUInt64 rank;  // the distance, then the place
    KUInt8 index;
  } entries[3];

  void Offer(Entry entry) {
    for (Entry& e : entries)
      if (entry.rank < e.rank) std::swap(e, entry);
  }
};
constexpr KUInt64 noRank = ~KUInt64(0);

bool PointsBack(const KfmTurboMinutia& minutia, const KfmTurboMinutia& neighbor) {
  return KUInt8(minutia.angle - neighbor.angle - 64) < 128;
}

}  // namespace

KResult KfmPrintHeader::Load(const KFRecord& record, KUInt16 featuresVersion) {
  quality = std::min<KUInt8>(100, record.quality);
  width = record.width;
  height = record.height;
  horzResolution = record.horzResolution;
  vertResolution = record.vertResolution;
  hasFeatures = false;
  for (const KFFeatureBlock& block : record.featureBlocks) {
    if (block.version != featuresVersion) continue;
    if (block.size != featuresSize) return KErrorReportW(keFailed);
    std::ranges::copy(KFRecordFeatureData(record, block), features);
    hasFeatures = true;
  }
  return 0;
}

void KfmComputeSectorNeighbors(std::span<KfmTurboMinutia> minutiae) {
  for (KfmTurboMinutia& m : minutiae) {
    Nearest sectors[kfmSectorCount];
    for (Nearest& sector : sectors) std::ranges::fill(sector.entries, Nearest::Entry{noRank, kfmNoNeighbor});
    for (KSizeType j = 0; j < minutiae.size(); j++) {
      const KfmTurboMinutia& other = minutiae[j];
      const KInt32 dx = KInt32(other.x) - KInt32(m.x), dy = KInt32(other.y) - KInt32(m.y);
      if (std::abs(dx) >= kfVectorLimit || std::abs(dy) >= kfVectorLimit) continue;
      const KFVector vector = kfVectors[KSizeType(std::abs(dy))][KSizeType(std::abs(dx))];
      if (vector.distance == 0 || vector.distance >= neighborDistanceLimit) continue;
      const KUInt8 direction = KUInt8(KFDirectionOf(dx, dy, vector.direction) - m.angle);
      sectors[direction >> 5].Offer(
          {KUInt64(vector.distance) << 32 | KUInt64(other.y) << 16 | other.x, KUInt8(j)});
    }
    for (KInt32 k = 0; k < kfmSectorCount; k++) {
      const KUInt8 old = m.primary[k], first = sectors[k].entries[0].index;
      const auto isOther = [&](KUInt8 index) {  // it points another way than the first one
        return index != kfmNoNeighbor && PointsBack(m, minutiae[index]) != PointsBack(m, minutiae[first]);
      };
      const KUInt8 second = sectors[k].entries[1].index, third = sectors[k].entries[2].index;
      m.primary[k] = first;
      m.secondary[k] = isOther(second) ? second : isOther(third) ? third : kfmNoNeighbor;
      if (first != old || first == kfmNoNeighbor) m.ridgeCounts[k] = 0;
    }
  }
}

KResult KfmTurboRecordFromRecord(const KFMatchingParams& params, HKFRecord pRecord, KfmConversion conversion,
                                 KfmTurboRecord* pTurboRecord) {
  K_NOT_NULL(pRecord);
  K_NOT_NULL(pTurboRecord);
  KRef<KFRecord> record(pRecord);
  KfmTurboRecord& turbo = *pTurboRecord;
  static_cast<KfmTurboHeader&>(turbo) = {};
  K_TRY(turbo.minutiae.Clear());
  turbo.qualityCounts = {};
  const bool isForced = conversion.isIso;
  const auto lacks = [&](KFMinutiaFormat part) { return !KHas(record->minutiaFormat, part); };
  conversion.isIso |=
      params.useIsoMatchingMode || (params.useGs && params.useCurvatures &&
                                    (lacks(KFMinutiaFormat::HasCurvature) || lacks(KFMinutiaFormat::HasG)));
  turbo.isIso = conversion.isIso;
  turbo.hasAll = !isForced && record->subRecordTypes == KFSubRecordTypes::NotFilteredAndLightWithInverted;
  turbo.hasInverted = turbo.hasAll || (!isForced && record->subRecordTypes == KFSubRecordTypes::Inverted);
  if (!isForced) {
    const KInt32 index = params.useSingleSubRecordIndex;
    if (index < -1 || index >= KFRecord::subRecordCount)
      return KErrorReportW(keArgument, u"pParams->useSingleSubRecordIndex is invalid",
                           u"pParams->useSingleSubRecordIndex");
    if (index > 0) {
      K_TRY(KFRecordCreateFromSubRecord(pRecord, KFSubRecordTypes(1 << (index - 1)), record.Out()));
      turbo.hasAll = turbo.hasInverted = false;
    }
    if (conversion.isExpanded && !turbo.hasAll) {
      const KRef<KFRecord> source = record;
      K_TRY(KfmCreateSyntheticRecord(source, params.compactMatchingMode, record.Out()));
      turbo.isSynthetic = true;
    }
  }
  K_TRY(turbo.Load(*record, fingerFeatures));
  turbo.productType = record->cbeffProductType;
  LoadPositions(*record, turbo);
  for (KInt32 i = 0; i < KFRecord::subRecordCount; i++)
    if (record->Has(i))
      K_TRY(AddSubRecord(record->subRecords[i], conversion, AdjustmentOf(params, turbo.productType, i), turbo,
                         i));
  return 0;
}
