#include "biometrics/irises/images/KFloatImage.h"

#include <algorithm>

#include "biometrics/irises/images/KPlaneGeometry.h"
#include "core/base/KVectorised.h"
#include "core/object/KError.h"

namespace {

constexpr KInt32 reach = kHalvingRowsAbove;
constexpr KSingle whole = 512;

// The 11 values round the middle; those at a distance of 2 and 4 don't count.
constexpr KSingle Halved(KSingle middle, KSingle nearest, KSingle third, KSingle fifth) {
  return (256 * middle + 150 * nearest - 25 * third + 3 * fifth) / whole;
}

K_VECTORISED void HalveRow(const KSingle* __restrict row, KInt32 count, KSingle* __restrict result) {
  for (KInt32 i = 0; i < count; i++) {
    const KSingle* const p = row + 2 * i;
    result[i] = Halved(p[0], p[1] + p[-1], p[3] + p[-3], p[5] + p[-5]);
  }
}

K_VECTORISED void BlendRows(const KSingle* __restrict middle, KInt32 step, KInt32 count,
                            KSingle* __restrict result) {
  const KSingle *above = middle - step, *below = middle + step;
  for (KInt32 x = 0; x < count; x++)
    result[x] = Halved(middle[x], below[x] + above[x], below[x + 2 * step] + above[x - 2 * step],
                       below[x + 4 * step] + above[x - 4 * step]);
}

}  // namespace

KResult KFloatImageCreate(KInt32 width, KInt32 height, KFloatImage* pImage) {
  K_NOT_NULL(pImage);
  if (width < 0 || height < 0) return KErrorReportW(keArgument);
  const KInt64 stride = (KInt64(width) + 3) / 4 * 4, count = stride * height;
  if (count > K_INT_MAX) return KErrorReportW(keOverflow);
  K_TRY(pImage->pixels.Clear());
  K_TRY(pImage->pixels.SetCount(KInt32(count)));
  pImage->width = width;
  pImage->height = height;
  pImage->stride = KInt32(stride);
  return 0;
}

KResult KFloatImageFromBytes(HKImage hImage, KFloatImage* pImage) {
  K_PIXEL_FORMAT(hImage, kpfGrayscale8U);
  K_TRY(KFloatImageCreate(KInt32(hImage->width), KInt32(hImage->height), pImage));
  for (KInt32 y = 0; y < pImage->height; y++) {
    const KUInt8* const row = hImage->Row(KUInt32(y));
    std::transform(row, row + pImage->width, pImage->Row(y), [](KUInt8 grey) { return grey / KSingle(255); });
  }
  return 0;
}

void KFloatImageToWords(const KFloatImage& image, KUInt16* arWords) {
  constexpr KSingle white = 65280;
  for (KInt32 y = 0; y < image.height; y++)
    for (KInt32 x = 0; x < image.width; x++)
      *arWords++ = KUInt16(std::clamp(image.Row(y)[x] * white + KSingle(0.5), KSingle(0), white));
}

KSingle KFloatImageSampleBilinear(const KFloatImage& image, KSingle x, KSingle y) {
  if (!KHasPixelsRound({x, y}, image.width, image.height)) return 0;
  const KInt32 column = KInt32(x), row = KInt32(y);
  const KSingle* const top = image.Row(row) + column;
  const KSingle* const bottom = top + image.stride;
  const KSingle right = x - KSingle(column), down = y - KSingle(row);
  const KSingle above = top[0] + right * (top[1] - top[0]);
  const KSingle below = bottom[0] + right * (bottom[1] - bottom[0]);
  return above + down * (below - above);
}

KResult KFloatImageHalveColumnsCircular(const KFloatImage& source, KFloatImage* pResult) {
  const KInt32 width = source.width;
  K_TRY(KFloatImageCreate(width / 2, source.height, pResult));
  if (pResult->width == 0) return 0;
  KListOf<KSingle> ring;
  K_TRY(ring.SetCount(width + 2 * reach));
  for (KInt32 y = 0; y < source.height; y++) {
    for (KInt32 i = 0; i < ring.count; i++) ring[i] = source.Row(y)[(i + width * reach - reach) % width];
    HalveRow(ring.begin() + reach, pResult->width, pResult->Row(y));
  }
  return 0;
}

KResult KFloatImageHalveRows(const KFloatImage& source, KFloatImage* pResult) {
  K_TRY(KFloatImageCreate(source.width, (source.height - kHalvingRows) / 2, pResult));
  for (KInt32 y = 0; y < pResult->height; y++)
    BlendRows(source.Row(2 * y + kHalvingRowsAbove), source.stride, source.width, pResult->Row(y));
  return 0;
}
