#include "biometrics/fingers/enrolment/KSlapQuality.h"

#include <algorithm>
#include <cmath>

#include "biometrics/fingers/enrolment/KFModel.h"
#include "knet/KBlobImages.h"
#include "media/image/KImageResample.h"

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

// White around the slap where it is small. Large images are halved, or more, before they are resampled.
static KResult MakeCanvas(HKImage hImage, HKImage* phCanvas) {
  constexpr KSingle resolution = 500.f / 3;
  constexpr KInt32 leastLength = 533;
  const auto scale = [](KUInt32 length, KSingle own) {
    return std::max(1, KInt32(KSingle(length) * resolution / own + 0.5f));
  };
  const KInt32 blockLength = std::max(1, KInt32(hImage->vertResolution / (1.25f * resolution)));
  const KInt32 width = KInt32(hImage->width), height = KInt32(hImage->height);
  const KInt32 blockColumns = std::max(1, width / blockLength), blockRows = std::max(1, height / blockLength);
  const KInt32 newWidth = scale(hImage->width, hImage->horzResolution),
               newHeight = scale(hImage->height, hImage->vertResolution);
  const KInt32 canvasWidth = std::max(newWidth, leastLength), canvasHeight = std::max(newHeight, leastLength);
  KRef<KImage> blocks, canvas;
  K_TRY(KImageResample(hImage, 0, 0, width, height, blockColumns, blockRows, kimAverage, blocks.Out()));
  K_TRY(KImageCreate(kpfGrayscale8U, KUInt32(canvasWidth), KUInt32(canvasHeight), 0, 0, canvas.Out()));
  for (KUInt32 y = 0; y < canvas->height; y++) std::fill_n(canvas->Row(y), canvas->width, 255);
  K_TRY(KImageTwoImageOp(blocks, 0, 0, blockColumns, blockRows, canvas, (canvasWidth - newWidth) / 2,
                         (canvasHeight - newHeight) / 2, newWidth, newHeight, KInterpolationMode::Bilinear));
  *phCanvas = canvas.Detach();
  return 0;
}

KResult KSlapClassify(HKImage hImage, KUInt32* pScore) {
  K_NOT_NULL(pScore);
  K_TRY(KFCheckResolution(hImage));
  KRef<KImage> canvas;
  KRef<KNet> net;
  KRef<KBlob> input, output;
  K_TRY(MakeCanvas(hImage, canvas.Out()));
  K_TRY(
      KFLoadModel(modelId, 0, u"Slap classification model file is missing", net.Out(), KNetCreateFromReader));
  K_TRY(KImageToNetInput(canvas, {}, 127.5f, 1, input.Out()));
  K_TRY(KNetGetActivations(net, input, -1, output.Out()));
  const std::span<KSingle> values = KBlobValues(output);
  return values.size() < 3 ? KErrorReportW(keFailed) : ScoreOf(values[0] + values[2], pScore);
}
