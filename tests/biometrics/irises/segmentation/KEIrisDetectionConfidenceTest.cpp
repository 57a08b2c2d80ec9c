#include "biometrics/irises/segmentation/KEIrisDetectionConfidence.h"

#include <memory>

#include "biometrics/irises/segmentation/KEIrisQuality.h"
#include "tests/biometrics/irises/Eyes.h"

namespace {

KFloatImage PatchOf(const KDrawnEye& eye, bool isTurned = false) {
  constexpr KInt32 size = KFhog::patchSize;
  KFloatImage patch;
  EXPECT_EQ(KFloatImageCreate(size, size, &patch), 0);
  for (KInt32 y = 0; y < size; y++)
    for (KInt32 x = 0; x < size; x++) {
      const KInt32 column = isTurned ? size - 1 - y : x, row = isTurned ? x : y;
      patch.Row(y)[x] = eye.pixels[KSizeType((120 + 3 * row) * kEyeWidth + 200 + 3 * column)] / 255.0f;
    }
  return patch;
}

KFhogVector FeaturesOf(const KFloatImage& patch) {
  KFhogVector features{};
  KFhogFeatures(patch, &features);
  return features;
}

std::unique_ptr<KEIrisConfidenceNets> NetsThatSay(KSingle likeness) {
  auto nets = std::make_unique<KEIrisConfidenceNets>();
  *nets = {};
  nets->a.outputBiases = {likeness, 0};
  nets->b.outputBiases = {likeness, 0};
  return nets;
}

}  // namespace

TEST(KEIrisDetectionConfidenceTest, FeaturesOfTurnedPatchesAreTurned) {
  const KDrawnEye eye = KDrawEye(1, 1);
  const KFhogVector upright = FeaturesOf(PatchOf(eye)), turned = FeaturesOf(PatchOf(eye, true));
  KFhogVector back = upright;
  for (KInt32 i = 0; i < 4; i++) back = KFhogTurn(back);
  EXPECT_EQ(back, upright);
  const auto differenceFrom = [&](const KFhogVector& features) {
    KSingle sum = 0;
    for (KSizeType i = 0; i < features.size(); i++) sum += std::abs(features[i] - turned[i]);
    return sum;
  };
  EXPECT_LT(differenceFrom(KFhogTurn(upright)), 1);
  EXPECT_GT(differenceFrom(KFhogTurn(KFhogTurn(KFhogTurn(upright)))), 10);
}

TEST(KEIrisDetectionConfidenceTest, ScoresArePercentages) {
  const KFhogVector features{};
  const auto scoreOf = [&](KSingle likeness) {
    return KEIrisConfidenceScore(features, *NetsThatSay(likeness));
  };
  EXPECT_EQ(scoreOf(0), 46);
  EXPECT_EQ(scoreOf(100), 100);
  EXPECT_EQ(scoreOf(-100), 0);
  EXPECT_EQ(scoreOf(std::numeric_limits<KSingle>::quiet_NaN()), 0);

  // One hidden unit that likes a feature.
  const auto nets = NetsThatSay(0);
  KFhogVector bright{};
  bright[5] = 1;
  nets->a.scales[5] = 2;
  nets->a.weights[7][5] = 1;
  nets->a.outputWeights[0][7] = 40;
  EXPECT_EQ(KEIrisConfidenceScore(bright, *nets), 84);   // 0.46 + tanh(1) / 2
  EXPECT_EQ(KEIrisConfidenceScore(features, *nets), 8);  // 0.46 - tanh(1) / 2
}

TEST(KEIrisDetectionConfidenceTest, BoxesOfAnySizeAreJudged) {
  KFloatImage image;
  K_OK(KFloatImageFromBytes(ImageOf(KDrawEye(1, 1)).image, &image));
  const auto nets = NetsThatSay(10);
  const auto judge = [&](const KRectF& box) {
    KEIrisQualityAttributes quality;
    KUInt8 confidence = 77;
    EXPECT_EQ(KEIrisDetectionConfidence(image, {}, box, *nets, &quality, &confidence), 0);
    return std::pair(int(confidence), quality.values[keqDetectionScore]);
  };
  for (const KSingle side : {5.0f, 20.0f, 26.0f, 40.0f, 200.0f, 1000.0f})
    EXPECT_EQ(judge({300, 200, side, side}), std::pair(71, 71.0f)) << side;
  for (const KRectF& box :
       {KRectF(-300, 200, 100, 100), KRectF(300.2f, 200, 1.5f, 100)})  // without a whole pixel
    EXPECT_EQ(judge(box), std::pair(0, -1.0f));
  for (KInt32 y = 0; y < 100; y++) std::fill_n(image.Row(y), 100, 0.0f);
  EXPECT_EQ(judge({20, 20, 50, 50}), std::pair(0, 0.0f));

  KFloatImage patch;
  K_OK(KEIrisEyePatch(image, {10, 20, 100, 33}, &patch));  // with margins of 10 and 3
  EXPECT_EQ(patch.width, 2 * 39 - 1);
  EXPECT_EQ(patch.height, 2 * 120 - 1);
  EXPECT_EQ(patch.Row(2 * 30)[2 * 8], image.Row(25)[30]);
}

TEST(KEIrisDetectionConfidenceTest, FewLightPixelsAreReflections) {
  const auto normalized = [](KInt32 lightSize) {
    KFloatImage patch, result;
    EXPECT_EQ(KFloatImageCreate(64, 64, &patch), 0);
    for (KInt32 y = 0; y < 64; y++)
      for (KInt32 x = 0; x < 64; x++) patch.Row(y)[x] = x < 32 ? 0.2f : 0.4f;
    for (KInt32 y = 30; y < 30 + lightSize; y++) std::fill_n(patch.Row(y) + 10, lightSize, 1.0f);
    EXPECT_EQ(KEIrisPatchNormalize(patch, &result), 0);
    return result;
  };
  const KFloatImage repaired = normalized(4), kept = normalized(8);
  EXPECT_LT(repaired.Row(32)[12], 0.7);
  EXPECT_GT(repaired.Row(10)[50], 0.9);
  EXPECT_GT(kept.Row(34)[14], 0.9);
  EXPECT_LT(kept.Row(10)[50], 0.4);
}
