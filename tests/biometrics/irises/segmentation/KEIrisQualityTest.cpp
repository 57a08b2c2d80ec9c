#include "biometrics/irises/segmentation/KEIrisQuality.h"

#include <cmath>
#include <numbers>

#include "tests/biometrics/irises/Eyes.h"

namespace {

KEIrisEye Rings(KSingle wave = 0, KInt32 waveCount = 5) {
  KEIrisEye eye;
  for (KInt32 i = 0; i < kEIrisPointCount; i++) {
    const KSingle turn = KSingle(i) / kEIrisPointCount * 2 * std::numbers::pi_v<KSingle>;
    const KPointF p{std::cos(turn), -std::sin(turn)};
    const KSingle inner = 40 * (1 + wave * std::cos(KSingle(waveCount) * turn));
    eye.inner[i] = {320 + inner * p.x, 240 + inner * p.y};
    eye.outer[i] = {320 + 100 * p.x, 240 + 100 * p.y};
  }
  return eye;
}

KEIrisQualityAttributes Judged(const KEIrisEye& eye) {
  KEIrisQualityAttributes quality;
  KEIrisBoundaryQuality(eye, &quality);
  return quality;
}

KEIrisQualityAttributes TextureOf(const KEyeLook& look) {
  const KEyeImage eye = ImageOf(KDrawEye(5, look));
  KFloatImage image;
  KEIrisQualityAttributes quality;
  EXPECT_EQ(KFloatImageFromBytes(eye.image, &image), 0);
  EXPECT_EQ(KEIrisTextureQuality(image, eye.covered, eye.eye, &quality), 0);
  return quality;
}

}  // namespace

TEST(KEIrisQualityTest, EdgesAreRoundAndHaveOneMiddle) {
  const KEIrisQualityAttributes round = Judged(Rings());
  EXPECT_TRUE(KEIrisBoundaryIsSound(round));
  EXPECT_NEAR(round.values[keqOuterRadius], 100, 0.01);
  EXPECT_NEAR(round.values[keqRatioScore], 40, 0.01);
  EXPECT_NEAR(round.values[keqConcentricityScore], 100, 0.01);
  EXPECT_NEAR(round.values[keqInnerCircularityScore], 100, 0.01);
  EXPECT_EQ(round.values[11], -1);

  const KEIrisQualityAttributes wavy = Judged(Rings(0.01f));
  EXPECT_NEAR(wavy.values[keqInnerDeviation], 0.01 * 0.01 / 2, 1e-6);
  EXPECT_NEAR(wavy.values[keqInnerWaves], 0.16 * 0.16, 1e-4);  // half of 32 points times a hundredth
  EXPECT_FALSE(KEIrisBoundaryIsSound(wavy));
  EXPECT_LT(Judged(Rings(0.01f, 2)).values[keqInnerWaves], 1e-6);  // an oval

  KEIrisEye shifted = Rings();
  for (KPointF& p : shifted.inner) p.x += 6;
  EXPECT_FALSE(KEIrisBoundaryIsSound(Judged(shifted)));
  EXPECT_FALSE(KEIrisBoundaryIsSound(Judged({})));  // all points are the same
}

TEST(KEIrisQualityTest, SharpAndOpenEyesHaveTexture) {
  const KEyeLook clear{.seed = 1, .upperLid = 1.3, .lowerLid = 1.3, .blur = 0.7};
  KEyeLook blurred = clear, covered = clear;
  blurred.blur = 4;
  covered.upperLid = 0.2;
  const KEIrisQualityAttributes good = TextureOf(clear);
  EXPECT_GT(good.values[keqValidPart], 0.7);
  EXPECT_LT(TextureOf(blurred).values[keqTexture], good.values[keqTexture] / 2);
  EXPECT_LT(TextureOf(covered).values[keqValidPart], good.values[keqValidPart] - 0.1);

  KFloatImage iris;
  KSingle median, valid;
  K_OK(KFloatImageCreate(256, 32, &iris));
  K_OK(KEIrisTextureMeasure(iris, std::vector<KUInt8>(256 * 32, 2).data(), &median, &valid));
  EXPECT_EQ(valid, 0);
  K_OK(KEIrisTextureMeasure(iris, std::vector<KUInt8>(256 * 32).data(), &median, &valid));
  EXPECT_EQ(median, 0);
  EXPECT_EQ(valid, 1);
}

TEST(KEIrisQualityTest, OnlyWhatWasMeasuredCounts) {
  KEIrisQualityAttributes quality;
  KEIrisOverallQuality(&quality);
  EXPECT_EQ(quality.overall, 100);
  quality.values[keqTextureScore] = 50;
  KEIrisOverallQuality(&quality);
  EXPECT_EQ(quality.overall, 46);  // 0.5 ^ 1.11
  quality.values[keqValidScore] = 0;
  KEIrisOverallQuality(&quality);
  EXPECT_EQ(quality.overall, 0);
  quality.values[keqValidScore] = std::numeric_limits<KSingle>::quiet_NaN();
  KEIrisOverallQuality(&quality);
  EXPECT_EQ(quality.overall, 0);
}
