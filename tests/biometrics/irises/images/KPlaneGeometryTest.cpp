/*
 * Checks the conversions between points, angles, circles and boxes, and the circles derived from
 * the points of an eye. Angles are in degrees and grow from the x axis towards the y axis.
 */
#include "biometrics/irises/images/KPlaneGeometry.h"

#include "biometrics/irises/segmentation/KEIrisEye.h"
#include "tests/KTest.h"

TEST(KPlaneGeometryTest, AnglesGoFromXTowardsY) {
  KSingle distance, angle;
  // The distance is divided by the scale, 1 / 2 = 0.5, and the angle is that of the second point
  // seen from the first.
  KPointDistanceAngle({0, 0}, {0, -1}, 2, &distance, &angle);
  EXPECT_EQ(distance, 0.5f);
  EXPECT_EQ(angle, -90);
  // The point lies 2 to the right of the centre {1, 1}, so a quarter turn puts it at {1, 3}. The
  // polar point has radius 2 * 3 and angle 0.25 * 360.
  const KPointF turned = KPointRotate({3, 1}, 90, {1, 1}), polar = KPolarToCartesian(2, 0.25f, 3, 360);
  EXPECT_NEAR(turned.x, 1, 1e-6);
  EXPECT_NEAR(turned.y, 3, 1e-6);
  EXPECT_NEAR(polar.x, 0, 1e-5);
  EXPECT_NEAR(polar.y, 6, 1e-5);
}

TEST(KPlaneGeometryTest, CirclesHaveBoxes) {
  const KCircleF circle = KCircleFromRect(KRectFromCircle({5, 6, 2}));
  EXPECT_EQ(std::tuple(circle.x, circle.y, circle.radius), std::tuple(5, 6, 2));
  const KPointF points[] = {{3, 9}, {-1, 4}, {2, 5}};
  KRectF box;
  K_OK(KPointsBoundingRect(points, 3, &box));
  // Width and height are differences of the extremes, 3 - -1 and 9 - 4.
  EXPECT_EQ(box, (KRectF{-1, 4, 4, 5}));
  // The count is 0 here as well, yet the null pointer is reported first.
  K_FAILS("-11 arPoints is NULL (arPoints)", KPointsBoundingRect(nullptr, 0, &box));
  K_FAILS("-11 bbox is NULL (bbox)", KPointsBoundingRect(points, 3, nullptr));
  K_FAILS("-12 count is out of range (count)", KPointsBoundingRect(points, 0, &box));
}

TEST(KPlaneGeometryTest, EyesHaveTheCirclesOfTheirPoints) {
  KEIrisEye eye;
  for (KInt32 i = 0; i < kEIrisPointCount; i++) {
    const KPointF p = KPolarToCartesian(1, KSingle(-i), 1, 360.0f / kEIrisPointCount);
    eye.inner[i] = {100 + 20 * p.x, 80 + 20 * p.y};
    eye.outer[i] = {101 + 50.5f * p.x, 80 + 50.5f * p.y};
  }
  const KCircleF inner = KEIrisInnerCircle(eye), outer = KEIrisOuterCircle(eye);
  EXPECT_NEAR(inner.radius, 20, 1e-4);
  EXPECT_NEAR(outer.x, 101, 1e-4);
  EXPECT_NEAR(outer.radius, 50.5f, 1e-4);
  // The corner at 50.5 and 29.5 is cut down to whole pixels, and the size is twice the radius,
  // 101.
  EXPECT_EQ(KEIrisBoundsFromPoints(eye.outer), (KRect{50, 29, 101, 101}));
}
