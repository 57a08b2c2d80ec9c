#include "biometrics/irises/segmentation/KEIrisCurveSampling.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "biometrics/irises/segmentation/KEIrisNormalization.h"

namespace {

constexpr KDouble turn = 2 * std::numbers::pi;

KResult HalveBothWays(const KFloatImage& source, KFloatImage* pResult) {
  K_TRY(KFloatImageCreate(source.width / 2, source.height / 2, pResult));
  for (KInt32 y = 0; y < pResult->height; y++) {
    const KSingle *const top = source.Row(2 * y), *const bottom = source.Row(2 * y + 1);
    for (KInt32 x = 0; x < pResult->width; x++)
      pResult->Row(y)[x] = (top[2 * x] + top[2 * x + 1] + bottom[2 * x] + bottom[2 * x + 1]) / 4;
  }
  return 0;
}

void SampleBand(const KFloatImage& image, KPointF centre, const KFourierCurve& boundary, KFloatImage* pBand) {
  const KDouble step = turn * boundary.values[0] / pBand->width, middle = KDouble(pBand->height - 1) / 2;
  for (KInt32 x = 0; x < pBand->width; x++) {
    const KDouble angle = turn * x / pBand->width, onCurve = boundary.RadiusAt(angle);
    const KDouble cosine = std::cos(angle), sine = std::sin(angle);
    for (KInt32 y = 0; y < pBand->height; y++) {
      const KDouble radius = onCurve + (y - middle) * step;
      pBand->Row(y)[x] = KFloatImageSampleBilinear(image, KSingle(centre.x + radius * cosine),
                                                   KSingle(centre.y + radius * sine));
    }
  }
}

// Columns lie closer where both curves are flat, so that an eye seen from the side has its texture in the
// same columns as from the front.
struct Ring {
  KEIrisBoundaryModel eye;
  KDouble along = 0, across = 0;  // of that oval

  explicit Ring(const KEIrisBoundaryCurves& curves) {
    KEIrisReadBoundaryCurves(curves, &eye);
    for (const KFourierCurve* pCurve : {&eye.inner, &eye.outer}) {
      along += pCurve->Cosine(2) / pCurve->values[0] / 2;
      across += pCurve->Sine(2) / pCurve->values[0] / 2;
    }
  }

  struct Spoke {
    KPointF inner, outer;

    KPointF At(KDouble outwards) const {
      return {KSingle(inner.x + outwards * (outer.x - inner.x)),
              KSingle(inner.y + outwards * (outer.y - inner.y))};
    }
  };
  Spoke At(KDouble angle) const {
    const KDouble x = std::cos(angle), y = std::sin(angle);
    const KDouble turned =
        std::atan2(across / 2 * x + (1 - along / 2) * y, (1 + along / 2) * x + across / 2 * y);
    const auto pointOf = [&](const KFourierCurve& curve) {
      const KDouble radius = curve.RadiusAt(turned);
      return KPointF{KSingle(eye.x + radius * std::cos(turned)), KSingle(eye.y + radius * std::sin(turned))};
    };
    return {pointOf(eye.inner), pointOf(eye.outer)};
  }
};

struct Raster {  // of the ring; its edges may lie within it
  KInt32 width, height;
  KInt32 innerRow, outerRow;

  template <class Use>
  void ForEach(const Ring& ring, Use use) const {
    for (KInt32 x = 0; x < width; x++) {
      const Ring::Spoke spoke = ring.At(-turn * x / width);  // as the points of an eye go round
      for (KInt32 y = 0; y < height; y++)
        use(x, y, spoke.At(outerRow > innerRow ? KDouble(y - innerRow) / (outerRow - innerRow) : 0));
    }
  }
};

// At least as fine as the image, and then made coarser.
KResult Render(const KFloatImage& image, const Ring& ring, const Raster& raster, KFloatImage* pResult) {
  const KDouble highest = std::max(image.width, image.height) / 2.0;  // of a ring that is seen all round
  const KDouble outer = std::min<KDouble>(ring.eye.outer.values[0], highest);
  const auto [width, height, innerRow, outerRow] = raster;
  KFloatImage fine;
  if (outer - ring.eye.inner.values[0] > height) {
    K_TRY(Render(image, ring,
                 {width, 2 * height + kHalvingRows, 2 * innerRow + kHalvingRowsAbove,
                  2 * outerRow + kHalvingRowsAbove},
                 &fine));
    return KFloatImageHalveRows(fine, pResult);
  }
  if (outer * turn > width) {
    K_TRY(Render(image, ring, {2 * width, height, innerRow, outerRow}, &fine));
    return KFloatImageHalveColumnsCircular(fine, pResult);
  }
  K_TRY(KFloatImageCreate(width, height, pResult));
  raster.ForEach(ring, [&](KInt32 x, KInt32 y, KPointF p) {
    pResult->Row(y)[x] = KFloatImageSampleBilinear(image, p.x, p.y);
  });
  return 0;
}

}  // namespace

KResult KEIrisSampleRadialProfiles(const KFloatImage& image, KPointF centre, const KFourierCurve& boundary,
                                   KFloatImage* pBand) {
  K_NOT_NULL(pBand);
  const KDouble radius = boundary.values[0], length = 1.5 * turn * radius;
  K_VALID(boundary.IsFinite() && radius > 0, boundary);
  KFloatImage other, narrow;
  if (length > 1.95 * pBand->width) {
    K_TRY(HalveBothWays(image, &other));
    return KEIrisSampleRadialProfiles(other, {centre.x / 2 - 0.25f, centre.y / 2 - 0.25f},
                                      boundary.Scaled(0.5), pBand);
  }
  if (length <= pBand->width) {
    SampleBand(image, centre, boundary, pBand);
    return 0;
  }
  K_TRY(KFloatImageCreate(2 * pBand->width, 2 * pBand->height + kHalvingRows, &other));
  SampleBand(image, centre, boundary, &other);
  K_TRY(KFloatImageHalveRows(other, &narrow));
  return KFloatImageHalveColumnsCircular(narrow, pBand);
}

KResult KEIrisNormalizeByCurves(HKImage hImage, HKImage hMask, const KEIrisBoundaryCurves& curves,
                                KInt32 width, KInt32 height, KUInt16* arSamples, KUInt8* arMask) {
  K_PIXEL_FORMAT(hMask, kpfGrayscale8U);
  K_IN_RANGE(width, 1, K_INT_MAX);
  K_IN_RANGE(height, 1, K_INT_MAX);
  K_NOT_NULL(arSamples);
  K_NOT_NULL(arMask);
  const Ring ring(curves);
  K_VALID(curves.isPresent && ring.eye.IsSound(), curves);
  const Raster raster{width, height, 0, height - 1};
  KFloatImage source, result;
  K_TRY(KFloatImageFromBytes(hImage, &source));
  K_TRY(Render(source, ring, raster, &result));
  KFloatImageToWords(result, arSamples);
  raster.ForEach(ring, [&](KInt32 x, KInt32 y, KPointF p) {
    arMask[KSizeType(y) * KSizeType(width) + KSizeType(x)] = KEIrisMaskAt(hMask, p.x, p.y);
  });
  return 0;
}
