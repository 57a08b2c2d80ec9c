#include "biometrics/irises/images/KImageWarp.h"

#include <algorithm>

namespace {

// Blends the four pixels round the place. The last column and row count as outside.
KUInt8 Sample(HKImage hImage, KPointF place, KUInt8 fill) {
  if (!KHasPixelsRound(place, KInt32(hImage->width), KInt32(hImage->height))) return fill;
  const KInt32 column = KInt32(place.x), row = KInt32(place.y);
  const KSingle right = place.x - KSingle(column), down = place.y - KSingle(row);
  const KUInt8 *const top = hImage->Row(KUInt32(row)) + column, *const bottom = top + hImage->stride;
  const KSingle value = KSingle(top[0]) + KSingle(top[1] - top[0]) * right +
                        KSingle(bottom[0] - top[0]) * down +
                        KSingle(bottom[1] + top[0] - top[1] - bottom[0]) * right * down;
  return KUInt8(std::clamp<KSingle>(value, 0, 255));
}

template <class PixelAt>
KResult Render(HKImage hInputImage, KInt32 width, KInt32 height, HKImage* phOutputImage, PixelAt pixelAt) {
  K_ARGUMENT(hInputImage && hInputImage->pixelFormat == kpfGrayscale8U, hInputImage, keArgument,
             "type is not the one that is expected");
  K_NOT_NULL(phOutputImage);
  KRef<KImage> image;
  K_TRY(KImageCreateLike(hInputImage, KUInt32(width), KUInt32(height), image.Out()));
  for (KInt32 y = 0; y < height; y++)
    for (KInt32 x = 0; x < width; x++) image->Row(KUInt32(y))[x] = pixelAt(x, y);
  *phOutputImage = image.Detach();
  return 0;
}

}  // namespace

KResult KImagePolarUnwrap(HKImage hInputImage, KPointF centre, KSingle radius, KInt32 outWidth,
                          KInt32 outHeight, HKImage* phOutputImage) {
  constexpr KSingle firstAngle = 360 - 107.5f, angleScale = 1.25f;
  K_NOT_NULL(hInputImage);
  return Render(hInputImage, outWidth, outHeight, phOutputImage, [&](KInt32 x, KInt32 y) {
    const KPointF p = KPolarToCartesian(KSingle(y) * radius / KSingle(outHeight),
                                        KSingle(x * 360 / outWidth) + firstAngle, 1, angleScale);
    return Sample(hInputImage, {centre.x + p.x, centre.y + p.y}, 0);
  });
}

KResult KImageRotateCrop(HKImage hInputImage, KPointF centre, KInt32 outWidth, KInt32 outHeight,
                         KSingle angle, KUInt8 fill, HKImage* phOutputImage) {
  K_NOT_NULL(hInputImage);
  const KPointF shift{centre.x - KSingle(outWidth / 2), centre.y - KSingle(outHeight / 2)};
  return Render(hInputImage, outWidth, outHeight, phOutputImage, [&](KInt32 x, KInt32 y) {
    return Sample(hInputImage, KPointRotate({KSingle(x) + shift.x, KSingle(y) + shift.y}, angle, centre),
                  fill);
  });
}

KResult KEIrisResampleRegion(HKImage hInputImage, const KRect& region, KInt32 outWidth, KInt32 outHeight,
                             KUInt8 fill, HKImage* phOutputImage) {
  K_NOT_NULL(hInputImage);
  return Render(hInputImage, outWidth, outHeight, phOutputImage, [&](KInt32 x, KInt32 y) {
    const KInt64 column = KInt64(x) * region.width / outWidth + region.x,
                 row = KInt64(y) * region.height / outHeight + region.y;
    const bool isInside = column >= 0 && row >= 0 && column < KInt64(hInputImage->width) - 1 &&
                          row < KInt64(hInputImage->height) - 1;
    return isInside ? hInputImage->Row(KUInt32(row))[column] : fill;
  });
}
