#include "biometrics/faces/points/KLFaceNetwork.h"

#include <algorithm>
#include <cmath>

#include "knet/KBlobImages.h"

KResult KLRunFaceNetwork(HKNet hNet, HKImage hImage, const KLNetworkInput& input,
                         std::span<const KInt32> layers, KRef<KBlob>* answers) {
  KRef<KBlob> blob;
  K_TRY(KBlobFromImages(hImage, input.channelCount, input.order, input.add, input.scale, blob.Out()));
  K_TRY(KNetRun(hNet, blob, layers, answers));
  const auto isFinite = [](KSingle value) { return std::isfinite(value); };
  for (const KRef<KBlob>& answer : std::span(answers, layers.size()))
    if (!std::ranges::all_of(KBlobValues(answer), isFinite)) return KErrorReportW(keFailed);
  return 0;
}

KResult KLAskFaceNetwork(const KText& id, KUInt16 version, const KWChar* missing, HKImage hImage,
                         const KLNetworkInput& input, std::span<const KInt32> layers, KRef<KBlob>* answers) {
  KRef<KNet> net;
  K_TRY(KLLoadFaceModel(id, version, KNetCreateFromReader, missing, net.Out()));
  return KLRunFaceNetwork(net, hImage, input, layers, answers);
}

KResult KLAskFaceNetwork(const KText& id, KUInt16 version, const KWChar* missing, HKImage hImage,
                         const KLNetworkInput& input, KInt32 valueCount, HKBlob* phAnswer) {
  constexpr KInt32 last[] = {-1};
  KRef<KBlob> answer;
  K_TRY(KLAskFaceNetwork(id, version, missing, hImage, input, last, &answer));
  if (valueCount != 0 && answer->shape.Count() != valueCount) return KErrorReportW(keFailed);
  *phAnswer = answer.Detach();
  return 0;
}
