// Speech for tests: pulses through three resonators, as the glottis and the mouth make vowels.

#pragma once

#include <cmath>
#include <numbers>
#include <random>
#include <string_view>

#include "tests/media/sound/Sounds.h"

struct Voice {
  double pitch;      // Hz
  double mouth = 1;  // the resonances of a smaller one are higher
  double speed = 1;
};

inline void Resonate(std::vector<double>& samples, KSizeType start, KSizeType count, double frequency,
                     double width, double rate, double (&memory)[2]) {
  const double r = std::exp(-std::numbers::pi * width / rate),
               a = 2 * r * std::cos(2 * std::numbers::pi * frequency / rate);
  for (KSizeType i = start; i < start + count; i++) {
    const double y = samples[i] * (1 - r) + a * memory[0] - r * r * memory[1];
    memory[1] = std::exchange(memory[0], y);
    samples[i] = y;
  }
}

// A syllable for each letter, between seconds of silence.
inline KRef<KSoundBuffer> Speak(const Voice& voice, std::string_view vowels, KInt32 sampleRate = 16000,
                                double before = 0.8, double after = 2.5) {
  struct Vowel {
    char letter;
    double resonances[3];
  };
  constexpr Vowel table[] = {{'a', {730, 1090, 2440}}, {'e', {530, 1840, 2480}}, {'i', {270, 2290, 3010}},
                             {'o', {570, 840, 2410}},  {'u', {300, 870, 2240}},  {'r', {490, 1350, 1690}}};
  const double rate = sampleRate;
  const KSizeType length = KSizeType(0.22 * rate / voice.speed), start = KSizeType(before * rate);
  std::vector<double> samples(start + length * vowels.size() + KSizeType(after * rate));
  double phase = 0, memory[3][2] = {};
  for (KSizeType k = 0; k < vowels.size(); k++) {
    const KSizeType at = start + k * length;
    for (KSizeType i = 0; i < length; i++) {
      const double place = double(i) / double(length), loudness = std::sin(std::numbers::pi * place);
      phase += voice.pitch * (1.1 - 0.2 * double(k) / double(vowels.size()) + 0.05 * place) / rate;
      if (phase >= 1) samples[at + i] = 0.2 + loudness;
      phase -= std::floor(phase);
    }
    const Vowel& vowel = *std::ranges::find(table, vowels[k], &Vowel::letter);
    for (int n = 0; n < 3; n++)
      Resonate(samples, at, length, vowel.resonances[n] * voice.mouth, 60 + 40 * n, rate, memory[n]);
  }
  const double peak = std::abs(*std::ranges::max_element(samples, {}, [](double x) { return std::abs(x); }));
  std::vector<KInt16> values;
  for (const double sample : samples) values.push_back(KInt16(std::lround(12000 * sample / peak)));
  return SoundOf(ksfMono16S, values, sampleRate);
}

inline KRef<KSoundBuffer> Noise(double seconds, KUInt32 seed, KInt32 sampleRate = 8000) {
  std::mt19937 random(seed);
  std::vector<KInt16> values(KSizeType(seconds * sampleRate));
  for (KInt16& value : values) value = KInt16(KInt32(random() % 4001) - 2000);
  return SoundOf(ksfMono16S, values, sampleRate);
}
