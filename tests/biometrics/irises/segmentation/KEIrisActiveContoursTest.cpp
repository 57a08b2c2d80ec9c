/*
 * Checks that rough boundary curves of an iris are drawn to the real edges of the picture. Ovals
 * of known shape are drawn with soft edges, slightly wrong circles are refined on them, and the
 * largest distance left is measured. Pictures without usable edges must leave the curves alone.
 * The last test goes the whole way from displaced points through fitting, refining, normalizing
 * and encoding to a match, to show that refinement improves the code.
 */
#include "biometrics/irises/segmentation/KEIrisActiveContours.h"

#include <cmath>
#include <random>

#include "biometrics/irises/matching/KemMatching.h"
#include "biometrics/irises/segmentation/KEIrisCurveSampling.h"
#include "tests/biometrics/irises/Eyes.h"

namespace {

struct Oval {
  double x, y, halfWidth, halfHeight;

  double DistanceOf(double px, double py) const {  // of a point outside, along its radius
    const double angle = std::atan2(py - y, px - x);
    // An oval has the radius 1 / hypot(cos / halfWidth, sin / halfHeight) at a given angle. Inside
    // the oval the result is negative, which the soft edges rely on.
    return std::hypot(px - x, py - y) -
           1 / std::hypot(std::cos(angle) / halfWidth, std::sin(angle) / halfHeight);
  }
};

KRef<KImage> Draw(const Oval& pupil, const Oval& iris, double noise) {
  KRef<KImage> image;
  EXPECT_EQ(KImageCreate(kpfGrayscale8U, 640, 480, 0, 0, image.Out()), 0);
  std::mt19937 random(1);
  std::uniform_real_distribution<double> grain(-noise, noise);
  const auto edge = [](double distance) { return 1 / (1 + std::exp(-distance)); };
  for (KUInt32 y = 0; y < image->height; y++)
    for (KUInt32 x = 0; x < image->width; x++)
      image->Row(y)[x] =
          KUInt8(40 + 60 * edge(pupil.DistanceOf(x, y)) + 80 * edge(iris.DistanceOf(x, y)) + grain(random));
  return image;
}

// The first coefficient is the mean radius, so setting it alone describes a circle.
KEIrisBoundaryCurves Circles(double x, double y, double inner, double outer) {
  KEIrisBoundaryCurves curves{.isPresent = true, .x = KSingle(x), .y = KSingle(y)};
  curves.inner[0] = KSingle(inner), curves.outer[0] = KSingle(outer);
  return curves;
}

// Follows the curve in steps of 0.05 radians and returns the largest distance from the oval,
// inside or outside. Inner and outer radii are both measured from the one centre of the model.
double WorstError(const KEIrisBoundaryCurves& curves, bool isOuter, const Oval& truth) {
  KEIrisBoundaryModel model;
  KEIrisReadBoundaryCurves(curves, &model);
  double worst = 0;
  for (double angle = 0; angle < 2 * M_PI; angle += 0.05) {
    const double radius = (isOuter ? model.outer : model.inner).RadiusAt(angle);
    worst = std::max(worst, std::fabs(truth.DistanceOf(model.x + radius * std::cos(angle),
                                                       model.y + radius * std::sin(angle))));
  }
  return worst;
}

// Of a picture whose points were found three pixels beside the eye.
KRef<KERecord> EncodeAlongCurves(const KDrawnEye& drawn, bool areRefined) {
  KEyeImage picture = ImageOf(drawn);
  for (KPointF& p : picture.eye.inner) p.x += 3;
  for (KPointF& p : picture.eye.outer) p.y += 3;
  NormalizedEye n;
  KRef<KERecord> record;
  // Fitting turns the points into the curves that the later steps read, so it comes before
  // refining and normalizing. Without refinement, the displacement of the points goes into the
  // code.
  EXPECT_EQ(KEIrisFitBoundaryCurves(&picture.eye), 0);
  if (areRefined) EXPECT_EQ(KEIrisRefineBoundaryCurves(picture.image, &picture.eye.curves), 0);
  EXPECT_EQ(KEIrisNormalizeByCurves(picture.image, picture.covered, picture.eye.curves, n.width, n.height,
                                    n.samples.data(), n.mask.data()),
            0);
  EXPECT_EQ(KERecordCreate(kEyeWidth, kEyeHeight, 0, record.Out()), 0);
  EXPECT_EQ(KEIrisEncode(n.samples.data(), n.mask.data(), {}, record), 0);
  return record;
}

}  // namespace

TEST(KEIrisActiveContoursTest, FindAnOvalPupilNearby) {
  const Oval pupil{320, 240, 41, 37}, iris{322, 239, 111, 110};
  for (const double noise : {0, 30}) {
    const KRef<KImage> image = Draw(pupil, iris, noise);
    for (const auto& [x, y, wider] : {std::array{3, 0, 0}, {0, -3, 0}, {0, 0, 3}, {0, 0, -3}, {-2, 2, -2}}) {
      KEIrisBoundaryCurves curves = Circles(320 + x, 240 + y, 39 + wider, 110 + wider);
      // Makes sure the start is really wrong, as otherwise a refinement that does nothing could
      // pass.
      EXPECT_GT(WorstError(curves, false, pupil), 3);
      K_OK(KEIrisRefineBoundaryCurves(image, &curves));
      EXPECT_LT(WorstError(curves, false, pupil), 0.5) << noise << ": " << x << ' ' << y << ' ' << wider;
      EXPECT_LT(WorstError(curves, true, iris), 1) << noise << ": " << x << ' ' << y << ' ' << wider;
    }
  }
}

TEST(KEIrisActiveContoursTest, LeaveCurvesThatNoEdgesLead) {
  // Ovals of one pixel in the corner leave the rest of the picture evenly light, so nothing
  // attracts a curve.
  const KRef<KImage> flat = Draw({0, 0, 1, 1}, {0, 0, 1, 1}, 0);
  const Oval pupil{320, 240, 40, 40};
  const KRef<KImage> narrow = Draw(pupil, {320, 240, 52, 52}, 0);  // a ring too thin for an iris
  for (const auto& [image, outer] : {std::pair(flat, 110), {narrow, 52}}) {
    const KEIrisBoundaryCurves start = Circles(321, 241, 39, outer);
    KEIrisBoundaryCurves curves = start;
    K_OK(KEIrisRefineBoundaryCurves(image, &curves));
    // Success with exactly the old curves is expected: a half-finished refinement must not be
    // written back.
    EXPECT_EQ(curves, start);
  }
  KEIrisBoundaryCurves absent;
  K_FAILS("-10 Invalid argument", KEIrisRefineBoundaryCurves(flat, &absent));
  // A radius that is not a number must end in an error rather than spread into the curves.
  KEIrisBoundaryCurves broken = Circles(320, 240, NAN, 110);
  EXPECT_LT(KEIrisRefineBoundaryCurves(flat, &broken), 0);
}

TEST(KEIrisActiveContoursTest, LeadToTheCodeOfTheEye) {
  const auto compare = [](HKERecord hProbe, KUInt64 eye) {
    KemMatcherData probe;
    KemScore score;
    EXPECT_EQ(KemPrepareProbe(&probe, *hProbe, {}), 0);
    EXPECT_EQ(KemMatchRecords(probe, *Encode(KDrawEye(eye, 1)), {}, &score), 0);
    return score.final;
  };
  for (KUInt64 eye = 0; eye < 4; eye++) {
    const KDrawnEye drawn = KDrawEye(eye, 2);
    const KRef<KERecord> found = EncodeAlongCurves(drawn, true);
    // Refinement must gain more than 50 points against another picture of the same eye, while the
    // next eye stays below the threshold of 48.
    EXPECT_GT(compare(found, eye), compare(EncodeAlongCurves(drawn, false), eye) + 50) << eye;
    EXPECT_LT(compare(found, eye + 1), 48) << eye;
  }
}
