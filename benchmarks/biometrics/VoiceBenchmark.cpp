// From three seconds of a voice to a record, and the comparison of two such records.

#include <benchmark/benchmark.h>

#include "biometrics/voices/KSExtraction.h"
#include "biometrics/voices/KSMatching.h"
#include "biometrics/voices/KSRobustVad.h"
#include "core/services/models/KDataFileManager.h"

namespace {

// Times voice extraction, speech detection and record comparison on an artificial sound. Buzz
// makes the sound by sending pulses through a resonance, Extract turns it into a record, and the
// benchmarks prepare such input before their loops. All lengths and frequencies are derived from
// this rate.
constexpr KInt32 sampleRate = 16000;

// A buzz whose pitch and colour change all the time.
KRef<KSoundBuffer> Buzz(KInt32 seconds = 3) {
  KRef<KSoundBuffer> sound;
  (void)KSoundBufferCreate(ksfMono16S, sampleRate, seconds * sampleRate, 0, sound.Out());
  double phase = 0, memory[2] = {};
  KInt32 i = 0;
  for (KInt16& value : sound->Values<KInt16>()) {
    // The centre of the resonance swings between 200 and 800 Hz. With the factors 1.96 and 0.96
    // below, its poles keep a radius of about 0.98, so each pulse rings and dies away.
    const double turn = std::cos(2 * 3.14159 * (500 + 300 * std::sin(i / 3000.)) / sampleRate);
    // The pitch swings between 110 and 150 Hz; at 130 Hz a period takes about 123 samples. The
    // index moves on here, after both sines have used it.
    phase += (130 + 20 * std::sin(i++ / 5000.)) / sampleRate;
    const double y = (phase >= 1 ? 9000 : 0) + 1.96 * turn * memory[0] - 0.96 * memory[1];
    // Subtracts 1 when a period is complete and keeps the remainder, so rounding to whole samples
    // does not shift the pitch. It must follow the pulse, which tests the same condition.
    phase -= phase >= 1;
    // Shifts the filter's memory by one sample: the last output becomes the one before last, and y
    // takes its place.
    memory[1] = std::exchange(memory[0], y);
    value = KInt16(y);
  }
  return sound;
}

// Passes the whole sound in one piece between Init and Finish, which share the state in run.
// Failure shows as an empty record, which the callers test.
KRef<KSRecord> Extract(HKSoundBuffer hSound) {
  KSParamsExtract params;
  params.extractTextIndependentFeatures = false;
  const KSParamsStream stream;
  KSExtractState run;
  KBoolean isComplete;
  KBiometricStatus status;
  KRef<KSRecord> record;
  (void)KSExtractInit(&params, &stream, &run, 0);
  (void)KSExtractProcessSound(&run, hSound, nullptr, &isComplete);
  (void)KSExtractFinish(&run, nullptr, nullptr, nullptr, &status, record.Out());
  return record;
}

void ExtractPhrase(benchmark::State& state) {
  const KRef<KSoundBuffer> sound = Buzz(KInt32(state.range(0)));
  for (auto _ : state)
    if (!Extract(sound)) state.SkipWithError("no phrase");
}
// The long sound has 4,640,000 samples against 48,000, which shows how the time grows with length.
BENCHMARK(ExtractPhrase)->ArgName("seconds")->Arg(3)->Arg(290)->Unit(benchmark::kMillisecond);

void FindSpeech(benchmark::State& state) {
  // Stays empty if the data file cannot be loaded; the loop tests for that.
  KRef<KSRobustVadModel> model;
  (void)KDataFileManagerLoadRecordW(u"voices/create-template/vad", 0x100, KSRobustVadModelLoad, KCoreModuleOf,
                                    model.Out());
  const KRef<KSoundBuffer> sound = Buzz();
  std::vector<KSingle> samples;
  // Brings the samples into the range from -1 to just below 1: -32768 becomes -1 and 16384 becomes
  // 0.5.
  for (const KInt16 value : sound->Values<KInt16>()) samples.push_back(value / 32768.f);
  for (auto _ : state) {
    // Finding no segment counts as failure too, so the buzz has to pass for speech.
    KListOf<KSSegment> segments;
    if (!model || KSRobustVadDetect(model, 0.1f, samples, 0, &segments) < 0 || segments.count == 0)
      state.SkipWithError("no speech");
  }
}
BENCHMARK(FindSpeech)->Unit(benchmark::kMillisecond);

void ComparePhrases(benchmark::State& state) {
  // Compared with itself, so both sides have the same length and content.
  const KRef<KSRecord> record = Extract(Buzz());
  KListOf<KInt32> scratch;
  KInt32 score;
  for (auto _ : state)
    if (!record || KSMatchRecords(record, record, &scratch, &score) < 0) state.SkipWithError("no record");
}
BENCHMARK(ComparePhrases)->Unit(benchmark::kMicrosecond);

}  // namespace
