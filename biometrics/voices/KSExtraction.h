// From the sound of a spoken phrase to its record, while the sound arrives:
//
//   KSExtractState run;
//   K_TRY(KSExtractInit(&paramsExtract, &paramsStream, &run, phraseId));
//   while (!isComplete && there is more) K_TRY(KSExtractProcessSound(&run, sound, nullptr, &isComplete));
//   K_TRY(KSExtractFinish(&run, nullptr, nullptr, nullptr, &status, record.Out()));
//
// How the sound is cut into buffers changes nothing.

#pragma once

#include "biometrics/model/KSRecord.h"
#include "biometrics/voices/KSPhraseDetector.h"
#include "biometrics/voices/KSResampler.h"
#include "core/object/KTimeSpan.h"
#include "media/sound/KSoundBuffer.h"

struct KSExtractState {  // a run
  KSParamsExtract paramsExtract;
  KSParamsStream paramsStream;
  KInt32 phraseId = 0;
  bool isInitialised = false, isComplete = false;

  KInt32 sampleRate = 0;    // of the sound
  KInt64 sampleCount = 0;   // taken so far
  KListOf<KInt16> pending;  // what makes no frame yet, behind the end of the last one
  KInt32 frameCount = 0;
  KListOf<KDouble> phrase;   // all frames at the rate of extraction
  KListOf<KInt16> sound;     // and as they came, for the models of speakers
  KRef<KSoundBuffer> voice;  // all sound, as it came
  KSPhraseDetector detector;
  KSResampler resampler;
};

KResult KSExtractInit(const KSParamsExtract* pParamsExtract, const KSParamsStream* pParamsStream,
                      KSExtractState* pExtract, KInt32 phraseId);
// Once the phrase is complete, no more sound is taken. pIsVoiceDetected may be NULL.
KResult KSExtractProcessSound(KSExtractState* pExtract, HKSoundBuffer hSoundBuffer,
                              KBoolean* pIsVoiceDetected, KBoolean* pIsComplete);
// The first three results may be NULL. Without a phrase, or with too little of one, there is no record, and
// the status says so. The state can be used again.
KResult KSExtractFinish(KSExtractState* pExtract, KTimeSpan* pVoiceStart, KTimeSpan* pVoiceDuration,
                        HKSoundBuffer* phVoiceSound, KBiometricStatus* pStatus, HKSRecord* phRecord);

// Ends a run wherever it stands. Whoever leaves the state to its end needs no call.
KResult KSExtractFree(KSExtractState* pExtract);

KResult KSoundBufferGetSoundLevel(HKSoundBuffer hSoundBuffer, KDouble* pSoundLevel);  // 0 to 1
