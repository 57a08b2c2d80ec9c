#include "biometrics/faces/points/KLUnmirrored.h"

#include <algorithm>
#include <utility>

#include "biometrics/faces/points/KLImagePart.h"
#include "media/image/KImageRotateFlip.h"

namespace {

void MirrorRect(KRect& rect, KInt32 width) {
  if (rect.width > 0) rect.x = width - rect.x - rect.width;
}

void MirrorPoint(KLFeaturePoint& point, KInt32 width) {
  if (point.confidence != kbqUnknown) point.x = KUInt16(std::max(width - 1 - point.x, 0));
}

void MirrorPlaces(KLAttributes& a, KInt32 width) {
  KLWorkingData& data = a.workingData;
  MirrorRect(a.boundingRect, width);
  MirrorRect(a.tokenImageRect, width);
  for (KLFeaturePoint* pPoint :
       {&a.rightEyeCenter, &a.bothEyesCenter, &a.leftEyeCenter, &a.noseTip, &a.mouthCenter})
    MirrorPoint(*pPoint, width);
  for (const std::span points : {a.featurePoints.Span(), a.internalFeaturePoints.Span(),
                                 data.featurePoints.Span(), std::span<KLFeaturePoint>(data.centers)})
    for (KLFeaturePoint& point : points) MirrorPoint(point, width);
  for (KLEyePosition* pEye : {&data.rightEye, &data.leftEye}) pEye->x = width - 1 - pEye->x;
  for (KSingle* pSide : {&a.yaw, &a.roll, &a.tx}) *pSide = -*pSide;
  a.centerX = KSingle(width - 1) - a.centerX;
}

}  // namespace

bool KLIsMirrored(const KImage& image) {
  return KHas(KImageRotateFlipTypeNormalize(image.info->transform), KImageRotateFlipType::FlipX);
}

KResult KLUnmirror(HKImage hImage, HKImage* phUnmirrored) {
  K_NOT_NULL(hImage);
  K_NOT_NULL(phUnmirrored);
  KRef<KImage> image(hImage);
  if (KLIsMirrored(*hImage)) {
    const KInt32 turns = KLUprightTurns(hImage->info->transform);
    K_TRY(KImageRotateFlip(hImage, KImageRotateFlipType::FlipX, image.Out()));
    image->info->transform = KImageRotateFlipType((4 - turns) % 4);  // in a mirror they go the other way
  }
  *phUnmirrored = image.Detach();
  return 0;
}

KResult KLUnmirrored::Begin(HKLAttributes hAttributes) {
  K_NOT_NULL(hAttributes);
  KLAttributes& a = *hAttributes;
  if (!a.originalImage || !KLIsMirrored(*a.originalImage)) return 0;
  KRef<KImage> unmirrored, unmirroredGray;
  K_TRY(KLUnmirror(a.originalImage, unmirrored.Out()));
  if (a.grayImage) K_TRY(KImageRotateFlip(a.grayImage, KImageRotateFlipType::FlipX, unmirroredGray.Out()));
  image = std::exchange(a.originalImage, unmirrored);
  gray = std::exchange(a.grayImage, unmirroredGray);
  MirrorPlaces(a, KInt32(image->width));
  attributes = hAttributes;
  return 0;
}

KLUnmirrored::~KLUnmirrored() {
  if (!attributes) return;
  attributes->originalImage = image;
  attributes->grayImage = gray;
  MirrorPlaces(*attributes, KInt32(image->width));
}
