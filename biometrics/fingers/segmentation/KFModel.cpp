#include "biometrics/fingers/segmentation/KFModel.h"

#include <algorithm>
#include <cmath>

#include "biometrics/model/KTrainedModel.h"

KResult KFLoadModel(const KWChar* id, KUInt16 version, const KWChar* missing, HKNet* phNet,
                    KFCreateNetProc pCreate, KInt32 missingCode) {
  return KLoadModel(id, version, pCreate, missing, phNet, missingCode);
}

KUInt8 KFPercentOf(KSingle probability) { return KUInt8(std::clamp(probability, 0.f, 1.f) * 100 + 0.5f); }

KDouble KFNetMap::Cut(KInt32 channel, KInt32 row, KInt32 column) const {
  constexpr KDouble unit = 100000;
  return std::trunc((*this)(channel, row, column) * unit) / unit;
}

KResult KFRunModel(HKNet hNet, HKBlob hInput, std::span<const KInt32> channelCounts, KFNetMap* arMaps) {
  constexpr KSizeType maxCount = 8;
  const KInt32 count = KInt32(channelCounts.size());
  KInt32 indexes[maxCount];
  KRef<KBlob> outputs[maxCount];
  for (KInt32 i = 0; i < count; i++) indexes[i] = i - count;
  K_TRY(KNetRun(hNet, hInput, std::span(indexes, channelCounts.size()), outputs));
  for (KInt32 i = 0; i < count; i++) {
    const KBlobShape& shape = outputs[i]->shape;
    const bool isExpected =
        shape.dimensionCount == 4 && shape[0] == 1 && shape[1] == channelCounts[KSizeType(i)];
    if (!isExpected) return KErrorReportW(keFailed, u"The model gives other outputs than expected");
    arMaps[i].blob = std::move(outputs[i]);
  }
  return 0;
}

KResult KFCheckGrids(std::span<const KFNetMap> maps) {
  const auto isAsFirst = [&](const KFNetMap& map) {
    return map.Height() == maps[0].Height() && map.Width() == maps[0].Width();
  };
  return std::ranges::all_of(maps, isAsFirst)
             ? KResult(0)
             : KErrorReportW(keFailed, u"The model gives outputs of different sizes");
}
