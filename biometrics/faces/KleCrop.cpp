/*
 * Crops a turned rectangle out of a colour image by handling each colour plane as a grey image of
 * its own. KleCropRotatedPlanes splits the source into planes and rotates and scales them one by
 * one; KleCropRotatedColor then joins the result into RGB pixels.
 */
#include "biometrics/faces/KleCrop.h"

#include "biometrics/faces/KleColors.h"
#include "media/image/KImageCopy.h"
#include "media/image/KImageRotateScale.h"

namespace {

// KleCropRotatedPlanes writes its result through such a view, so the view has to share the plane's
// buffer and stride, not hold a copy.
KResult ViewPlane(HKImage hImage, KInt32 plane, HKImage* phGrey) {
  const HKBuffer hPlane = hImage->planes[plane];
  return KImageCreateEx(kpfGrayscale8U, hImage->width, hImage->height, hImage->stride,
                        KImageRotateFlipType::Unspecified, &hPlane, 1, false, 0, phGrey);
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
  K_NOT_NULL(phResultImage);
  KRef<KImage> source, result;
  K_TRY(KImageCreateFromImage(kpfRgb8UPlanes, 0, hImage, 0, source.Out()));
  K_TRY(KImageCreate(kpfRgb8UPlanes, width, height, 0, 0, result.Out()));
  for (KInt32 plane = 0; plane < source->planeCount; plane++) {
    KRef<KImage> from, to;
    K_TRY(ViewPlane(source, plane, from.Out()));
    K_TRY(ViewPlane(result, plane, to.Out()));
    // The lowest byte of the colour belongs to plane 0: 0xCC8844 gives 0x44, 0x88 and 0xCC. A
    // background of -1 asks for extrapolation instead of a colour.
    const KInt32 background = extrapolate ? -1 : KInt32(fillColor >> 8 * plane & 0xFF);
    K_TRY(KImageRotateScaleInto(from, to, centerX, centerY, angle, halfWidth, halfHeight, background));
  }
  *phResultImage = result.Detach();
  return 0;
}
