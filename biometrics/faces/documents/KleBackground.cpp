/*
 * Runs a background network on a portrait, joined with a mask channel, and uses the answer in one
 * of two ways. The small version gives one number, which becomes a percentage. The large one gives
 * an opacity for each cell of a 240 by 320 grid, which is enlarged to the image and used to blend
 * every pixel with an even grey.
 */
#include "biometrics/faces/documents/KleBackground.h"

#include <algorithm>

#include "biometrics/faces/points/KleColors.h"
#include "biometrics/model/KTrainedModel.h"
#include "knet/KBlobImages.h"
#include "knet/KNet.h"
#include "media/image/KImageCopy.h"
#include "media/image/KImageResample.h"

namespace {

// Besides the colours the networks see where people usually are.
KResult Ask(HKImage hImage, KUInt16 version, KInt32 width, KInt32 height, const KWChar* missing,
            KInt32 missingCode, HKBlob* phAnswer) {
  constexpr const KWChar* id = u"faces/detect-segments/background-uniformity";
  KRef<KNet> net;
  KRef<KBlob> input;
  // The callers choose how a missing model is reported: keArgument when measuring, keFileNotFound
  // when removing.
  K_TRY(KLoadModel(id, version, KNetCreateFromReader, missing, net.Out(), missingCode));
  K_TRY(KBlobFromImageWithMaskChannel(
      hImage, width, height, u"faces/detect-segments/background-uniformity-mask", version, input.Out()));
  return KNetGetActivations(net, input, -1, phAnswer);
}

}  // namespace

KResult KleMeasureBackgroundUniformity(HKImage hImage, KUInt8* pBackgroundUniformity) {
  K_NOT_NULL(hImage);
  K_NOT_NULL(pBackgroundUniformity);
  KRef<KBlob> answer;
  K_TRY(Ask(hImage, 0, 120, 160, u"Portrait background uniformity model file is missing", keArgument,
            answer.Out()));
  const std::span values = KBlobValues(answer);
  // The first value is read next, so an empty answer has to end here. The caller's number is then
  // left as it was.
  if (values.empty()) return KErrorReportW(keFailed);
  *pBackgroundUniformity = KLPercentOf(values[0]);
  return 0;
}

KResult KleRemoveBackground(HKLAttributes hTokenAttributes, KUInt8 backgroundColor) {
  K_NOT_NULL(hTokenAttributes);
  constexpr KInt32 width = 240, height = 320;
  KLAttributes& token = *hTokenAttributes;
  KRef<KImage> image, opacity, mask;
  KRef<KBlob> answer;
  K_NOT_NULL(token.originalImage);
  // A working copy in three planes, so that one loop serves all channels and the token keeps its
  // images until the blending is done.
  K_TRY(KImageCreateFromImage(kpfRgb8UPlanes, 0, token.originalImage, 0, image.Out()));
  K_TRY(Ask(image, 0x100, width, height, u"Required background uniformity model file is missing",
            keFileNotFound, answer.Out()));
  const std::span values = KBlobValues(answer);
  // The rows below are read by index, so the answer must have exactly 76800 values.
  if (values.size() != width * height) return KErrorReportW(keFailed);

  K_TRY(KImageCreate(kpfGrayscale8U, width, height, 0, 0, opacity.Out()));
  // Opacities are limited to 0 to 1 and rounded: 0.5 becomes 128. What is no number fails the
  // first comparison and becomes 0, which is pure background.
  for (KInt32 y = 0; y < height; y++)
    std::transform(
        &values[KSizeType(y * width)], &values[KSizeType(y * width)] + width, opacity->Row(KUInt32(y)),
        [](KSingle value) { return KUInt8(value > 0 ? value < 1 ? 255 * value + 0.5f : 255 : 0); });
  K_TRY(KImageResample(opacity, 0, 0, width, height, KInt32(image->width), KInt32(image->height),
                       KInterpolationMode::Bilinear, mask.Out()));
  for (KInt32 plane = 0; plane < image->planeCount; plane++)
    for (KUInt32 y = 0; y < image->height; y++)
      std::transform(image->Row(y, plane), image->Row(y, plane) + image->width, mask->Row(y),
                     image->Row(y, plane), [=](KUInt8 pixel, KUInt8 alpha) {
                       // Adding 127 rounds to the nearest level. With an alpha of 128, a
                       // background of 200 and a pixel of 100 the sum is 25400 + 12800 + 127,
                       // which gives 150. An alpha of 255 returns the pixel unchanged.
                       return KUInt8(((255 - alpha) * backgroundColor + alpha * pixel + 127) / 255);
                     });
  // Both images of the token get the result. Without the second copy, measures on the grey image
  // would still see the old background.
  K_TRY(KImageCopy(image, token.originalImage, 0, 0));
  return KImageCopy(image, token.grayImage, 0, 0);
}
