/*
 * Checks the refinement of closed curves by doubling their points. Points of a circle serve as
 * input because the places of the new points between them can be calculated exactly.
 */
#include "biometrics/irises/images/KClosedCurve.h"

#include "tests/KTest.h"

namespace {

std::vector<KPointF> Circle(KInt32 count, KSingle radius) {
  std::vector<KPointF> points;
  for (KInt32 i = 0; i < count; i++)
    points.push_back(KPolarToCartesian(radius, KSingle(i), 1, 360 / KSingle(count)));
  return points;
}

}  // namespace

TEST(KClosedCurveTest, PointsOfACircleStayOnIt) {
  for (const KInt32 count : {5, 6, 32}) {
    const std::vector<KPointF> points = Circle(count, 100);
    std::vector<KPointF> dense;
    K_OK(KClosedCurveResample(points, 4 * count, &dense));
    ASSERT_EQ(dense.size(), points.size() * 4);
    for (KSizeType i = 0; i < dense.size(); i++) {
      // Two doublings make four points of each one, and the given points must come through bit for
      // bit at every fourth place.
      if (i % 4 == 0) EXPECT_EQ(dense[i], points[i / 4]);
      const KPointF expected = KPolarToCartesian(100, KSingle(i), 1, 90 / KSingle(count));
      EXPECT_NEAR(dense[i].x, expected.x, 1e-3);
      EXPECT_NEAR(dense[i].y, expected.y, 1e-3);
    }
  }
}

TEST(KClosedCurveTest, OnlyDoubles) {
  std::vector<KPointF> dense;
  // From 32 points, doubling reaches 64 and then 128, so 100 cannot be met, nor can a target below
  // the starting count.
  for (const KInt32 target : {100, 31, 0, -1})
    K_FAILS("-1 Operation failed", KClosedCurveResample(Circle(32, 1), target, &dense));
  // Four points are too few to subdivide, while the circle of five above is enough.
  K_FAILS("-10 count is invalid (count)", KClosedCurveSubdivide(Circle(4, 1), &dense));
  K_FAILS("-10 count is invalid (count)", KClosedCurveSubdivide({}, &dense));
}
