#include "biometrics/faces/points/KleCrop.h"

#include <algorithm>
#include <cmath>

#include "biometrics/faces/points/KLImagePart.h"
#include "biometrics/faces/points/KleColors.h"
#include "media/image/KImageCopy.h"
#include "media/image/KImageRotateScale.h"

namespace {

KResult ViewPlane(HKImage hImage, KInt32 plane, HKImage* phGrey) {
  const HKBuffer hPlane = hImage->planes[plane];
  return KImageCreateEx(kpfGrayscale8U, hImage->width, hImage->height, hImage->stride,
                        KImageRotateFlipType::Unspecified, &hPlane, 1, false, 0, phGrey);
}

// What a rectangle shows however it is turned, and the pixels beside it that its own are made of. All else
// of a large photo would be converted for nothing.
KRect PartAround(const KImage& image, KDouble centerX, KDouble centerY, KDouble halfWidth, KDouble halfHeight,
                 KUInt32 width, KUInt32 height) {
  constexpr KDouble farthest = 1e6;
  const KDouble radius = std::hypot(halfWidth, halfHeight), pixelSize = 2 * radius / std::min(width, height),
                reach = radius + 2 * pixelSize + 4;
  if (!(reach < farthest && std::abs(centerX) < farthest && std::abs(centerY) < farthest))
    return KLWholeOf(image);
  const KInt32 size = KInt32(2 * reach) + 2;
  const KRect part =
      KLClipToImage({KInt32(centerX - reach) - 1, KInt32(centerY - reach) - 1, size, size}, image);
  return part.width > 0 && part.height > 0 ? part : KLWholeOf(image);
}

}  // namespace

KResult KleCropRotatedColor(HKImage hImage, KDouble centerX, KDouble centerY, KDouble angle,
                            KDouble halfWidth, KDouble halfHeight, KBoolean extrapolate, KUInt32 fillColor,
                            KUInt32 width, KUInt32 height, KSizeType stride, HKImage* phResultImage) {
  K_NOT_NULL(phResultImage);
  KRef<KImage> planes;
  K_TRY(KleCropRotatedPlanes(hImage, centerX, centerY, angle, halfWidth, halfHeight, extrapolate, fillColor,
                             width, height, planes.Out()));
  return KImageCreateFromImage(kpfRgb8U, stride, planes, 0, phResultImage);
}

KResult KleCropRotatedPlanes(HKImage hImage, KDouble centerX, KDouble centerY, KDouble angle,
                             KDouble halfWidth, KDouble halfHeight, KBoolean extrapolate, KUInt32 fillColor,
                             KUInt32 width, KUInt32 height, HKImage* phResultImage) {
  K_NOT_NULL(hImage);
  K_NOT_NULL(phResultImage);
  KRef<KImage> part, source, result;
  K_TRY(KImageCreate(kpfRgb8UPlanes, width, height, 0, 0, result.Out()));
  const KRect area = PartAround(*hImage, centerX, centerY, halfWidth, halfHeight, width, height);
  K_TRY(KImageCrop(hImage, KUInt32(area.x), KUInt32(area.y), KUInt32(area.width), KUInt32(area.height),
                   part.Out()));
  K_TRY(KImageCreateFromImage(kpfRgb8UPlanes, 0, part, 0, source.Out()));
  for (KInt32 plane = 0; plane < source->planeCount; plane++) {
    KRef<KImage> from, to;
    K_TRY(ViewPlane(source, plane, from.Out()));
    K_TRY(ViewPlane(result, plane, to.Out()));
    const KInt32 background = extrapolate ? -1 : KInt32(fillColor >> 8 * plane & 0xFF);
    K_TRY(KImageRotateScaleInto(from, to, centerX - area.x, centerY - area.y, angle, halfWidth, halfHeight,
                                background));
  }
  *phResultImage = result.Detach();
  return 0;
}
