#include "biometrics/fingers/enrolment/KSlapQuality.h"

#include <algorithm>
#include <cmath>

#include "biometrics/fingers/pixels/KFPrintImage.h"
#include "biometrics/fingers/segmentation/KFModel.h"
#include "biometrics/fingers/segmentation/KFSlapClassifiers.h"
#include "knet/KBlobImages.h"

static constexpr const KWChar* modelId = u"slap/detect_quality";

static KResult ScoreOf(KDouble probability, KUInt32* pScore) {
  if (std::isnan(probability)) return KErrorReportW(keFailed);
  *pScore = KFPercentOf(KSingle(probability));
  return 0;
}

KResult KSlapComputeQuality(HKImage hImage, KUInt32* pQuality) {
  constexpr KInt32 resolution = 50;
  K_NOT_NULL(pQuality);
  KRef<KNet> net;
  KRef<KImage> image;
  KRef<KBlob> input, output;
  K_TRY(KFLoadModel(modelId, 0x100, u"Fingers or palms model file is missing", net.Out()));
  K_TRY(KFImageAtResolution(hImage, resolution, image.Out()));
  K_TRY(KImageToNetInput(image, {}, 255, 1, input.Out()));
  K_TRY(KNetGetActivations(net, input, -1, output.Out()));
  const std::span<KSingle> values = KBlobValues(output);
  if (values.size() < 2) return KErrorReportW(keFailed);
  const KDouble greatest = std::ranges::max(values);
  KDouble sum = 0;
  for (const KSingle value : values) sum += std::exp(value - greatest);
  return ScoreOf(std::exp(values[0] - greatest) / sum, pQuality);
}

KResult KSlapClassify(HKImage hImage, KUInt32* pScore) {
  constexpr KSingle resolution = 500.f / 3;
  constexpr KInt32 leastLength = 533;
  K_NOT_NULL(pScore);
  KRef<KImage> paper;
  KRef<KNet> net;
  KRef<KBlob> input, output;
  K_TRY(KFSlapOnPaper(hImage, resolution, leastLength, paper.Out()));
  K_TRY(
      KFLoadModel(modelId, 0, u"Slap classification model file is missing", net.Out(), KNetCreateFromReader));
  K_TRY(KImageToNetInput(paper, {}, 127.5f, 1, input.Out()));
  K_TRY(KNetGetActivations(net, input, -1, output.Out()));
  const std::span<KSingle> values = KBlobValues(output);
  return values.size() < 3 ? KErrorReportW(keFailed) : ScoreOf(values[0] + values[2], pScore);
}
