/*
 * Cuts a face out of its image so that it stands upright at the size a model takes.
 * FindEyesAndMouth reduces the feature points to two places, and the line between them gives the
 * turn, the scale and the middle of the crop. KLCropShape brings the proportions from the
 * extraction parameters and tells whether the colour or the grey image is cut.
 */
#include "biometrics/faces/KLFaceCrop.h"

#include <cmath>
#include <numbers>

#include "biometrics/faces/KleCrop.h"
#include "biometrics/model/FpHead.h"
#include "media/image/KImageRotateScale.h"

namespace {

struct Place {
  KSingle x = 0, y = 0;

  void Add(const KLFeaturePoint& point) {
    x += point.x;
    y += point.y;
  }
  Place Over(KInt32 count) const { return {x / KSingle(count), y / KSingle(count)}; }
};

// Each point weighs the same, whatever group it is in. The groups must hold at least one point
// between them, as the sum is divided by their count.
Place MeanOf(std::initializer_list<std::span<const KLFeaturePoint>> groups) {
  Place sum;
  KInt32 count = 0;
  for (const auto& points : groups)
    for (const KLFeaturePoint& point : points) {
      sum.Add(point);
      count++;
    }
  return sum.Over(count);
}

bool IsKnown(const KLFeaturePoint& point) { return point.confidence <= 100; }

bool FindEyesAndMouth(const KLAttributes& a, Place* pEyes, Place* pMouth) {
  constexpr KUInt16 firstCode = 1024;
  const std::span<const KLFeaturePoint> points = a.featurePoints.Span();
  // A full set of points comes first, and its confidences aren't looked at. The eyes are then the
  // mean of point 27 and points 36 to 47, 13 in all.
  if (points.size() == FpHead::pointCount && points[0].code == firstCode) {
    *pEyes = MeanOf({points.subspan(27, 1), points.subspan(36, 12)});
    *pMouth = MeanOf({points.subspan(48)});
    return true;
  }
  const bool isBetweenKnown = IsKnown(a.bothEyesCenter);
  if (!IsKnown(a.mouthCenter)) return false;
  if (!isBetweenKnown && !(IsKnown(a.rightEyeCenter) && IsKnown(a.leftEyeCenter))) return false;
  *pMouth = MeanOf({{&a.mouthCenter, 1}});
  *pEyes = isBetweenKnown ? MeanOf({{&a.bothEyesCenter, 1}})
                          : MeanOf({{&a.rightEyeCenter, 1}, {&a.leftEyeCenter, 1}});
  return true;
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

KResult KLCropAlignedFace(HKLAttributes hAttributes, const KLCropShape& shape, HKImage* phCrop) {
  K_NOT_NULL(hAttributes);
  K_NOT_NULL(phCrop);
  Place eyes, mouth;
  if (!FindEyesAndMouth(*hAttributes, &eyes, &mouth))
    return KErrorReportW(keFailed, u"Necessary facial feature points are missing");
  const KSingle dx = mouth.x - eyes.x, dy = mouth.y - eyes.y, length = std::hypot(dx, dy);
  // An upright face has its mouth straight below the eyes: dx = 0 and dy > 0 give atan2 = pi / 2,
  // so the angle is 0.
  const KSingle angle = std::atan2(dy, dx) - std::numbers::pi_v<KSingle> / 2;
  // The radii count in distances from eyes to mouth: 40 pixels and a radius of 1.5 make half a
  // width of 60.
  const KSingle halfWidth = std::round(length * shape.radiusX),
                halfHeight = std::round(length * shape.radiusY);
  // Written as a negation so that a NaN is refused too. Rounding can also bring a very short
  // distance to 0.
  if (!(halfWidth > 0 && halfHeight > 0))
    return KErrorReportW(keArgument, u"Eyes and mouth of the face are at the same place");
  // A centerEyes of 0 puts the middle of the crop at the eyes, 1 at the mouth.
  const KSingle x = std::round(std::lerp(eyes.x, mouth.x, shape.centerEyes)),
                y = std::round(std::lerp(eyes.y, mouth.y, shape.centerEyes));
  const KUInt32 width = KUInt32(shape.width), height = KUInt32(shape.height);
  return shape.isColor ? KleCropRotatedColor(hAttributes->originalImage, x, y, angle, halfWidth, halfHeight,
                                             false, 0, width, height, 0, phCrop)
                       : KImageRotateScale(hAttributes->grayImage, x, y, angle, halfWidth, halfHeight, 0,
                                           width, height, 0, phCrop);
}
