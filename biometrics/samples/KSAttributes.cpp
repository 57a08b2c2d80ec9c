#include "biometrics/samples/KSAttributes.h"

#include "biometrics/samples/KVoice.h"

static constexpr KMethod constructors[] = {KMethodOf<KSAttributesCreateEx>(u"KSAttributesCreateEx")};
static constexpr KMember properties[] = {
    KPropertyOf<KSAttributesGetPhraseId, KSAttributesSetPhraseId>(u"PhraseId").Range(0, K_INT_MAX),
    KPropertyOf<KSAttributesGetTemplate, KSAttributesSetTemplate>(u"Template"),
    KPropertyOf<KSAttributesGetVoiceStart, KSAttributesSetVoiceStart>(u"VoiceStart"),
    KPropertyOf<KSAttributesGetVoiceDuration, KSAttributesSetVoiceDuration>(u"VoiceDuration"),
    KPropertyOf<KSAttributesGetIsVoiceDetected, KSAttributesSetIsVoiceDetected>(u"IsVoiceDetected"),
    KPropertyOf<KSAttributesGetSoundLevel, KSAttributesSetSoundLevel>(u"SoundLevel"),
};

K_OBJECT_TYPE(KSAttributes, KBiometricAttributes, .constructors = constructors, .properties = properties,
              .ownerTypeOf = KVoiceTypeOf)

KResult KSAttributesCreate(KInt32 phraseId, HKSAttributes* phAttributes) {
  K_NOT_NEGATIVE(phraseId);
  K_NOT_NULL(phAttributes);
  K_TRY(KCreate(phAttributes));
  (*phAttributes)->phraseId = phraseId;
  return 0;
}

KResult KSAttributesCreateEx(HKSAttributes* phAttributes) { return KSAttributesCreate(0, phAttributes); }

KResult KSAttributesGetPhraseId(HKSAttributes hAttributes, KInt32* pValue) {
  K_GET(hAttributes, phraseId, pValue);
}
KResult KSAttributesGetTemplate(HKSAttributes hAttributes, HKSRecord* phValue) {
  K_GET(hAttributes, record, phValue);
}
KResult KSAttributesGetVoiceStart(HKSAttributes hAttributes, KTimeSpan* pValue) {
  K_GET(hAttributes, voiceStart, pValue);
}
KResult KSAttributesGetVoiceDuration(HKSAttributes hAttributes, KTimeSpan* pValue) {
  K_GET(hAttributes, voiceDuration, pValue);
}
KResult KSAttributesGetIsVoiceDetected(HKSAttributes hAttributes, KBoolean* pValue) {
  K_GET(hAttributes, isVoiceDetected, pValue);
}
KResult KSAttributesGetSoundLevel(HKSAttributes hAttributes, KDouble* pValue) {
  K_GET(hAttributes, soundLevel, pValue);
}

KResult KSAttributesSetPhraseId(HKSAttributes hAttributes, KInt32 value) {
  K_NOT_NULL(hAttributes);
  K_NOT_NEGATIVE(value);
  if (value == hAttributes->phraseId) return 0;
  if (hAttributes->owner.Get())
    return KErrorReportW(keInvalidOperation,
                         u"Can not change phrase id because attributes are already owned by another object");
  return KSAttributesSetPhraseIdInternal(hAttributes, value);
}

KResult KSAttributesSetPhraseIdInternal(HKSAttributes hAttributes, KInt32 value) {
  K_NOT_NULL(hAttributes);
  if (hAttributes->record) K_TRY(KSRecordSetPhraseId(hAttributes->record, value));
  return KSet(hAttributes, hAttributes->phraseId, value, u"PhraseId");
}

KResult KSAttributesSetTemplate(HKSAttributes hAttributes, HKSRecord hValue) {
  K_NOT_NULL(hAttributes);
  K_NOT_NULL(hValue);
  if (hValue->phraseId != hAttributes->phraseId)
    return KErrorReportW(keInvalidOperation,
                         u"Can not set template for this attribute: phraseId does not match");
  if (KHas(hAttributes->operationsDone, KBiometricOperations::Segment))
    return KErrorReportW(keInvalidOperation,
                         u"Can not set template for this attribute: positions does not match");
  KResult result = KSAttributesAttachTemplate(hAttributes, hValue);
  KKeepFirst(result, KBiometricAttributesAddOperations(hAttributes, KBiometricOperations::CreateTemplate));
  return result;
}

KResult KSAttributesAttachTemplate(HKSAttributes hAttributes, HKSRecord hRecord) {
  K_NOT_NULL(hAttributes);
  if (hRecord == hAttributes->record) return 0;
  KResult result = KSet(hAttributes, hAttributes->record, KRef<KSRecord>(hRecord), u"Template");
  KKeepFirst(result, KBiometricAttributesSetQuality(hAttributes, hRecord ? hRecord->quality : kbqUnknown));
  return result;
}

KResult KSAttributesSetVoiceStart(HKSAttributes hAttributes, KTimeSpan value) {
  K_NOT_NULL(hAttributes);
  return KSet(hAttributes, hAttributes->voiceStart, value, u"VoiceStart");
}

KResult KSAttributesSetVoiceDuration(HKSAttributes hAttributes, KTimeSpan value) {
  K_NOT_NULL(hAttributes);
  return KSet(hAttributes, hAttributes->voiceDuration, value, u"VoiceDuration");
}

KResult KSAttributesSetIsVoiceDetected(HKSAttributes hAttributes, KBoolean value) {
  K_NOT_NULL(hAttributes);
  return KSet(hAttributes, hAttributes->isVoiceDetected, value, u"IsVoiceDetected");
}

KResult KSAttributesSetSoundLevel(HKSAttributes hAttributes, KDouble value) {
  K_NOT_NULL(hAttributes);
  return KSet(hAttributes, hAttributes->soundLevel, value, u"SoundLevel");
}
