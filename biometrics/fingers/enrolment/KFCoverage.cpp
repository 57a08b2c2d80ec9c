/*
 * Builds the convex hull of a set of nodes and tells whether a position lies in it or at most 5
 * away from its border. Take replaces the hull, and Covers walks its sides, using Turn for the
 * inside and IsNear for the margin.
 */
#include "biometrics/fingers/enrolment/KFCoverage.h"

#include <algorithm>

KInt64 KFCoverage::Turn(const Point& a, const Point& b, const Point& c) {
  return (b.x - a.x) * (c.y - a.y) - (b.y - a.y) * (c.x - a.x);
}

bool KFCoverage::IsNear(const Point& p, const Point& a, const Point& b) {
  constexpr KInt64 limit = 25;  // of the squared distance
  const auto squaredDistance = [&](const Point& to) {
    return (p.x - to.x) * (p.x - to.x) + (p.y - to.y) * (p.y - to.y);
  };
  const KInt64 along = (p.x - a.x) * (b.x - a.x) + (p.y - a.y) * (b.y - a.y),
               length = (b.x - a.x) * (b.x - a.x) + (b.y - a.y) * (b.y - a.y);
  // Beyond either end, that end is the nearest point. With a equal to b, length is 0 and the next
  // line returns before the division.
  if (along < 0) return squaredDistance(a) <= limit;
  if (along >= length) return squaredDistance(b) <= limit;
  // Pythagoras: for a = (0, 0), b = (10, 0) and p = (4, 5) this is 41 - 16 = 25, just near.
  return squaredDistance(a) - (along * along + length / 2) / length <= limit;
}

KResult KFCoverage::Take(std::span<const KFGeneralizationNode> nodes) {
  KListOf<Point> points;
  for (const KFGeneralizationNode& node : nodes) K_TRY(points.Add({node.x, node.y}));
  std::ranges::sort(points);
  K_TRY(hull.Clear());
  if (points.count == 0) return 0;
  // Along one side of the sorted points, and back along the other.
  const auto add = [&](const Point& p, KInt32 start) {
    while (hull.count >= start + 2 && Turn(hull[hull.count - 2], hull[hull.count - 1], p) <= 0) hull.count--;
    return hull.Add(p);
  };
  for (const Point& p : points) K_TRY(add(p, 0));
  // Keeps the way back from removing points of the first side.
  const KInt32 start = hull.count - 1;
  for (KInt32 i = points.count - 2; i >= 0; i--) K_TRY(add(points[i], start));
  return 0;
}

bool KFCoverage::Covers(KInt32 x, KInt32 y) const {
  const Point p{x, y};
  // A triangle has 4 entries as its first point is repeated; points on one line give 3, there and
  // back, and count only by nearness.
  constexpr KInt32 leastCount = 4;  // of an area
  bool isInside = hull.count >= leastCount, isNear = hull.count == 1 && IsNear(p, hull[0], hull[0]);
  for (KInt32 i = 0; i + 1 < hull.count; i++) {
    isInside &= Turn(hull[i], hull[i + 1], p) >= 0;
    isNear |= IsNear(p, hull[i], hull[i + 1]);
  }
  return isInside || isNear;
}
