#include "biometrics/fingers/identification/KfmTurboData.h"

#include <algorithm>
#include <new>

void KfmTurboSubRecord::Build(std::span<const KfmTurboMinutia> minutiae, KUInt8 subRecordQuality) {
  quality = subRecordQuality;
  count = KInt32(minutiae.size());
  KInt16 next[257] = {};
  for (const KfmTurboMinutia& m : minutiae) next[m.angle + 1]++;
  for (KInt32 angle = 0; angle < 256; angle++) next[angle + 1] = KInt16(next[angle + 1] + next[angle]);
  std::copy_n(next, 256, firstOfAngle);
  KUInt8 sortedIndex[kfmMaxMinutiaCount];
  for (KInt32 i = 0; i < count; i++) {
    const KfmTurboMinutia& m = minutiae[KSizeType(i)];
    const KInt32 place = next[m.angle]++;
    sortedIndex[i] = KUInt8(place);
    originalIndex[place] = KUInt8(i);
    points[place] = {KUInt16(m.x), KUInt16(m.y), KUInt8(m.type), KUInt8(m.angle)};
    types[place] = KUInt8(m.type);
    curvatures[place] = m.curvature;
    gs[place] = m.g;
  }
  for (KInt32 place = 0; place < count; place++) {
    const KfmTurboMinutia& m = minutiae[originalIndex[place]];
    presentNeighbors[place] = 0;
    for (KInt32 k = 0; k < kfmNeighborCount; k++) {
      KfmRelation relation;
      if (const KUInt8 neighbor = m.Neighbor(k); neighbor != kfmNoNeighbor)
        relation = KfmRelateNeighbor(points[place], points[sortedIndex[neighbor]], k);
      presentNeighbors[place] = KUInt16(presentNeighbors[place] | relation.isKnown << k);
      distances[k][place] = relation.distance;
      directions[k][place] = relation.isKnown ? relation.direction : KUInt8(32 * k + 16 + 128);
      opposites[k][place] = relation.opposite;
    }
    for (KInt32 k = 0; k < kfmSectorCount; k++) ridgeCounts[k][place] = m.ridgeCounts[k];
  }
}

void KfmPreparedFeatures::Prepare(const KUInt8* block) {
  KInt32 sum = 0;
  for (KInt32 i = 0; i < KfmTurboHeader::featuresSize; i++) {
    const KInt32 low = block[i] & 15, high = block[i] >> 4;
    weights[i] = KInt8(2 * low - 15);
    weights[i + KfmTurboHeader::featuresSize] = KInt8(2 * high - 15);
    sum += low + high;
  }
  bias = (sum - 15 * KfmTurboHeader::featuresSize) * 15;
}

KInt32 KfmPreparedFeatures::Compare(const KUInt8* block) const {
  KInt32 sum = -bias;
  for (KInt32 i = 0; i < KfmTurboHeader::featuresSize; i++)
    sum += weights[i] * (block[i] & 15) + weights[i + KfmTurboHeader::featuresSize] * (block[i] >> 4);
  return sum;
}

KResult KfmTurboDataPrepare(const KFMatchingParams& params, HKFRecord hRecord, KfmConversion conversion,
                            std::unique_ptr<KfmTurboData>* pTurboData) {
  K_NOT_NULL(pTurboData);
  if (!hRecord) return KErrorReportW(keNullReference);
  std::unique_ptr<KfmTurboData> data(new (std::nothrow) KfmTurboData);
  if (!data) return KErrorReportW(keOutOfMemory);
  K_TRY(KfmTurboRecordFromRecord(params, hRecord, conversion, &data->record));
  for (KInt32 i = 0; i < KFRecord::subRecordCount; i++)
    data->subRecords[i].Build(data->record.Minutiae(i), data->record.subRecords[i].quality);
  if (data->record.hasFeatures) data->features.Prepare(data->record.features);
  *pTurboData = std::move(data);
  return 0;
}
