#include "biometrics/voices/KSRobustVad.h"

#include "biometrics/voices/KSPitchCandidates.h"
#include "biometrics/voices/KSPitchTrack.h"
#include "biometrics/voices/KSSpeechDecisions.h"
#include "core/services/models/KDataFileManager.h"
#include "core/services/streams/KMemoryStream.h"
#include "tests/biometrics/voices/Speech.h"
#include "tests/core/services/models/KTestDataFile.h"

namespace {

constexpr const KWChar* modelId = u"voices/create-template/vad";

using Samples = std::vector<KSingle>;

KRef<KSRobustVadModel> Model() {
  KRef<KSRobustVadModel> model;
  EXPECT_PRED_FORMAT1(KTestSucceeded, KDataFileManagerLoadRecordW(modelId, 0x100, KSRobustVadModelLoad,
                                                                  KCoreModuleOf, model.Out()));
  return model;
}

void Add(Samples& samples, HKSoundBuffer hSound, double loudness = 1) {
  for (const KInt16 value : hSound->Values<KInt16>()) samples.push_back(KSingle(value * loudness / 32768));
}

std::vector<std::pair<double, double>> FindSpeech(const Samples& samples, KInt32 offset = 0) {
  KListOf<KSSegment> segments;
  EXPECT_PRED_FORMAT1(KTestSucceeded, KSRobustVadDetect(Model(), 0.1f, samples, offset, &segments));
  std::vector<std::pair<double, double>> seconds;
  for (const KSSegment& segment : segments) seconds.emplace_back(segment.start / 100., segment.end / 100.);
  return seconds;
}

}  // namespace

TEST(KSRobustVadTest, FindsSpeechBetweenSilenceAndHiss) {
  const KRef<KSoundBuffer> phrase = Speak({120}, "aieuaoire", 8000, 0, 0);  // 2 seconds
  Samples samples;
  Add(samples, Noise(2, 1), 0.01);
  Add(samples, phrase);
  Add(samples, Noise(2, 2), 0.01);
  Add(samples, Noise(2, 3));
  Add(samples, Noise(2, 4), 0.01);
  Add(samples, phrase);
  Add(samples, Noise(2, 5), 0.01);
  const auto segments = FindSpeech(samples);
  ASSERT_EQ(segments.size(), 2);
  for (const int i : {0, 1}) {
    EXPECT_NEAR(segments[KSizeType(i)].first, 2 + 8 * i, 0.3);
    EXPECT_NEAR(segments[KSizeType(i)].second, 4 + 8 * i, 0.3);
  }
  const auto later = FindSpeech(samples, 3000);
  ASSERT_EQ(later.size(), 2);
  EXPECT_NEAR(later[0].first, segments[0].first + 30, 1e-9);
}

TEST(KSRobustVadTest, FindsSpeechInDigitalSilence) {
  Samples samples(16000);
  Add(samples, Speak({120}, "aieuaoire", 8000, 0, 0));  // 2 seconds
  samples.resize(48000);
  const auto segments = FindSpeech(samples);
  ASSERT_FALSE(segments.empty());
  EXPECT_NEAR(segments.front().first, 2, 0.3);
  EXPECT_NEAR(segments.back().second, 4, 0.3);
}

TEST(KSRobustVadTest, TonesAreNoVoice) {
  constexpr KInt32 frameCount = 200, start = 100, reach = 60;
  for (const KInt32 length : {8, 9}) {
    KSFrameFlags voiced, blocks;
    K_OK(voiced.SetCount(frameCount));
    std::fill_n(&voiced[start], length, 1);
    K_OK(KSDetectPitchBlocks(voiced, Samples(frameCount, 200), &blocks));
    ASSERT_EQ(blocks.count, frameCount);
    for (KInt32 i = 0; i < frameCount; i++) {
      const bool isNear = i >= start - reach && i < start + length + reach, isTone = length == 9 && voiced[i];
      EXPECT_EQ(blocks[i], isNear && !isTone) << length << " " << i;
    }
  }
}

TEST(KSRobustVadTest, FindsNothingInWhatIsNoSpeech) {
  Samples noise, tone;
  Add(noise, Noise(3, 1));
  for (int i = 0; i < 24000; i++)
    tone.push_back(KSingle(0.3 * std::sin(2 * std::numbers::pi * 200 * i / 8000)));
  for (const Samples& samples : {Samples(24000), Samples(24000, 0.5f), noise, tone, Samples(8), Samples(724),
                                 Samples(725), Samples(1000, 1e-30f)})
    EXPECT_TRUE(FindSpeech(samples).empty()) << samples.size();
}

TEST(KSRobustVadTest, TracksThePitch) {
  for (const double pitch : {110., 205.}) {
    Samples samples(4000);
    KListOf<KSPitchFrame> track;
    Add(samples, Speak({pitch}, "aeoa", 8000, 0, 0.5));
    K_OK(KSTrackPitch(Model(), samples, &track));
    int voicedCount = 0;
    for (const KSPitchFrame& frame : track)
      if (frame.voicing > 0.5) {
        voicedCount++;
        EXPECT_NEAR(frame.pitch, pitch, 0.2 * pitch);
      }
    EXPECT_GT(voicedCount, 50);
    EXPECT_LT(voicedCount, 110);
  }
}

TEST(KSRobustVadTest, ClosePeaksLoseToHigherOnes) {
  const struct {
    std::vector<std::pair<KSizeType, KSingle>> values;
    std::vector<KInt32> positions;
  } table[] = {
      {{}, {}},
      {{{0, 5}, {59, 5}}, {}},                       // the ends are none
      {{{10, 1}, {24, 2}}, {24}},                    //
      {{{10, 1}, {25, 2}}, {10, 25}},                //
      {{{10, 1}, {20, 1}}, {10}},                    //
      {{{10, 1}, {11, 1}, {12, 1}, {13, 1}}, {11}},  // a level one
      {{{10, 1}, {20, 2}, {30, 3}, {40, 1}}, {30}},  //
      {{{10, 2}, {20, 1}, {30, 3}, {40, 1}, {50, 2}}, {10, 30, 50}},
  };
  for (const auto& [values, positions] : table) {
    Samples samples(60);
    for (const auto& [position, value] : values) samples[position] = value;
    KListOf<KSPeak> peaks;
    K_OK(KSFindPeaks(samples, &peaks));
    std::vector<KInt32> found;
    for (const KSPeak& peak : peaks) found.push_back(peak.position);
    EXPECT_EQ(found, positions);
  }
}

TEST(KSRobustVadTest, RefusesDamagedModels) {
  constexpr KSizeType firstLogBin = 24 + 3 * 4 * 801;
  KRef<KBuffer> record;
  K_OK(KDataFileManagerLoadRecordW(modelId, 0x100, KTestReadModel, KCoreModuleOf, record.Out()));
  const auto stored = KBufferBytes(record);
  const Bytes payload(stored.begin(), stored.end());
  ASSERT_GT(payload.size(), firstLogBin);
  const auto load = [&](const Bytes& bytes, KUInt32 size) {
    KRef<KMemoryStream> stream;
    KRef<KBinaryReader> reader;
    KRef<KSRobustVadModel> model;
    K_TRY(KMemoryStreamCreateFromMemory(const_cast<KUInt8*>(bytes.data()), bytes.size(), KFileAccess::Read,
                                        false, stream.Out()));
    K_TRY(KBinaryReaderCreate(stream, KByteOrder::LittleEndian, reader.Out()));
    return KSRobustVadModelLoad(reader, size, model.Out());
  };
  const KUInt32 size = KUInt32(payload.size());
  K_OK(load(payload, size));
  K_FAILS("-29 File or stream format is invalid", load(payload, size - 1));
  K_FAILS("-29 File or stream format is invalid", load(payload, 3));
  K_FAILS("-15 Unexpected end of stream", load(Bytes(payload.begin(), payload.end() - 1), size));
  for (const KSizeType place : {KSizeType(0), KSizeType(4), KSizeType(8), KSizeType(13), KSizeType(18),
                                KSizeType(23), firstLogBin + 3, firstLogBin + 4 * 801 + 1}) {
    Bytes damaged = payload;
    damaged[place] ^= 0x80;
    K_FAILS("-29 File or stream format is invalid", load(damaged, size));
  }
}
