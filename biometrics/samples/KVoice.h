// The sound of a spoken phrase, with what was found in it.

#pragma once

#include "biometrics/samples/KSAttributes.h"
#include "media/sound/KSoundBuffer.h"

struct KVoice final : KBiometric {
  KSharedRef<KSoundBuffer> soundBuffer;
  KInt32 phraseId = 0;

  KVoice() { biometricType = KBiometricType::Voice; }
  KResult DropContent() override;
};
using HKVoice = KVoice*;
K_DECLARE_TYPE(KVoice);

KResult KVoiceCreate(HKVoice* phVoice);

// What was found in the old sound goes, unless more samples follow or the sample is updating.
KResult KVoiceGetSoundBuffer(HKVoice hVoice, HKSoundBuffer* phValue);
KResult KVoiceSetSoundBuffer(HKVoice hVoice, HKSoundBuffer hSoundBuffer);

KResult KVoiceGetPhraseId(HKVoice hVoice, KInt32* pValue);
KResult KVoiceSetPhraseId(HKVoice hVoice, KInt32 value);  // an object that is alone follows

// The sound in the sample's buffer or file. The sample's status says why there is none.
KResult KVoiceCreateSampleSoundBuffer(HKVoice hVoice, KBiometricStatus* pStatus,
                                      HKSoundBuffer* phSoundBuffer);

K_DECLARE_SAMPLE_OBJECTS(KVoice, hVoice, KSAttributes);
