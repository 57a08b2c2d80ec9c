/*
 * Fills a speaker record with embeddings of a recording. A narrowband copy serves to find the
 * speech, block by block, and the resulting segments in frames of 10 ms then steer the extraction
 * from the original samples. Too little speech ends the work early as a success with `*pHasEnough`
 * false. The x-vectors come first, and they can withdraw that flag, which also keeps the residual
 * networks from running.
 */
#include "biometrics/voices/KSSpeakerFeatures.h"

#include <algorithm>
#include <cmath>

#include "biometrics/model/KTrainedModel.h"
#include "biometrics/voices/KSResnet.h"
#include "biometrics/voices/KSRobustVad.h"
#include "biometrics/voices/KSSpeakerSound.h"
#include "biometrics/voices/KSXVector.h"
#include "core/object/KError.h"

namespace {

using Segments = KListOf<KSSegment>;

// Only a null id falls back to the usual one.
KText IdOr(const KRef<KString>& id, const KWChar* usual) { return id ? KText(id) : KText(usual); }

// Halves what is louder than 1 until it is below 2.
void LimitLoudness(KListOf<KSingle>& sound) {
  KSingle peak = 0;
  for (const KSingle value : sound) peak = std::max(peak, std::abs(value));
  if (peak <= 1) return;
  // One power of two serves the whole sound, so its proportions stay. A peak of 5 has the exponent
  // 2 and becomes 1.25, while a peak of 1.5 has 0 and stays.
  const KInt32 exponent = std::ilogb(peak);
  for (KSingle& value : sound) value = std::ldexp(value, -exponent);
}

KResult FindSpeech(const KSParamsExtract& params, std::span<const KSingle> sound, Segments* pSegments) {
  // Both constants describe the same 30 seconds, 80 samples to a frame, and match the most that
  // KSRobustVadDetect accepts. Change them together, or the offsets of later blocks drift.
  constexpr KInt32 framesPerBlock = 3000;
  constexpr KSizeType samplesPerBlock = 240000, fewestSamples = 725;
  KRef<KSRobustVadModel> model;
  K_TRY(KLoadModel(IdOr(params.vadModelId, u"voices/create-template/vad"), 0x100, KSRobustVadModelLoad,
                   u"Voice features extraction VAD model file is missing", model.Out()));
  // A rest of fewer than 725 samples is left out. Of 480700 samples, two full blocks are searched
  // and the last 700 are not.
  for (KInt32 frame = 0; sound.size() >= fewestSamples; frame += framesPerBlock) {
    const auto block = sound.first(std::min(sound.size(), samplesPerBlock));
    // All blocks append to one list, which keeps the segments in order of time. Speech across a
    // border stays two segments, because each block is judged by itself.
    K_TRY(KSRobustVadDetect(model, params.vadThreshold, block, frame, pSegments));
    sound = sound.subspan(block.size());
  }
  return 0;
}

// An embedding without values isn't there: the sound has nothing for its model.
void Finish(KSEmbedding& embedding, KInt32 sampleRate, KInt32 modelValue) {
  if (embedding.values.count == 0) return;
  // The last value is the length before normalising, not a part of the vector, so 129 values count
  // as 128.
  embedding.count = embedding.values.count - 1;
  embedding.sampleRate = sampleRate;
  embedding.modelValue = modelValue;
}

KResult AddXVectors(const KSParamsExtract& params, const KSParamsXVExtract& sound, const Segments& segments,
                    KSRecord& record, bool* pHasEnough) {
  // Both models are loaded before the sound is looked at, so a missing file fails even for a sound
  // that needs only the other one.
  KRef<KSSpeakerModel> model16K, model8K;
  K_TRY(KLoadModel(IdOr(params.xVectorModel16KId, u"voices/create-template/model16K"), 0x300,
                   KSXVectorModel16KLoad, u"Voice features extraction model 1 file is missing",
                   model16K.Out()));
  K_TRY(KLoadModel(IdOr(params.xVectorModel8KId, u"voices/create-template/model8K"), 0x300,
                   KSXVectorModel8KLoad, u"Voice features extraction model 2 file is missing",
                   model8K.Out()));
  KSEmbedding &wide = record.embeddings[KSRecord::XVector16K],
              &narrow = record.embeddings[KSRecord::XVector8K];
  K_TRY(
      KSXVectorExtract(model16K, model8K, sound, segments.Span(), &wide.values, &narrow.values, pHasEnough));
  Finish(wide, 16000, ksXVectorInputs16K);
  Finish(narrow, 8000, ksXVectorInputs8K);
  return 0;
}

KResult AddResnetEmbeddings(const KSParamsXVExtract& sound, const Segments& segments, KSRecord& record) {
  constexpr const KWChar *missing16K = u"Voice features extraction model 3 file is missing",
                         *missing8K = u"Voice features extraction model 4 file is missing";
  // A network and its back end share one message, so it doesn't tell which of the two is missing.
  // Their ids are fixed, unlike those of the x-vectors, which the settings can replace.
  KSResnet resnet16K, resnet8K;
  K_TRY(KLoadModel(u"voices/create-template/resnet16K-be", 0x300, KSResnetModel16kBELoad, missing16K,
                   resnet16K.backEnd.Out()));
  K_TRY(KLoadModel(u"voices/create-template/resnet16K", 0x300, KNetCreateFromReader, missing16K,
                   resnet16K.net.Out()));
  K_TRY(KLoadModel(u"voices/create-template/resnet8K-be", 0x300, KSResnetModel8kBELoad, missing8K,
                   resnet8K.backEnd.Out()));
  K_TRY(KLoadModel(u"voices/create-template/resnet8K", 0x300, KNetCreateFromReader, missing8K,
                   resnet8K.net.Out()));
  KSEmbedding &wide = record.embeddings[KSRecord::Resnet16K], &narrow = record.embeddings[KSRecord::Resnet8K];
  K_TRY(KSResnetExtract(resnet16K, resnet8K, sound, segments.Span(), &wide.values, &narrow.values));
  Finish(wide, 16000, ksResnetLength);
  Finish(narrow, 8000, ksResnetLength);
  return 0;
}

}  // namespace

KResult KSAddSpeakerFeatures(const KSParamsExtract& params, KInt32 sampleRate,
                             std::span<const KInt16> samples, HKSRecord hRecord, bool* pHasEnough) {
  constexpr KInt32 fewestSamples = 1000, fewestFrames = 50;
  K_NOT_NULL(hRecord);
  KListOf<KSingle> narrowband;
  Segments segments;
  *pHasEnough = false;
  K_TRY(KSGetSpeakerSound(sampleRate, samples, &narrowband));
  // At 8000 Hz this is an eighth of a second. The flag is still false here, and the record
  // untouched.
  if (narrowband.count < fewestSamples) return 0;
  LimitLoudness(narrowband);
  K_TRY(FindSpeech(params, narrowband.Span(), &segments));
  KInt32 frameCount = 0;
  for (const KSSegment& segment : segments) frameCount += segment.end - segment.start;
  *pHasEnough = frameCount >= fewestFrames;
  if (!*pHasEnough) return 0;
  KSParamsXVExtract sound;
  // Starts again from the caller's samples, since the narrowband copy has nothing above 4000 Hz to
  // offer the 16 kHz models. The segments fit both, as they count time and not samples.
  K_TRY(KSParamsXVExtractPrepare(sampleRate, samples, segments.Span(), &sound));
  if (params.extractTextIndependentFeatures1)
    K_TRY(AddXVectors(params, sound, segments, *hRecord, pHasEnough));
  if (*pHasEnough && params.extractTextIndependentFeatures2)
    K_TRY(AddResnetEmbeddings(sound, segments, *hRecord));
  return 0;
}
