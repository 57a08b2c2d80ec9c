#include "biometrics/fingers/segmentation/KFSegment.h"

#include "core/object/KType.h"
#include "media/image/KImageCopy.h"

namespace {

KResult MakeWhitePixel(HKImage hImage, HKImage* phImage) {
  KRef<KImage> image;
  K_TRY(KImageCreate(kpfGrayscale8U, 1, 1, 0, 0, image.Out()));
  *image->Row(0) = 255;
  image->horzResolution = hImage->horzResolution;
  image->vertResolution = hImage->vertResolution;
  *phImage = image.Detach();
  return 0;
}

}  // namespace

K_OBJECT_TYPE(KFSegment, KObject)

KResult KFSegmentGetPosition(HKFSegment hSegment, KFPosition* pValue) {
  K_NOT_NULL(hSegment);
  K_VALID(pValue, pValue);
  *pValue = hSegment->position;
  return 0;
}

KResult KFSegmentGetStatus(HKFSegment hSegment, KBiometricStatus* pValue) {
  K_NOT_NULL(hSegment);
  K_VALID(pValue, pValue);
  *pValue = hSegment->status;
  return 0;
}

KResult KFSegmentGetPossiblePositions(HKFSegment hSegment, KFPosition* arValue, KInt32 valueLength) {
  K_NOT_NULL(hSegment);
  return KListCopyTo(&hSegment->possiblePositions, KFPositionTypeOf, arValue,
                     arValue ? KSizeType(valueLength) * sizeof(KFPosition) : 0, valueLength);
}

KResult KFSegmentGetBoundingRect(HKFSegment hSegment, KRect* pValue) {
  K_NOT_NULL(hSegment);
  K_NOT_NULL(pValue);
  const KSize size = hSegment->size;
  *pValue = {hSegment->center.x - size.width / 2, hSegment->center.y - size.height / 2, size.width,
             size.height};
  return 0;
}

KResult KFSegmentGetRotation(HKFSegment hSegment, KDouble* pValue) { K_GET(hSegment, rotation, pValue); }
KResult KFSegmentGetOrigin(HKFSegment hSegment, KPoint* pValue) { K_GET(hSegment, corners[0], pValue); }

KResult KFSegmentGetImage(HKImage hImage, KUInt32, HKFSegment hSegment, HKImage* phImage) {
  K_NOT_NULL(hImage);
  K_NOT_NULL(hSegment);
  K_NOT_NULL(phImage);
  if (hSegment->status != KBiometricStatus::Ok) return MakeWhitePixel(hImage, phImage);
  return KCopyOut(hSegment->image, phImage);
}

KResult KFSegmentCropImage(HKImage hImage, KUInt32, HKFSegment hSegment, HKImage* phImage) {
  K_PIXEL_FORMAT(hImage, kpfGrayscale8U);
  K_NOT_NULL(hSegment);
  K_NOT_NULL(phImage);
  if (hSegment->status != KBiometricStatus::Ok) return MakeWhitePixel(hImage, phImage);
  const KPoint first = hSegment->corners[0], end = hSegment->corners[2];
  K_VALID(first.x >= 0 && first.y >= 0 && end.x > first.x && end.y > first.y &&
              KUInt32(end.x) <= hImage->width && KUInt32(end.y) <= hImage->height,
          hSegment);
  return KImageCrop(hImage, KUInt32(first.x), KUInt32(first.y), KUInt32(end.x - first.x),
                    KUInt32(end.y - first.y), phImage);
}
