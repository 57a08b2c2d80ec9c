/*
 * Turns a block of 8000 Hz sound into segments of speech. The voicing of a pitch track is widened
 * to the decisions' frames first, because the noise search, the enhancement and the last decision
 * all index those same frames. Loud stretches without voice are then found in the filtered sound
 * and silenced in its enhanced copy. The final decision weighs that copy together with the voiced
 * frames and the pitch blocks, and its runs are appended to the caller's list.
 */
#include "biometrics/voices/KSRobustVad.h"

#include <algorithm>

#include "biometrics/voices/KSPitchTrack.h"
#include "biometrics/voices/KSSpeechDecisions.h"
#include "biometrics/voices/KSSpeechEnhancer.h"

namespace {

// The frames of the pitch are longer: this many of the decisions' frames begin before the first of theirs,
// and one more ends after the last.
constexpr KInt32 framesBefore = 3, framesAround = 7;

// A high-pass of the first order: each value takes in the change of the input and 0.954 of the
// value before. A constant input of 1 gives 0.977, then 0.932, and fades towards zero.
KResult RemoveOffset(std::span<const KSingle> sound, KListOf<KSingle>* pFiltered) {
  constexpr KSingle gain = 0.977f, kept = 0.954f;
  K_TRY(pFiltered->SetCount(KInt32(sound.size())));
  KSingle previous = 0, value = 0;
  for (KSizeType i = 0; i < sound.size(); i++) {
    value = gain * sound[i] + kept * value - gain * previous;
    previous = sound[i];
    (*pFiltered)[KInt32(i)] = value;
  }
  return 0;
}

// Fewer than four voiced frames in a row are a click, unless the sound ends with them.
KResult MarkVoiced(const KListOf<KSPitchFrame>& track, KSFrameFlags* pVoiced) {
  // The track must hold a frame, since its first and last decisions are copied outwards below.
  constexpr KSingle leastVoicing = 0.25f;
  constexpr KInt32 mostOfClick = 3;
  K_TRY(pVoiced->SetCount(track.count + framesAround));
  KUInt8* const voiced = pVoiced->begin() + framesBefore;
  for (KInt32 t = 0, start = 0; t < track.count; t++) {
    voiced[t] = track[t].voicing > leastVoicing;
    if (voiced[t]) continue;
    // Here t is the first unvoiced frame after a run, so t - start is the length of the run.
    // Voiced frames 5 to 7 end at t = 8 with a length of 3 and are cleared.
    if (t - start <= mostOfClick) std::fill(voiced + start, voiced + t, 0);
    start = t + 1;
  }
  // Padding comes after the clicks are gone, or a cleared click at the start would live on in the
  // padding.
  std::fill_n(pVoiced->begin(), framesBefore, voiced[0]);
  std::fill(voiced + track.count, pVoiced->end(), voiced[track.count - 1]);
  return 0;
}

KResult GetPitches(const KListOf<KSPitchFrame>& track, KListOf<KSingle>* pPitches) {
  K_TRY(pPitches->SetCount(track.count + framesAround));
  // Padded like the voiced flags, so both lists share an index. A track of 10 gives 17 values: 0
  // to 3 repeat its first pitch and 12 to 16 its last.
  for (KInt32 i = 0; i < pPitches->count; i++)
    (*pPitches)[i] = track[std::clamp(i - framesBefore, 0, track.count - 1)].pitch;
  return 0;
}

// Runs as segments, which the last frame never belongs to.
KResult AddSegments(const KSFrameFlags& flags, KInt32 frameOffset, KListOf<KSSegment>* pSegments) {
  KResult result = 0;
  // The lambda can't return from the function, so the first failure is kept and stops further
  // additions.
  KSForEachRun(flags, [&](KInt32 first, KInt32 last) {
    last = std::min(last, flags.count - 2);
    if (result >= 0 && first <= last) result = pSegments->Add({frameOffset + first, frameOffset + last});
  });
  return result;
}

// What is loud without any voice.
KResult FindNoise(std::span<const KSingle> sound, const KSFrameFlags& voiced, KListOf<KSSegment>* pNoise) {
  KSFrameFlags isLoud;
  KListOf<KSSegment> segments;
  K_TRY(KSDetectHighEnergyFrames(sound, voiced.count, &isLoud));
  // The offset is 0 because these segments index `voiced`, not the whole sound.
  K_TRY(AddSegments(isLoud, 0, &segments));
  for (const KSSegment& segment : segments)
    if (std::count(&voiced[segment.start], &voiced[segment.end] + 1, 1) == 0) K_TRY(pNoise->Add(segment));
  return 0;
}

KResult Enhance(std::span<const KSingle> sound, const KSFrameFlags& voiced, const KListOf<KSSegment>& noise,
                KListOf<KSingle>* pEnhanced) {
  constexpr KInt32 beginning = 10;
  KSFrameFlags isLoud;  // in frames of 16 ms
  // Eight decisions of 10 ms span five frames of 16 ms, rounded up here. Noise from decision 15 to
  // 31 marks frames 9 to 19.
  K_TRY(isLoud.SetCount((5 * voiced.count + 7) / 8));
  for (const KSSegment& segment : noise)
    for (KInt32 i = (10 * (segment.start + 1) + 7) / 16 - 1; i < 5 * (segment.end + 1) / 8; i++)
      isLoud[i] = 1;
  const auto first = voiced.Span().first(KSizeType(std::min(beginning, voiced.count)));
  K_TRY(KSEnhanceSpeech(sound, isLoud.Span(), std::ranges::count(first, 1) > 0, pEnhanced));
  // Silenced after the enhancement, so nothing that it leaves of the noise can count as energy
  // later.
  for (const KSSegment& segment : noise)
    std::fill(pEnhanced->begin() + ksVadHop * segment.start,
              pEnhanced->begin() + ksVadHop * (segment.end + 1), 0.f);
  return 0;
}

}  // namespace

KResult KSRobustVadDetect(HKSRobustVadModel hModel, KSingle threshold, std::span<const KSingle> sound,
                          KInt32 frameOffset, KListOf<KSSegment>* pSegments) {
  constexpr KSizeType fewestSamples = 8, mostSamples = 240000;
  K_NOT_NULL(hModel);
  K_NOT_NULL(pSegments);
  K_ARGUMENT_AS(sound.data(), u"X", keArgumentNull, "is NULL");
  K_ARGUMENT_AS(sound.size() >= fewestSamples && sound.size() <= mostSamples, u"nX", keArgumentOutOfRange,
                "is out of range");
  KListOf<KSPitchFrame> track;
  KSFrameFlags voiced, blocks, speech;
  KListOf<KSingle> pitches, filtered, enhanced;
  KListOf<KSSegment> noise;
  K_TRY(KSTrackPitch(hModel, sound, &track));
  // This has to precede MarkVoiced, which reads the first and the last frame of the track. Finding
  // nothing is a success that leaves the list as it was.
  if (track.count == 0) return 0;
  K_TRY(MarkVoiced(track, &voiced));
  if (std::ranges::count(voiced, 1) == 0) return 0;  // silence, for one
  K_TRY(GetPitches(track, &pitches));
  K_TRY(KSDetectPitchBlocks(voiced, pitches.Span(), &blocks));
  // The pitch was tracked in the sound as it came. Only the steps that judge energy get the
  // filtered one.
  K_TRY(RemoveOffset(sound, &filtered));
  K_TRY(FindNoise(filtered.Span(), voiced, &noise));
  K_TRY(Enhance(filtered.Span(), voiced, noise, &enhanced));
  K_TRY(KSDetectSpeechFrames(enhanced.Span(), voiced, blocks, threshold, &speech));
  return AddSegments(speech, frameOffset, pSegments);
}
