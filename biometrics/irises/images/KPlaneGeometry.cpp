#include "biometrics/irises/images/KPlaneGeometry.h"

#include <algorithm>
#include <cmath>
#include <numbers>

static constexpr KSingle pi = std::numbers::pi_v<KSingle>;

bool KPointIsFinite(KPointF point) { return std::isfinite(point.x) && std::isfinite(point.y); }

KInt32 KToPixel(KSingle value) {
  constexpr KSingle highest = 1 << 24;
  return std::isnan(value) ? 0 : KInt32(std::lround(std::clamp(value, -highest, highest)));
}

KRectF KRectFromCircle(const KCircleF& circle) {
  const KSingle side = 2 * circle.radius;
  return {circle.x - circle.radius, circle.y - circle.radius, side, side};
}

KCircleF KCircleFromRect(const KRectF& rect) {
  return {rect.x + rect.width / 2, rect.y + rect.height / 2, (rect.width + rect.height) / 4};
}

KCircleF KCircleFromPoints(std::span<const KPointF> points) {
  KCircleF circle;
  if (points.empty()) return circle;
  const KSingle count = KSingle(points.size());
  for (const KPointF& p : points) {
    circle.x += p.x / count;
    circle.y += p.y / count;
  }
  for (const KPointF& p : points) circle.radius += std::hypot(p.x - circle.x, p.y - circle.y) / count;
  return circle;
}

KResult KPointsBoundingRect(const KPointF* arPoints, KInt32 count, KRectF* pBBox) {
  K_NOT_NULL(arPoints);
  K_ARGUMENT_AS(pBBox, u"bbox", keArgumentNull, "is NULL");
  K_IN_RANGE(count, 1, K_INT_MAX);
  const std::span points(arPoints, KSizeType(count));
  const auto [left, right] = std::ranges::minmax(points, {}, &KPointF::x);
  const auto [top, bottom] = std::ranges::minmax(points, {}, &KPointF::y);
  *pBBox = {left.x, top.y, right.x - left.x, bottom.y - top.y};
  return 0;
}

void KPointDistanceAngle(KPointF from, KPointF to, KSingle scale, KSingle* pDistance, KSingle* pAngle) {
  const KSingle dx = to.x - from.x, dy = to.y - from.y;
  *pDistance = std::sqrt(dx * dx + dy * dy) / scale;
  *pAngle = std::atan2(dy, dx) * 180 / pi;
}

KPointF KPolarToCartesian(KSingle radius, KSingle angle, KSingle radiusUnit, KSingle angleUnit) {
  const KSingle turned = angle * pi * angleUnit / 180;
  return {radius * radiusUnit * std::cos(turned), radius * radiusUnit * std::sin(turned)};
}

KPointF KPointRotate(KPointF point, KSingle angle, KPointF centre) {
  const KSingle cosine = std::cos(angle * pi / 180), sine = std::sin(angle * pi / 180);
  const KSingle x = point.x - centre.x, y = point.y - centre.y;
  return {cosine * x - sine * y + centre.x, sine * x + cosine * y + centre.y};
}
