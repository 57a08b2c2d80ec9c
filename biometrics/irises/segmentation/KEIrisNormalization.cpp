#include "biometrics/irises/segmentation/KEIrisNormalization.h"

#include <cmath>

#include "biometrics/irises/images/KClosedCurve.h"
#include "core/object/KError.h"

namespace {

struct Ring {  // both edges with a point for each column
  std::vector<KPointF> inner, outer;

  KResult Init(const KEIrisEye& eye, KInt32 columnCount) {
    K_TRY(KClosedCurveResample(eye.inner, columnCount, &inner));
    return KClosedCurveResample(eye.outer, columnCount, &outer);
  }
  KPointF At(KInt32 column, KSingle outwards) const {
    const KPointF &from = inner[KSizeType(column)], &to = outer[KSizeType(column)];
    return {from.x + outwards * (to.x - from.x), from.y + outwards * (to.y - from.y)};
  }
};

KResult NormalizeImage(HKImage hImage, const KEIrisEye& eye, KInt32 width, KInt32 height,
                       KUInt16* arSamples) {
  KFloatImage source, fine, narrow, result;
  Ring ring;
  K_TRY(KFloatImageFromBytes(hImage, &source));
  K_TRY(ring.Init(eye, 2 * width));
  K_TRY(KFloatImageCreate(2 * width, 2 * height + kHalvingRows, &fine));
  for (KInt32 y = 0; y < fine.height; y++)
    for (KInt32 x = 0; x < fine.width; x++) {
      const KPointF p = ring.At(x, KSingle(y - kHalvingRowsAbove) / KSingle(2 * height));
      fine.Row(y)[x] = KFloatImageSampleBilinear(source, p.x, p.y);
    }
  K_TRY(KFloatImageHalveColumnsCircular(fine, &narrow));
  K_TRY(KFloatImageHalveRows(narrow, &result));
  KFloatImageToWords(result, arSamples);
  return 0;
}

// Calls `use` for each place of the result that the source has.
template <class Use>
KResult Unwrap(const KFloatImage& source, const KEIrisEye& eye, KFloatImage* pResult, Use use) {
  K_NOT_NULL(pResult);
  Ring ring;
  K_TRY(ring.Init(eye, pResult->width));
  for (KInt32 y = 0; y < pResult->height; y++)
    for (KInt32 x = 0; x < pResult->width; x++) {
      const KPointF p = ring.At(x, pResult->height > 1 ? KSingle(y) / KSingle(pResult->height - 1) : 0);
      if (!KHasPixelsRound(p, source.width, source.height)) continue;
      pResult->Row(y)[x] = KFloatImageSampleBilinear(source, p.x, p.y);
      use(x, y, p);
    }
  return 0;
}

}  // namespace

KUInt8 KEIrisMaskAt(HKImage hMask, KSingle x, KSingle y) {
  const KSingle column = std::floor(x + KSingle(0.5)), row = std::floor(y + KSingle(0.5));
  if (!(column >= 0 && row >= 0 && column < KSingle(hMask->width) && row < KSingle(hMask->height)))
    return kEIrisOutside;
  return hMask->Row(KUInt32(row))[KUInt32(column)] != 0 ? kEIrisCovered : 0;
}

KResult KEIrisNormalizeByPoints(HKImage hImage, HKImage hMask, const KEIrisEye& eye, KInt32 width,
                                KInt32 height, KUInt16* arSamples, KUInt8* arMask) {
  K_PIXEL_FORMAT(hMask, kpfGrayscale8U);
  K_IN_RANGE(height, 1, K_INT_MAX);
  K_NOT_NULL(arSamples);
  K_NOT_NULL(arMask);
  Ring ring;
  K_TRY(ring.Init(eye, width));
  K_TRY(NormalizeImage(hImage, eye, width, height, arSamples));
  for (KInt32 y = 0; y < height; y++)
    for (KInt32 x = 0; x < width; x++) {
      const KPointF p = ring.At(x, KSingle(y) / KSingle(height));
      *arMask++ = KEIrisMaskAt(hMask, p.x, p.y);
    }
  return 0;
}

KResult KEIrisUnwrapByPoints(const KFloatImage& source, const KEIrisEye& eye, KFloatImage* pResult) {
  return Unwrap(source, eye, pResult, [](auto...) {});
}

KResult KEIrisUnwrapWithMask(const KFloatImage& source, HKImage hMask, const KEIrisEye& eye,
                             KFloatImage* pResult, KUInt8* arMask) {
  K_PIXEL_FORMAT(hMask, kpfGrayscale8U);
  K_VALID(KInt32(hMask->width) == source.width && KInt32(hMask->height) == source.height, hMask);
  K_NOT_NULL(arMask);
  return Unwrap(source, eye, pResult, [&](KInt32 x, KInt32 y, KPointF p) {
    const KUInt8* const top = hMask->Row(KUInt32(p.y)) + KUInt32(p.x);
    const KUInt8* const bottom = top + hMask->stride;
    arMask[KSizeType(y) * KSizeType(pResult->width) + KSizeType(x)] = top[0] | top[1] | bottom[0] | bottom[1];
  });
}
