#include "examples/eyes/KEyeImage.h"

#include "biometrics/irises/extraction/KEIrisEncoding.h"
#include "biometrics/irises/segmentation/KEIrisNormalization.h"

KResult KEyeImageCreate(const KDrawnEye& drawn, KEyeImage* pImage) {
  const auto create = [&](const std::vector<KUInt8>& pixels, HKImage* phImage) {
    return KImageCreateFromData(kpfGrayscale8U, KUInt32(drawn.width), KUInt32(drawn.height), 0,
                                KSizeType(drawn.width), pixels.data(), pixels.size(), 0, phImage);
  };
  const auto toPoint = [](const KDrawnPoint& p) { return KPointF{KSingle(p.x), KSingle(p.y)}; };
  K_TRY(create(drawn.pixels, pImage->image.Out()));
  K_TRY(create(drawn.covered, pImage->covered.Out()));
  std::ranges::transform(drawn.inner, pImage->eye.inner, toPoint);
  std::ranges::transform(drawn.outer, pImage->eye.outer, toPoint);
  return 0;
}

KResult KEyeImageEncode(const KEyeImage& image, KTemplateSize size, HKERecord* phRecord) {
  const KEIrisExtractParams params{.templateSize = size};
  const KSizeType count = KSizeType(params.width) * KSizeType(params.height);
  std::vector<KUInt16> samples(count);
  std::vector<KUInt8> mask(count);
  K_TRY(KEIrisNormalizeByPoints(image.image, image.covered, image.eye, params.width, params.height,
                                samples.data(), mask.data()));
  KRef<KERecord> record;
  K_TRY(KERecordCreate(KUInt16(image.image->width), KUInt16(image.image->height), 0, record.Out()));
  K_TRY(KEIrisEncode(samples.data(), mask.data(), params, record));
  *phRecord = record.Detach();
  return 0;
}
