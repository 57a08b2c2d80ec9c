#include "biometrics/samples/KVoice.h"

#include "media/capture/KSoundBufferSources.h"

namespace {

constexpr KMethod constructors[] = {KMethodOf<KVoiceCreate>(u"KVoiceCreate")};
constexpr KMember properties[] = {
    KPropertyOf<KVoiceGetSoundBuffer, KVoiceSetSoundBuffer>(u"SoundBuffer"),
    KPropertyOf<KVoiceGetPhraseId, KVoiceSetPhraseId>(u"PhraseId"),
};
constexpr KCollectionMember collections[] = {K_SAMPLE_OBJECTS_OF(KVoice)};

KResult ReadBuffer(HKBuffer hBuffer, HKObject* phSound) {
  HKSoundBuffer hSound;
  K_TRY(KSoundBufferCreateFromMemory(hBuffer, 0, nullptr, &hSound));
  *phSound = hSound;
  return 0;
}

KResult ReadFile(const KText& fileName, HKObject* phSound) {
  HKSoundBuffer hSound;
  K_TRY(KSoundBufferCreateFromFile(fileName, 0, &hSound));
  *phSound = hSound;
  return 0;
}

constexpr KSampleSource sounds{ReadBuffer, ReadFile, false};

}  // namespace

K_OBJECT_TYPE(KVoice, KBiometric, .constructors = constructors, .properties = properties,
              .collections = collections, .ownerTypeOf = KSubjectTypeOf)
K_SAMPLE_OBJECTS(KVoice, hVoice, KSAttributes)

KResult KVoice::DropContent() { return KVoiceSetSoundBuffer(this, nullptr); }

KResult KVoiceCreate(HKVoice* phVoice) {
  K_NOT_NULL(phVoice);
  return KCreate(phVoice);
}

KResult KVoiceGetSoundBuffer(HKVoice hVoice, HKSoundBuffer* phValue) { K_GET(hVoice, soundBuffer, phValue); }
KResult KVoiceGetPhraseId(HKVoice hVoice, KInt32* pValue) { K_GET(hVoice, phraseId, pValue); }

KResult KVoiceSetSoundBuffer(HKVoice hVoice, HKSoundBuffer hSoundBuffer) {
  K_NOT_NULL(hVoice);
  return KBiometricSetContent(hVoice, hVoice->soundBuffer, hSoundBuffer, u"SoundBuffer");
}

KResult KVoiceSetPhraseId(HKVoice hVoice, KInt32 value) {
  K_NOT_NULL(hVoice);
  KResult result = KSet(hVoice, hVoice->phraseId, value, u"PhraseId");
  if (hVoice->isUpdating) return result;
  KListOf<KRef<KBiometricAttributes>> objects;
  KKeepFirst(result, KBiometricCopyObjects(hVoice, &objects));
  if (objects.count == 1)
    KKeepFirst(result, KSAttributesSetPhraseIdInternal(KSAttributesOf(objects[0]), value));
  return result;
}

KResult KVoiceCreateSampleSoundBuffer(HKVoice hVoice, KBiometricStatus* pStatus,
                                      HKSoundBuffer* phSoundBuffer) {
  K_NOT_NULL(hVoice);
  K_NOT_NULL(phSoundBuffer);
  HKObject hSound;
  K_TRY(KBiometricReadSource(hVoice, sounds, pStatus, &hSound));
  *phSoundBuffer = static_cast<HKSoundBuffer>(hSound);
  return 0;
}
