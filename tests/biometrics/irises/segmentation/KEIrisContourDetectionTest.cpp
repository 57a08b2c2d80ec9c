#include "biometrics/irises/segmentation/KEIrisContourDetection.h"

#include <cmath>

#include "tests/biometrics/irises/IrisModels.h"

namespace {

KRef<KImage> Grey() { return ImageOf(std::vector<KUInt8>(640 * 480, 90)); }

void ExpectRing(std::span<const KPointF> points, KPointF centre, KSingle radius) {
  for (KInt32 i = 0; i < kEIrisPointCount; i++) {  // 0 right, 8 top, 16 left, 24 bottom
    const KPointF p = KPolarToCartesian(radius, KSingle(-i), 1, 360.0f / kEIrisPointCount);
    EXPECT_NEAR(points[KSizeType(i)].x, centre.x + p.x, 0.02) << i;
    EXPECT_NEAR(points[KSizeType(i)].y, centre.y + p.y, 0.02) << i;
  }
}

}  // namespace

TEST(KEIrisContourDetectionTest, EdgesHaveTheRadiiOfTheNetwork) {
  IrisModels models;
  KEIrisEye eye;
  KPointF centre{320, 240};
  bool isFound;
  const KRectF box{260, 160, 120, 160};  // its diagonal is 200
  K_FAILS("-10 Iris segmentation model file is missing",
          KEIrisDetectContour(Grey(), box, 1.2f, &centre, &eye, &isFound));
  models.AddContour(TwoRings(30, 80));
  K_OK(KEIrisDetectContour(Grey(), box, 1.2f, &centre, &eye, &isFound));
  ASSERT_TRUE(isFound);
  ExpectRing(eye.inner, {320, 240}, 30);
  ExpectRing(eye.outer, {320, 240}, 80);
}

TEST(KEIrisContourDetectionTest, TheMiddleIsThatOfThePupil) {
  // A pupil that is 10 pixels right of where it was looked for, in an iris that is not.
  IrisModels models;
  NetAnswer radii = TwoRings(0, 90);
  for (KInt32 i = 0; i < kEIrisPointCount; i++) {
    const KDouble angle = 2 * M_PI * i / kEIrisPointCount, across = 10 * std::cos(angle);
    radii[KSizeType(i)] = KSingle(across + std::sqrt(across * across + 30 * 30 - 100));
  }
  models.AddContour(radii);
  KEIrisEye eye;
  KPointF centre{320, 240};
  bool isFound;
  K_OK(KEIrisDetectContour(Grey(), {248, 144, 144, 192}, 1, &centre, &eye, &isFound));
  EXPECT_NEAR(centre.x, 330, 0.1);
  EXPECT_NEAR(centre.y, 240, 0.1);
  for (KInt32 i = 0; i < kEIrisPointCount; i++) {
    EXPECT_NEAR(std::hypot(eye.inner[i].x - 330, eye.inner[i].y - 240), 30, 0.3);
    EXPECT_NEAR(std::hypot(eye.outer[i].x - 320, eye.outer[i].y - 240), 90, 0.3);
    const auto angleOf = [](KPointF p) { return std::atan2(p.y - 240, p.x - 330); };
    EXPECT_NEAR(angleOf(eye.inner[i]), angleOf(eye.outer[i]), 1e-3);
  }
  EXPECT_LT(eye.outer[8].y, 160);  // on top
}

TEST(KEIrisContourDetectionTest, LooksAgainUntilNothingMoves) {
  // An iris that seems as large as the box at first, and then always a bit smaller than what was seen.
  IrisModels models;
  models.AddContour(TwoRings(25, 120 / std::sqrt(2.0f)));
  const auto radiusAfter = [](KInt32 runs) {
    KEIrisEye eye;
    bool isFound = false;
    const KEIrisDetectorParams params{.contourMinimalIterationCount = 1,
                                      .contourMaximalIterationCount = runs};
    EXPECT_EQ(KEIrisRefineContour(params, Grey(), {220, 140, 200, 200}, &eye, &isFound), 0);
    EXPECT_TRUE(isFound);
    return KEIrisOuterCircle(eye).radius;
  };
  EXPECT_NEAR(radiusAfter(1), 110, 0.1);
  EXPECT_NEAR(radiusAfter(2), 105, 0.1);  // half-way back
  EXPECT_NEAR(radiusAfter(3), 105, 0.1);  // nothing has changed any more
}

TEST(KEIrisContourDetectionTest, BadRadiiAreNoEyes) {
  for (const KSingle wrong : {0.0f, -3.0f, 1e12f, std::numeric_limits<KSingle>::quiet_NaN()}) {
    IrisModels models;
    NetAnswer radii = TwoRings(30, 80);
    radii[7] = wrong;
    models.AddContour(radii);
    KEIrisEye eye;
    bool isFound;
    K_OK(KEIrisRefineContour({}, Grey(), {220, 140, 200, 200}, &eye, &isFound));
    EXPECT_FALSE(isFound) << wrong;
  }
}

TEST(KEIrisContourDetectionTest, AnglesLieBetweenTheBestScores) {
  const auto angleOf = [](const NetAnswer& scores) { return KEIrisAngleOfScores(scores); };
  EXPECT_NEAR(angleOf({0, 2, 1, 0, 0, 0, 0, 0}), 45 * 4 / 3.0, 1e-3);
  EXPECT_NEAR(angleOf({1, 0, 0, 0, 0, 0, 0, 2}), 45 * (7 + 1 / 3.0),
              1e-3);  // the first one is beside the last
  EXPECT_NEAR(angleOf({2, 0, 0, 0, 0, 0, 0, 1}), -15, 1e-3);
  EXPECT_EQ(angleOf({0, 0, 0, 0}), 0);
  EXPECT_EQ(angleOf({-2, 3, -1, -3}), 90);  // no sum to divide by
  EXPECT_EQ(angleOf({5}), 0);
  IrisModels models;
  models.AddAngle({0, 0, 0, 1, 0, 0, 0, 0});
  KSingle angle;
  K_OK(KEIrisDetectAngle(Grey(), {220, 140, 200, 200}, &angle));
  EXPECT_NEAR(angle, 135, 1e-3);
}
