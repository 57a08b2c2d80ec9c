/*
 * Checks the fitting of smooth closed curves to the points of an eye, their conversion between the
 * model and its stored form, and the solver for weighted least squares. A curve gives its radius
 * as a mean plus sines and cosines of the angle, and both curves share the centre found from the
 * inner points.
 */
#include "biometrics/irises/segmentation/KEIrisBoundaryModel.h"

#include <cmath>

#include "biometrics/irises/images/KSymmetricSystem.h"
#include "tests/KTest.h"

namespace {

void PutCircle(KPointF* arPoints, KPointF centre, double radius) {
  for (KInt32 i = 0; i < kEIrisPointCount; i++) {
    // With y pointing down, the negative angle makes the points go upwards first from the right.
    const double angle = -2 * M_PI * i / kEIrisPointCount;
    arPoints[i] = {KSingle(centre.x + radius * std::cos(angle)),
                   KSingle(centre.y + radius * std::sin(angle))};
  }
}

}  // namespace

TEST(KEIrisBoundaryModelTest, CurvesOfCirclesAreCircles) {
  KEIrisEye eye;
  PutCircle(eye.inner, {300, 200}, 40);
  PutCircle(eye.outer, {304, 197}, 110);
  K_OK(KEIrisFitBoundaryCurves(&eye));
  ASSERT_TRUE(eye.curves.isPresent);
  EXPECT_NEAR(eye.curves.x, 300, 1e-3);
  EXPECT_NEAR(eye.curves.y, 200, 1e-3);
  EXPECT_NEAR(eye.curves.inner[0], 40, 1e-3);
  for (KInt32 i = 1; i < KEIrisBoundaryCurves::coefficientCount; i++)
    EXPECT_NEAR(eye.curves.inner[i], 0, 1e-3);
  // Seen from the inner centre, the outer circle is 4 further right and 3 higher, so its radius is
  // about 110 + 4 cos - 3 sin. Index 17 holds the first cosine and index 1 the first sine.
  EXPECT_NEAR(eye.curves.outer[17], 4, 0.05);  // its centre lies to the right
  EXPECT_NEAR(eye.curves.outer[1], 3, 0.05);   // and above: sines are kept with the other sign
}

TEST(KEIrisBoundaryModelTest, PointsOfNoEyeHaveNone) {
  for (const KInt32 differentCount : {1, 2, 6}) {
    KEIrisEye eye;
    PutCircle(eye.inner, {300, 200}, 40);
    PutCircle(eye.outer, {300, 200}, 110);
    // The first points are repeated round the whole curve. Even six different ones do not
    // determine it, which counts as an absent curve and not as an error.
    for (KInt32 i = 0; i < kEIrisPointCount; i++) eye.inner[i] = eye.inner[i % differentCount];
    K_OK(KEIrisFitBoundaryCurves(&eye));
    EXPECT_FALSE(eye.curves.isPresent) << differentCount;
  }
  KEIrisEye insideOut;
  PutCircle(insideOut.inner, {300, 200}, 110);
  PutCircle(insideOut.outer, {300, 200}, 40);
  K_OK(KEIrisFitBoundaryCurves(&insideOut));
  EXPECT_FALSE(insideOut.curves.isPresent);
}

TEST(KEIrisBoundaryModelTest, ReadsWhatItStores) {
  KEIrisBoundaryModel model{.x = 5, .y = 6}, read;
  KEIrisBoundaryCurves curves;
  model.inner.harmonicCount = 3;
  // Three harmonics take 1 + 2 * 3 = 7 values. The first sine is values[2] = 8 and is stored at
  // index 1 as -8, and reading turns the sign back.
  for (KInt32 i = 0; i < 7; i++) model.inner.values[i] = KSingle(10 - i);
  KEIrisStoreBoundaryCurves(model, &curves);
  KEIrisReadBoundaryCurves(curves, &read);
  EXPECT_EQ(read.inner.harmonicCount, 3);
  EXPECT_EQ(read.outer.harmonicCount, 0);
  EXPECT_TRUE(std::ranges::equal(read.inner.values, model.inner.values));
  EXPECT_EQ(curves.inner[1], -8);
}

TEST(KSymmetricSystemTest, FindsTheLeastSquares) {
  KSymmetricSystem system(2), lacking(2);
  const double level[] = {1, 0};
  for (int x = 0; x < 5; x++) {  // y = 3 - 2 x
    const double basis[] = {1, double(x)};
    // The points lie exactly on the line, so the differing weights must not change the solution.
    system.Add(basis, 3 - 2 * x, 0.5 + x);
    // The second unknown has a basis of 0 in each row, so nothing determines it and the solver
    // must refuse.
    lacking.Add(level, 7, 1);
  }
  ASSERT_TRUE(KSymmetricSolveLdl(&system));
  EXPECT_NEAR(system.vector[0], 3, 1e-9);
  EXPECT_NEAR(system.vector[1], -2, 1e-9);
  EXPECT_FALSE(KSymmetricSolveLdl(&lacking));
}
