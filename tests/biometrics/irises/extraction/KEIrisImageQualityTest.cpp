/*
 * Checks the quality measures of an eye, both those worked out from boundary points and those
 * taken over from segmentation. Drawn eyes are spoiled in one respect at a time and compared with
 * a clear one, while CircleEye gives exact circles whose scores can be worked out by hand.
 * Measured runs the calculation and returns the attributes that the tests read.
 */
#include "biometrics/irises/extraction/KEIrisImageQuality.h"

#include "biometrics/irises/extraction/KEIrisRegions.h"
#include "biometrics/irises/segmentation/KEIrisQuality.h"
#include "tests/biometrics/irises/Eyes.h"

namespace {

using Measure = KEAttributes::Measure;

constexpr KEyeLook clear{.seed = 1, .upperLid = 1.3, .lowerLid = 1.3, .blur = 1.4};

KRef<KEAttributes> Measured(const KEyeImage& eye) {
  KRef<KEAttributes> attributes;
  EXPECT_EQ(KEAttributesCreate(KEPosition::Right, attributes.Out()), 0);
  EXPECT_PRED_FORMAT1(KTestSucceeded, KEIrisQualityFromPoints(eye.image, eye.covered, eye.eye, attributes));
  return attributes;
}

// The same eye seed by default, so two results differ by the look alone.
KRef<KEAttributes> Measured(const KEyeLook& look, KUInt64 eyeSeed = 7) {
  return Measured(ImageOf(KDrawEye(eyeSeed, look)));
}

// The picture is an even grey with an empty mask; only the points describe an eye. Each unit
// vector is scaled by both radii, so inner and outer points with the same index lie in the same
// direction from their centres.
KEyeImage CircleEye(KPointF pupil, KSingle pupilRadius, KPointF iris, KSingle irisRadius) {
  KEyeImage eye;
  eye.image = ImageOf(std::vector<KUInt8>(640 * 480, 90));
  eye.covered = ImageOf(std::vector<KUInt8>(640 * 480));
  for (KInt32 i = 0; i < kEIrisPointCount; i++) {
    const KPointF p = KPolarToCartesian(1, KSingle(-i), 1, 360.0f / kEIrisPointCount);
    eye.eye.inner[i] = {pupil.x + pupilRadius * p.x, pupil.y + pupilRadius * p.y};
    eye.eye.outer[i] = {iris.x + irisRadius * p.x, iris.y + irisRadius * p.y};
  }
  return eye;
}

}  // namespace

TEST(KEIrisImageQualityTest, BetterEyesScoreHigherInEachRespect) {
  struct Case {
    const char* name;
    Measure measure;
    void (*spoil)(KEyeLook& look);
  };
  const Case cases[] = {
      {"blurred", Measure::Sharpness, [](KEyeLook& look) { look.blur = 3; }},
      {"at the border", Measure::MarginAdequacy, [](KEyeLook& look) { look.x = 130; }},
      {"covered", Measure::UsableIrisArea, [](KEyeLook& look) { look.upperLid = 0.3; }},
      {"small", Measure::IrisRadius, [](KEyeLook& look) { look.radius = 60; }},
      {"wide pupil", Measure::PupilToIrisRatio, [](KEyeLook& look) { look.pupil = 0.2; }},
  };
  const KRef<KEAttributes> good = Measured(clear);
  EXPECT_GE(good->quality, 60);
  for (const Case& c : cases) {
    // Each case starts from a fresh copy, so that the faults don't add up. Both the measure in
    // question and the overall quality have to fall.
    KEyeLook look = clear;
    c.spoil(look);
    const KRef<KEAttributes> poor = Measured(look);
    EXPECT_LT(poor->measures[c.measure], good->measures[c.measure]) << c.name;
    EXPECT_LT(poor->quality, good->quality) << c.name;
  }
  // What can't be measured is of no quality.
  KEyeImage lost = ImageOf(KDrawEye(7, clear));
  // A single point that is not a number is enough: the radius counts as failed and the overall
  // quality is 0.
  lost.eye.outer[3].x = std::numeric_limits<KSingle>::quiet_NaN();
  EXPECT_EQ(Measured(lost)->measures[Measure::IrisRadius], kbqFailed);
  EXPECT_EQ(Measured(lost)->quality, 0);
}

TEST(KEIrisImageQualityTest, SharperEyesAreBetterStepByStep) {
  // Above the best score of 100, so the first round passes too. Sharpness has to fall with every
  // step, while the overall quality may stay the same.
  KUInt8 last = 101, lastQuality = 101;
  for (const double blur : {0.7, 1.6, 2.5, 4.0}) {
    KEyeLook look = clear;
    look.blur = blur;
    const KRef<KEAttributes> attributes = Measured(look);
    EXPECT_LT(attributes->measures[Measure::Sharpness], last) << blur;
    EXPECT_LE(attributes->quality, lastQuality) << blur;
    last = attributes->measures[Measure::Sharpness];
    lastQuality = attributes->quality;
  }
}

TEST(KEIrisImageQualityTest, MeasuresTheShapeOfTheEye) {
  const KEyeImage concentric = CircleEye({320, 240}, 40, {320, 240}, 100);
  const KRef<KEAttributes> round = Measured(concentric);
  EXPECT_EQ(round->measures[Measure::PupilBoundaryCircularity], 100);
  EXPECT_EQ(round->measures[Measure::IrisPupilConcentricity], 100);
  // Radius 40 of 100 makes 40.
  EXPECT_EQ(round->measures[Measure::PupilToIrisRatio], 40);
  EXPECT_EQ(round->measures[Measure::IrisRadius], 100);
  EXPECT_EQ(round->measures[Measure::MarginAdequacy], 100);
  EXPECT_EQ(round->measures[Measure::GrayScaleUtilisation], 0);  // all the same grey
  EXPECT_EQ(round->measures[Measure::UsableIrisArea], 100);

  const KRef<KEAttributes> shifted = Measured(CircleEye({330, 240}, 40, {320, 240}, 100));
  // The centres are 10 apart, a tenth of the iris radius, which costs 10 of 100.
  EXPECT_EQ(shifted->measures[Measure::IrisPupilConcentricity], 90);
  // The iris reaches from x = 0 to 200, so it touches the left border and has no margin there.
  const KRef<KEAttributes> touching = Measured(CircleEye({100, 240}, 40, {100, 240}, 100));
  EXPECT_EQ(touching->measures[Measure::MarginAdequacy], 0);
  KEyeImage oval = concentric;
  // Stretches the pupil sideways by 2 %, from radius 40 to 40.8; even that has to cost something.
  for (KPointF& p : oval.eye.inner) p.x = 320 + (p.x - 320) * 1.02f;
  EXPECT_LT(Measured(oval)->measures[Measure::PupilBoundaryCircularity], 100);
}

TEST(KEIrisImageQualityTest, TakesWhatSegmentationMeasured) {
  const KEyeImage eye = ImageOf(KDrawEye(7, clear));
  KRef<KEAttributes> attributes;
  K_OK(KEAttributesCreate(KEPosition::Left, attributes.Out()));
  KEIrisQualityAttributes quality;
  quality.overall = 61;
  // Scores are rounded to whole numbers, and 300 is cut to 253. What is not a number becomes
  // kbqFailed, and a score left unset, like the pupil ratio, becomes kbqUnknown.
  quality.values[keqTextureScore] = 71.4f;
  quality.values[keqOuterRadiusScore] = 300;
  quality.values[keqConcentricityScore] = std::numeric_limits<KSingle>::quiet_NaN();
  K_OK(KEIrisQualityToAttributes(eye.image, eye.covered, eye.eye, quality, attributes));
  EXPECT_EQ(attributes->quality, 61);
  EXPECT_EQ(attributes->measures[Measure::Sharpness], 71);
  EXPECT_EQ(attributes->measures[Measure::IrisRadius], 253);
  EXPECT_EQ(attributes->measures[Measure::IrisPupilConcentricity], kbqFailed);
  EXPECT_EQ(attributes->measures[Measure::PupilToIrisRatio], kbqUnknown);
  // No score was given for these three, so they have to come from the image and the points.
  EXPECT_GT(attributes->measures[Measure::IrisPupilContrast], 50);
  EXPECT_GT(attributes->measures[Measure::IrisScleraContrast], 5);
  EXPECT_EQ(attributes->measures[Measure::MarginAdequacy], 100);
  // The mask is one row lower than the image, so their places no longer match.
  K_FAILS("-10 mask is invalid (mask)",
          KEIrisQualityToAttributes(eye.image, ImageOf(std::vector<KUInt8>(640 * 479)), eye.eye, quality,
                                    attributes));
}

TEST(KEIrisImageQualityTest, ContrastsCompareMedians) {
  KEIrisHistograms histograms;
  // Of the nine iris values the fifth is 60. The mean would be about 122, so a few bright places,
  // such as reflections, don't move the median.
  histograms.pupil[20] = 10;
  histograms.innerIris[60] = 5;
  histograms.innerIris[200] = 4;
  EXPECT_EQ(KHistogramMedian(histograms.innerIris), 60);
  EXPECT_EQ(KHistogramMedian({}), 0);
  EXPECT_NEAR(KEIrisPupilContrast(histograms), 1 / 1.75, 1e-6);
  // The sclera is still empty here, which gives 0 and not a division by nothing.
  EXPECT_EQ(KEIrisScleraContrast(histograms), 0);
  histograms.sclera[150] = histograms.outerIris[50] = 1;
  // Medians of 150 and 50 give 0.5, which is (150 - 50) / (150 + 50).
  EXPECT_NEAR(KEIrisScleraContrast(histograms), 0.5, 1e-6);
}
