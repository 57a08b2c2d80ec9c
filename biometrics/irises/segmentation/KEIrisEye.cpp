#include "biometrics/irises/segmentation/KEIrisEye.h"

KCircleF KEIrisInnerCircle(const KEIrisEye& eye) { return KCircleFromPoints(eye.inner); }
KCircleF KEIrisOuterCircle(const KEIrisEye& eye) { return KCircleFromPoints(eye.outer); }

KRectF KEIrisOuterBox(const KEIrisEye& eye) { return KRectFromCircle(KEIrisOuterCircle(eye)); }

KRect KEIrisBoundsFromPoints(std::span<const KPointF, kEIrisPointCount> points) {
  const KPointF &right = points[0], &top = points[8], &left = points[16], &bottom = points[24];
  return {KInt32(left.x), KInt32(top.y), KInt32(right.x - left.x), KInt32(bottom.y - top.y)};
}
