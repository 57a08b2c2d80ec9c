#include "biometrics/voices/KSPhraseDetector.h"

#include "biometrics/model/KBiometricTypes.h"
#include "tests/biometrics/voices/Speech.h"

namespace {

// Feeds whole frames until the phrase ends; whether there is one.
bool Detect(KSPhraseDetector& detector, HKSoundBuffer hSound, const KSParamsStream& params = {}) {
  EXPECT_PRED_FORMAT1(KTestSucceeded, detector.Init(params));
  const std::vector<KInt16> samples = ValuesOf<KInt16>(hSound);
  const KSizeType length = KSizeType(params.frameSampleCount);
  bool isFound = false;
  for (KSizeType at = 0; at + length <= samples.size() && !isFound; at += length) {
    const std::vector<KSingle> frame(samples.begin() + KSSizeType(at),
                                     samples.begin() + KSSizeType(at + length));
    EXPECT_PRED_FORMAT1(KTestSucceeded, detector.Process(frame, &isFound));
  }
  EXPECT_PRED_FORMAT1(KTestSucceeded, detector.Finish(&isFound));
  return isFound;
}

}  // namespace

TEST(KSPhraseDetectorTest, FindsSpeechBetweenSilences) {
  for (const Voice& voice : {Voice{90}, {120, 1.05}, {210, 1.15}, {330, 1.3}}) {
    KSPhraseDetector detector;
    ASSERT_TRUE(Detect(detector, Speak(voice, "aieuaoire", 8000, 1.5, 3))) << voice.pitch;
    EXPECT_NEAR(KDouble(detector.phraseStart) / 8000, 1.5, 0.5) << voice.pitch;
    EXPECT_NEAR(KDouble(detector.phraseEnd) / 8000, 1.5 + 9 * 0.22, 0.5) << voice.pitch;
    EXPECT_LE(detector.quality, 100);
    EXPECT_GT(detector.quality, 30);
  }
}

TEST(KSPhraseDetectorTest, FindsNothingWhereNobodySpeaks) {
  KSPhraseDetector detector;
  EXPECT_FALSE(Detect(detector, Noise(5, 1)));
  EXPECT_FALSE(Detect(detector, SoundOf(ksfMono16S, std::vector<KInt16>(40000))));
  EXPECT_EQ(detector.quality, kbqUnknown);
  EXPECT_FALSE(Detect(detector, Speak({120}, "ai", 8000, 0.5, 3)));  // too short
}

TEST(KSPhraseDetectorTest, LongPhrasesEndAtTheLimit) {
  KSParamsStream params;
  params.maximalPhraseDuration = 1500;
  KSPhraseDetector detector;
  ASSERT_TRUE(Detect(detector, Speak({120}, "aieuaoireaieuaoire", 8000, 0.5), params));
  EXPECT_NEAR(KDouble(detector.position) / 8000, 0.5 + 1.5, 0.3);
  params = {};
  params.pitchHzMin = 200;  // whose second choice may lie beyond the longest period
  EXPECT_TRUE(Detect(detector, Speak({330, 1.3}, "aieuaoire", 8000, 0.5), params));
}

TEST(KSPhraseDetectorTest, PulsesHaveTheirPeriod) {
  KSPeriodDetector spectral, plain;
  K_OK(spectral.Init(8, 128, 8000, 60, 400, true, 1));
  K_OK(plain.Init(8, 128, 8000, 60, 400, false, 1));
  std::vector<KSingle> frame(128);
  K_FAILS("-7 Attempted to execute operation that is not valid for the object",
          plain.Process(std::span(frame).first(127)));
  for (KInt32 i = 0; i < 40 * 128; i++) {
    frame[KSizeType(i % 128)] = i % 40 == 0 ? 5000 : -100;
    if (i % 128 < 127) continue;
    K_OK(spectral.Process(frame));
    K_OK(plain.Process(frame));
  }
  EXPECT_EQ(spectral.best.median, 40);
  EXPECT_NEAR(spectral.best.position, 21. / 113, 1e-6);
  EXPECT_GT(spectral.strength, 0.9);
  EXPECT_NEAR(1024 / spectral.pitch.pitchBin, 40, 0.5);
}

TEST(KSPhraseDetectorTest, SmoothsWithARaisedCosine) {
  KSHannSmoother smoother;
  K_OK(smoother.Init(2));
  const KDouble expected[] = {0, 0.25, 0.5, 0.25, 0, 0};
  for (KInt32 i = 0; i < 6; i++) EXPECT_NEAR(smoother.Process(i == 0), expected[i], 1e-15);
}
