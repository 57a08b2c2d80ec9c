#include "biometrics/samples/KVoice.h"

#include "core/services/streams/KObjectSaving.h"
#include "tests/biometrics/model/VoiceRecords.h"
#include "tests/biometrics/samples/Samples.h"

namespace {

KRef<KVoice> NewVoice(KInt32 objectCount) {
  KRef<KVoice> voice;
  EXPECT_EQ(KVoiceCreate(voice.Out()), 0);
  for (KInt32 i = 0; i < objectCount; i++) {
    KRef<KSAttributes> attributes;
    EXPECT_EQ(KSAttributesCreateEx(attributes.Out()), 0);
    EXPECT_EQ(KVoiceAddObject(voice, attributes), 0);
  }
  return voice;
}

KInt32 PhraseIdOf(HKVoice hVoice, KInt32 index) {
  KRef<KSAttributes> object;
  EXPECT_EQ(KVoiceGetObject(hVoice, index, object.Out()), 0);
  return object->phraseId;
}

KRef<KSoundBuffer> NewSound() {
  KRef<KSoundBuffer> sound;
  EXPECT_EQ(KSoundBufferCreate(ksfMono16S, 8000, 5, 0, sound.Out()), 0);
  return sound;
}

}  // namespace

TEST(KVoiceTest, FindingsGoWithTheSound) {
  const KRef<KVoice> voice = NewVoice(1);
  K_OK(KBiometricSetHasMoreSamples(voice, true));
  K_OK(KVoiceSetSoundBuffer(voice, NewSound()));
  EXPECT_EQ(voice->objects.count, 1);
  K_OK(KBiometricSetHasMoreSamples(voice, false));
  K_OK(KBiometricSetStatus(voice, KBiometricStatus::Ok));
  K_OK(KVoiceSetSoundBuffer(voice, NewSound()));
  EXPECT_EQ(voice->objects.count, 0);
  EXPECT_EQ(voice->status, KBiometricStatus::None);
}

TEST(KVoiceTest, AChildLosesItsSoundAndItsSubject) {
  const KRef<KVoice> voice = NewVoice(1), child = NewVoice(0);
  KRef<KSubject> subject;
  K_OK(KSubjectCreate(subject.Out()));
  for (HKVoice sample : {HKVoice(voice), HKVoice(child)}) K_OK(KSubjectAddBiometric(subject, sample));
  K_OK(KVoiceSetSoundBuffer(child, NewSound()));
  K_OK(KBiometricAttributesSetChild(voice->objects[0], child, true));
  K_OK(KVoiceClearObjects(voice));
  EXPECT_EQ(child->soundBuffer.Get(), nullptr);
  EXPECT_EQ(subject->biometrics.count, 1);
}

TEST(KVoiceTest, AnObjectThatIsAloneHasThePhrase) {
  const KRef<KVoice> one = NewVoice(1), two = NewVoice(2);
  for (HKVoice voice : {HKVoice(one), HKVoice(two)}) K_OK(KVoiceSetPhraseId(voice, 7));
  EXPECT_EQ(PhraseIdOf(one, 0), 7);
  EXPECT_EQ(PhraseIdOf(two, 0) + PhraseIdOf(two, 1), 0);
}

TEST(KVoiceTest, ReadsItsSoundFromBuffersAndFiles) {
  const KRef<KVoice> voice = NewVoice(0);
  const auto read = [&] {
    KBiometricStatus status;
    KRef<KSoundBuffer> sound;
    EXPECT_PRED_FORMAT1(KTestSucceeded, KVoiceCreateSampleSoundBuffer(voice, &status, sound.Out()));
    EXPECT_EQ(voice->status, status);
    EXPECT_EQ(sound != nullptr, status == KBiometricStatus::Ok);
    return KInt32(status);
  };
  EXPECT_EQ(read(), 9);
  K_OK(KBiometricSetFileName(voice, testing::TempDir() + "no such.wav"));
  EXPECT_EQ(read(), 501);
  KRef<KBuffer> file;
  K_OK(KObjectSaveToMemoryN(NewSound(), 0, file.Out()));
  K_OK(KBiometricSetSampleBuffer(voice, file));
  EXPECT_EQ(read(), 1);
  static_cast<KUInt8*>(file->ptr)[0] = 'X';
  EXPECT_EQ(read(), 996);
  KRef<KError> error;
  K_OK(KBiometricGetError(voice, error.Out()));
  EXPECT_EQ(error->code, keNotSupported);
}

TEST(KSAttributesTest, TheirTemplateIsOfThePhrase) {
  KRef<KSAttributes> attributes;
  K_FAILS("-12 phraseId is less than zero (phraseId)", KSAttributesCreate(-1, attributes.Out()));
  K_OK(KSAttributesCreate(3, attributes.Out()));
  const KRef<KSRecord> record = NewVoiceRecord(4, 3, 0);
  K_FAILS("-7 Can not set template for this attribute: phraseId does not match",
          KSAttributesSetTemplate(attributes, record));
  EXPECT_EQ(attributes->record, nullptr);
  K_OK(KSRecordSetPhraseId(record, 3));
  Notices notices(attributes);
  for (int i = 0; i < 2; i++) {
    attributes->operationsDone = KBiometricOperations::None;
    K_OK(KSAttributesSetTemplate(attributes, record));
    EXPECT_EQ(attributes->operationsDone, KBiometricOperations::CreateTemplate);
  }
  K_OK(KSAttributesSetPhraseId(attributes, 9));
  EXPECT_EQ(notices.Take(), "Template Quality PhraseId ");
  EXPECT_EQ(record->phraseId, 9);
  EXPECT_EQ(attributes->quality, 70);
  K_OK(KSAttributesAttachTemplate(attributes, nullptr));
  EXPECT_EQ(attributes->quality, kbqUnknown);
  K_OK(KVoiceAddObject(NewVoice(0), attributes));  // which ends with the voice
  const KRef<KVoice> voice = NewVoice(0);
  K_OK(KVoiceAddObject(voice, attributes));
  K_FAILS("-7 Can not change phrase id because attributes are already owned by another object",
          KSAttributesSetPhraseId(attributes, 1));
}
