#include "biometrics/faces/points/KLFaceCrop.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "biometrics/faces/points/KleCrop.h"
#include "biometrics/model/FpHead.h"
#include "media/image/KImageRotateScale.h"

namespace {

bool IsKnown(const KLFeaturePoint& point) { return point.confidence <= 100; }

KLPlace PlaceOf(const KLFeaturePoint& point) { return {KSingle(point.x), KSingle(point.y)}; }

std::optional<KLFaceAxis> FindAxis(const KLAttributes& a) {
  constexpr KUInt16 firstCode = 1024;
  const KLWorkingData::EyesSource source = a.workingData.eyesSource;
  const std::span<const KLFeaturePoint> points = a.featurePoints.Span();
  const bool hasPoints = points.size() == FpHead::pointCount && points[0].code == firstCode;
  if (hasPoints && (source == KLWorkingData::FeaturePoints || !IsKnown(a.mouthCenter))) {
    KLPlace places[FpHead::pointCount];
    std::ranges::transform(points, places, PlaceOf);
    return KLFaceAxis(places);
  }
  if (!IsKnown(a.mouthCenter)) return {};
  const KLPlace mouth = PlaceOf(a.mouthCenter);
  if (IsKnown(a.bothEyesCenter) && source != KLWorkingData::Eyes)
    return KLFaceAxis(PlaceOf(a.bothEyesCenter), mouth);
  if (!IsKnown(a.rightEyeCenter) || !IsKnown(a.leftEyeCenter)) return {};
  const KLPlace right = PlaceOf(a.rightEyeCenter), left = PlaceOf(a.leftEyeCenter);
  return KLFaceAxis({(right.x + left.x) / 2, (right.y + left.y) / 2}, mouth);
}

}  // namespace

KLCropShape KLCropShape::ForSmallModel(const KLExtractionParams& p) {
  return {p.smallModelRadius, p.smallModelRadius * 1.25f, p.smallModelCenterEyes, true,
          p.smallModelWidth,  p.smallModelHeight + 32};
}

KLCropShape KLCropShape::ForLargeModel(const KLExtractionParams& p) {
  return {p.largeModelRadius,  p.largeModelRadius, p.largeModelCenterEyes,
          p.largeModelIsColor, p.largeModelWidth,  p.largeModelHeight};
}

KResult KLCropFace(HKImage hImage, const KLFaceAxis& axis, const KLCropShape& shape, HKImage* phCrop) {
  const KSingle halfWidth = std::round(axis.length * shape.radiusX),
                halfHeight = std::round(axis.length * shape.radiusY);
  if (!(halfWidth > 0 && halfHeight > 0))
    return KErrorReportW(keArgument, u"Eyes and mouth of the face are at the same place");
  const KSingle x = std::round(std::lerp(axis.eyes.x, axis.mouth.x, shape.centerEyes)),
                y = std::round(std::lerp(axis.eyes.y, axis.mouth.y, shape.centerEyes));
  const KUInt32 width = KUInt32(shape.width), height = KUInt32(shape.height);
  return shape.isColor ? KleCropRotatedColor(hImage, x, y, axis.angle, halfWidth, halfHeight, false, 0, width,
                                             height, 0, phCrop)
                       : KImageRotateScale(hImage, x, y, axis.angle, halfWidth, halfHeight, 0, width, height,
                                           0, phCrop);
}

KResult KLCropAlignedFace(HKLAttributes hAttributes, const KLCropShape& shape, HKImage* phCrop) {
  K_NOT_NULL(hAttributes);
  K_NOT_NULL(phCrop);
  const std::optional<KLFaceAxis> axis = FindAxis(*hAttributes);
  if (!axis) return KErrorReportW(keFailed, u"Necessary facial feature points are missing");
  return KLCropFace(shape.isColor ? hAttributes->originalImage : hAttributes->grayImage, *axis, shape,
                    phCrop);
}
