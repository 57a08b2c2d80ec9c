#include "biometrics/voices/KSVoiceExtraction.h"

#include "core/services/streams/KObjectSaving.h"
#include "tests/biometrics/voices/Speech.h"

TEST(KSVoiceExtractionTest, MakesTheTemplateOfASample) {
  KSParamsExtract params;
  params.extractTextIndependentFeatures = false;
  const KSParamsStream stream;
  KRef<KVoice> voice;
  KRef<KBuffer> file;
  KRef<KSAttributes> attributes;
  K_OK(KVoiceCreate(voice.Out()));
  K_OK(KVoiceSetPhraseId(voice, 12));
  K_OK(KSExtractVoice(voice, &params, &stream));
  EXPECT_EQ(voice->status, KBiometricStatus::SourceMissing);

  K_OK(KObjectSaveToMemoryN(Speak({120}, "aieuaoire"), 0, file.Out()));
  K_OK(KBiometricSetSampleBuffer(voice, file));
  K_OK(KSExtractVoice(voice, &params, &stream));
  EXPECT_EQ(voice->status, KBiometricStatus::Ok);
  K_OK(KVoiceGetObject(voice, 0, attributes.Out()));
  EXPECT_TRUE(attributes->isVoiceDetected);
  EXPECT_GT(attributes->soundLevel, 0.05);
  EXPECT_GT(attributes->voiceDuration, KTimeSpan(KTicksPerSecond));
  EXPECT_EQ(attributes->quality, attributes->record->quality);
  EXPECT_EQ(attributes->record->phraseId, 12);

  K_OK(KVoiceSetSoundBuffer(voice, SoundOf(ksfMono16S, std::vector<KInt16>(30000))));
  K_OK(KSExtractVoice(voice, &params, &stream));
  EXPECT_EQ(voice->status, KBiometricStatus::TooFewFeatures);
  K_OK(KVoiceGetObject(voice, 0, attributes.Out()));
  EXPECT_EQ(voice->objects.count, 1);
  EXPECT_FALSE(attributes->isVoiceDetected);
  EXPECT_EQ(attributes->record, nullptr);
}

TEST(KSVoiceExtractionTest, HearsAPhraseBeforeALongPause) {
  KSParamsExtract params;
  params.extractTextIndependentFeatures = false;
  KSParamsStream stream;
  stream.maximalPauseDuration = 5000;
  KRef<KVoice> voice;
  KRef<KSAttributes> attributes;
  K_OK(KVoiceCreate(voice.Out()));
  K_OK(KVoiceSetSoundBuffer(voice, Speak({120}, "aieuaoire", 16000, 0.3, 4.5)));
  K_OK(KSExtractVoice(voice, &params, &stream));
  K_OK(KVoiceGetObject(voice, 0, attributes.Out()));
  EXPECT_EQ(attributes->status, KBiometricStatus::Ok);
  EXPECT_TRUE(attributes->isVoiceDetected);
}
