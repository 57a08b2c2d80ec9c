#include "biometrics/irises/segmentation/KEIrisContactLens.h"

#include "biometrics/irises/segmentation/KEIrisNormalization.h"
#include "biometrics/irises/segmentation/KEIrisQuality.h"
#include "biometrics/model/KTrainedModel.h"
#include "knet/KNet.h"

KResult KEIrisContactLensInput(HKImage hImage, HKImage hMask, const KEIrisEye& eye, KSingle* arValues,
                               KInt32 width, KInt32 height) {
  constexpr KSingle covered = -10000000, outside = -1;  // whatever is blended with it stays below 0
  K_PIXEL_FORMAT(hImage, kpfGrayscale8U);
  K_ARGUMENT_AS(hMask, u"hImageMask", keArgumentNull, "is NULL");
  K_VALID(hMask->width == hImage->width && hMask->height == hImage->height, hMask);
  K_NOT_NULL(arValues);
  KFloatImage image, iris;
  K_TRY(KFloatImageCreate(KInt32(hImage->width), KInt32(hImage->height), &image));
  for (KUInt32 y = 0; y < hImage->height; y++)
    std::transform(hImage->Row(y), hImage->Row(y) + hImage->width, hMask->Row(y), image.Row(KInt32(y)),
                   [](KUInt8 grey, KUInt8 mark) { return mark ? covered : KSingle(grey); });
  K_TRY(KFloatImageCreate(width, height, &iris));
  std::ranges::fill(iris.pixels, outside);
  K_TRY(KEIrisUnwrapByPoints(image, eye, &iris));

  KSingle least = 255, greatest = 0;
  for (KInt32 y = 0; y < height; y++)
    for (KInt32 x = 0; x < width; x++)
      if (const KSingle value = iris.Row(y)[x]; value >= 0) {
        least = std::min(least, value);
        greatest = std::max(greatest, value);
      }
  const KSingle range = greatest - least;
  for (KInt32 y = 0; y < height; y++)
    for (KInt32 x = 0; x < width; x++) {
      const KSingle value = iris.Row(y)[x];
      *arValues++ = value >= 0 && range >= 0x1p-23f ? (value - least) / range : KSingle(0.5);
    }
  return 0;
}

KResult KEIrisContactLensConfidence(HKImage hImage, HKImage hMask, const KEIrisEye& eye,
                                    KUInt8* pConfidence) {
  constexpr KInt32 width = 512, height = 128;
  K_NOT_NULL(hImage);
  K_NOT_NULL(hMask);
  K_NOT_NULL(pConfidence);
  KRef<KBlob> input, output;
  KRef<KNet> net;
  K_TRY(KBlobCreate({1, 1, height, width}, input.Out()));
  K_TRY(KEIrisContactLensInput(hImage, hMask, eye, input->data, width, height));
  K_TRY(KLoadModel(u"irises/segment/contact-lenses", 0x100, KNetCreateFromReader,
                   u"Irises contact lenses detection model file is missing", net.Out()));
  K_TRY(KNetGetActivations(net, input, -1, output.Out()));
  if (output->shape.Count() != 2) return KErrorReportW(keFailed);
  *pConfidence = KEIrisPercentOf(output->data[0]);
  return 0;
}
