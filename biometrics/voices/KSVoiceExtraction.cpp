/*
 * Runs the phrase extraction over the sound of a voice sample and stores the outcome as attributes
 * of that sample. KSExtractVoice gets the sound and owns the order of changes; Extract feeds the
 * whole sound to one extraction state, through init, process and finish, and copies the results
 * over.
 */
#include "biometrics/voices/KSVoiceExtraction.h"

#include "biometrics/voices/KSExtraction.h"

static KResult Extract(HKSoundBuffer hSound, const KSParamsExtract* pParamsExtract,
                       const KSParamsStream* pParamsStream, HKSAttributes hAttributes) {
  KSExtractState run;
  KBoolean isVoiceDetected, isComplete;
  KDouble soundLevel;
  KTimeSpan start, duration;
  KBiometricStatus status;
  KRef<KSRecord> record;
  K_TRY(KSoundBufferGetSoundLevel(hSound, &soundLevel));
  K_TRY(KSExtractInit(pParamsExtract, pParamsStream, &run, hAttributes->phraseId));
  K_TRY(KSExtractProcessSound(&run, hSound, &isVoiceDetected, &isComplete));
  K_TRY(KSExtractFinish(&run, &start, &duration, nullptr, &status, record.Out()));
  K_TRY(KSAttributesSetSoundLevel(hAttributes, soundLevel));
  const bool hasPhrase = duration > KTimeSpan();  // even if most of the sound is a pause
  K_TRY(KSAttributesSetIsVoiceDetected(hAttributes, isVoiceDetected || hasPhrase));
  K_TRY(KSAttributesSetVoiceStart(hAttributes, start));
  K_TRY(KSAttributesSetVoiceDuration(hAttributes, duration));
  K_TRY(KSAttributesAttachTemplate(hAttributes, record));
  // The record can be null when no template came out of the sound; then only detection is noted as
  // done.
  K_TRY(KBiometricAttributesAddOperations(
      hAttributes, record ? KBiometricOperations::Detect | KBiometricOperations::CreateTemplate
                          : KBiometricOperations::Detect));
  return KBiometricAttributesSetStatus(hAttributes, status);
}

KResult KSExtractVoice(HKVoice hVoice, const KSParamsExtract* pParamsExtract,
                       const KSParamsStream* pParamsStream) {
  K_NOT_NULL(hVoice);
  KRef<KSoundBuffer> sound = hVoice->soundBuffer.Get();
  if (!sound) {
    // The new buffer is kept in the sample, so a later call finds it there.
    K_TRY(KVoiceCreateSampleSoundBuffer(hVoice, nullptr, sound.Out()));
    if (!sound) return 0;
    K_TRY(KVoiceSetSoundBuffer(hVoice, sound));
  }
  KRef<KSAttributes> attributes;
  K_TRY(KSAttributesCreate(hVoice->phraseId, attributes.Out()));
  K_TRY(Extract(sound, pParamsExtract, pParamsStream, attributes));
  // The old objects go only after the extraction has succeeded; an error before this leaves them
  // in the sample.
  K_TRY(KVoiceClearObjects(hVoice));
  K_TRY(KVoiceAddObject(hVoice, attributes));
  return KBiometricSetStatus(hVoice, attributes->status);
}
