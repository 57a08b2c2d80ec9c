#include "biometrics/voices/KSSpeakerSound.h"

#include <cmath>
#include <numbers>
#include <vector>

#include "tests/KTest.h"

namespace {

double LossAt(const KSBandPass& filter, double frequency, double sampleRate) {  // decibels, of a long tone
  std::vector<KDouble> samples(KSizeType(2 * sampleRate));
  for (KSizeType i = 0; i < samples.size(); i++)
    samples[i] = std::cos(2 * std::numbers::pi * frequency * double(i) / sampleRate);
  filter.Filter(samples);
  double power = 0;
  for (KSizeType i = samples.size() / 2; i < samples.size(); i++) power += samples[i] * samples[i];
  return -10 * std::log10(2 * power / (double(samples.size()) / 2));
}

}  // namespace

TEST(KSSpeakerSoundTest, FiltersLetSpeechPass) {
  const struct {
    KInt32 sampleRate;
    double gain, loss100, loss2000, loss3000;
  } cases[] = {{8000, 0.810062830577062, 14, 0, 0},       {11025, 0.068148731363829, 13.5, 0, 2.7},
               {16000, 0.011986690615203, 13, 0.1, 15},   {22050, 0.004714811818835, 13, 0.3, 19.5},
               {32000, 0.00230892365429, 12, 0.6, 22},    {44100, 0.001306646771974563, 21, 6.3, 30},
               {48000, 0.001181252336105486, 21, 6.5, 30}};
  for (const auto& c : cases) {
    KSBandPass filter;
    K_OK(filter.Init(c.sampleRate));
    EXPECT_NEAR(filter.sections[0].b0 / c.gain, 1, 1e-11) << c.sampleRate;
    EXPECT_NEAR(LossAt(filter, 100, c.sampleRate), c.loss100, 1) << c.sampleRate;
    EXPECT_NEAR(LossAt(filter, 1000, c.sampleRate), 0, 0.1) << c.sampleRate;
    EXPECT_NEAR(LossAt(filter, 2000, c.sampleRate), c.loss2000, 0.1) << c.sampleRate;
    EXPECT_NEAR(LossAt(filter, 3000, c.sampleRate), c.loss3000, 0.6) << c.sampleRate;
  }
  K_FAILS("-12 Unsupported sampling frequency", KSBandPass().Init(5000));
}

TEST(KSSpeakerSoundTest, TonesKeepTheirFrequency) {
  for (const KInt32 sampleRate : {8000, 22050, 48000}) {
    std::vector<KInt16> samples(sampleRate);
    for (KSizeType i = 0; i < samples.size(); i++)
      samples[i] = KInt16(std::lround(10000 * std::sin(2 * std::numbers::pi * 500 * double(i) / sampleRate)));
    KListOf<KSingle> sound;
    K_OK(KSGetSpeakerSound(sampleRate, samples, &sound));
    ASSERT_EQ(sound.count, 8000);
    double sine = 0, cosine = 0;
    for (KInt32 i = 4000; i < 7200; i++) {
      sine += sound[i] * std::sin(2 * std::numbers::pi * i / 16);
      cosine += sound[i] * std::cos(2 * std::numbers::pi * i / 16);
    }
    EXPECT_NEAR(std::hypot(sine, cosine) / 1600, 10000 / 32768., 0.005) << sampleRate;
  }
}
