#include "biometrics/voices/KSPhraseFeatures.h"

#include "biometrics/voices/KSLpcAnalyser.h"
#include "biometrics/voices/KSResampler.h"
#include "tests/biometrics/voices/Speech.h"

namespace {

std::vector<KDouble> Samples(HKSoundBuffer hSound) {
  const auto values = hSound->Values<KInt16>();
  return {values.begin(), values.end()};
}

}  // namespace

TEST(KSPhraseFeaturesTest, FramesKeepTheirShapeAtOtherRates) {
  std::vector<KInt16> frame(178);
  for (KInt32 i = 0; i < 178; i++) frame[KSizeType(i)] = KInt16(1000 * std::sin(i * 0.1));
  KSResampler resampler;
  KSingle floats[128];
  KDouble doubles[88];
  K_OK(resampler.Resample(frame.data(), 176, 128, floats));
  for (KInt32 i = 0; i < 128; i++)
    EXPECT_NEAR(floats[i], 1000 * std::sin((1 + i * 176. / 128) * 0.1), 2) << i;
  K_OK(resampler.Resample(frame.data(), 176, 88, doubles));  // every second one
  for (KInt32 i = 0; i < 88; i++) EXPECT_EQ(doubles[i], frame[KSizeType(2 + 2 * i)]);
}

// Noise through a known filter is predicted by it: the cepstrum follows from its weights.
TEST(KSPhraseFeaturesTest, CepstraTellTheFilter) {
  std::mt19937 random(1);
  std::vector<KDouble> samples(20000);
  for (KSizeType i = 2; i < samples.size(); i++)
    samples[i] = 1.2 * samples[i - 1] - 0.7 * samples[i - 2] + KDouble(random() % 2001) - 1000;
  KSLpcAnalyser analyser;
  KDouble cepstrum[KSLpcAnalyser::order];
  bool hasResult;
  K_OK(analyser.GetCepstrum(samples, cepstrum, &hasResult));
  ASSERT_TRUE(hasResult);
  EXPECT_NEAR(cepstrum[0], 1.2, 0.03);
  EXPECT_NEAR(cepstrum[1], -0.7 + 1.2 * 1.2 / 2, 0.03);
  analyser.warping = -1e-9;  // as good as none
  KDouble warped[KSLpcAnalyser::order];
  K_OK(analyser.GetCepstrum(samples, warped, &hasResult));
  for (KInt32 i = 0; i < KSLpcAnalyser::order; i++) EXPECT_NEAR(warped[i], cepstrum[i], 1e-6) << i;
  analyser.warping = 0;
  K_OK(analyser.GetCepstrum(std::vector<KDouble>(276), cepstrum, &hasResult));
  EXPECT_FALSE(hasResult);
  K_FAILS("-7 Attempted to execute operation that is not valid for the object",
          analyser.GetCepstrum(std::vector<KDouble>(24), cepstrum, &hasResult));
}

TEST(KSPhraseFeaturesTest, SettingsLimitTheFrames) {
  std::vector<KDouble> phrase = Samples(Speak({120}, "aieuao", 11025, 0, 0));
  KSParamsExtract params;
  KSBinaryFeatures features;
  bool hasEnough;
  K_OK(KSExtractPhraseFeatures(params, 11025, phrase, &features, &hasEnough));
  ASSERT_TRUE(hasEnough);
  EXPECT_NEAR(features.elementCount, 1.3 * 100, 15);
  EXPECT_EQ(features.elements.count, 2 * features.elementCount);
  for (const KInt32 most : {1, 50}) {
    params.maximalBinFrames = most;
    K_OK(KSExtractPhraseFeatures(params, 11025, phrase, &features, &hasEnough));
    EXPECT_EQ(features.elementCount, most);
  }
  phrase.resize(16 * 276 + 5);
  K_OK(KSExtractPhraseFeatures(params, 11025, phrase, &features, &hasEnough));
  EXPECT_FALSE(hasEnough);
}

TEST(KSPhraseFeaturesTest, SoundsThatRepeatHaveTheSameFeatures) {  // wherever in a long phrase they come
  constexpr KInt32 period = 11025, framesOfPeriod = 100, times = 20;
  const std::vector<KDouble> once = Samples(Speak({120}, "aieua", 11025, 0, 0));
  std::vector<KDouble> phrase(KSizeType(period * times));
  for (KSizeType i = 0; i < phrase.size(); i++) phrase[i] = once[i % period];
  KSBinaryFeatures features;
  bool hasEnough;
  K_OK(KSExtractPhraseFeatures({}, 11025, phrase, &features, &hasEnough));
  ASSERT_GT(features.elementCount, (times - 1) * framesOfPeriod);
  for (KInt32 i = 5 * framesOfPeriod; i < (times - 5) * framesOfPeriod; i++)
    ASSERT_EQ(features.elements[i], features.elements[i + framesOfPeriod]) << i;
}

TEST(KSPhraseFeaturesTest, AFewLoudMomentsAreNoPhrase) {
  std::mt19937 random(1);
  std::vector<KDouble> phrase(3 * 11025);
  for (KDouble& sample : phrase) sample = KDouble(random() % 201) / 1000 - 0.1;
  for (KSizeType i = 0; i < 1000; i++) phrase[16000 + i] *= 10000;
  KSParamsExtract params;
  KSBinaryFeatures features;
  bool hasEnough;
  K_OK(KSExtractPhraseFeatures(params, 11025, phrase, &features, &hasEnough));
  EXPECT_FALSE(hasEnough);
  params.maximalBinFrames = 5;  // fewer can be asked for
  K_OK(KSExtractPhraseFeatures(params, 11025, phrase, &features, &hasEnough));
  EXPECT_TRUE(hasEnough);
  EXPECT_EQ(features.elementCount, 5);
}
