#include "biometrics/voices/KSPhraseDetector.h"

#include <cmath>

#include "biometrics/model/KBiometricTypes.h"

namespace {

// -1, 0 or 1 for values below both thresholds, between them, and from the strong one on.
KInt32 Grade(KSingle value, KSingle middle, KSingle strong) {
  return value >= strong ? 1 : value >= middle ? 0 : -1;
}

bool IsInside(KSingle position) { return position > 0 && position < 1; }

// How well the periods of the waveform agree with the spectrum: 0 at best.
KSingle GetAgreement(const KSPeriodDetector& spectral, const KSPeriodDetector& plain) {
  const KSingle a = spectral.spectralPosition, b = spectral.best.position, c = plain.best.position;
  if (!IsInside(a) || (b <= 0 && c <= 0) || (b >= 1 && c >= 1)) return -1;
  return -std::min(std::fabs(a - b), std::fabs(a - c));
}

KInt64 ToSamples(KInt32 milliseconds) { return KInt64(milliseconds) * KSPhraseDetector::sampleRate / 1000; }

KUInt8 ToPercentage(KDouble value) {
  return value > 0 ? KUInt8(std::min(100., std::floor(value + 0.5))) : kbqFailed;
}

}  // namespace

KResult KSPhraseDetector::Init(const KSParamsStream& newParams) {
  params = newParams;
  if (params.frameSampleCount / 2 < params.framesPerWindow)
    return KErrorReportW(keInvalidOperation, u"too small max phrase duration");
  for (KSPeriodDetector* detector : {&spectral, &plain})
    K_TRY(detector->Init(params.framesPerWindow, params.frameSampleCount, sampleRate, params.pitchHzMin,
                         params.pitchHzMax, detector == &spectral, params.minimalSignalVariation));
  inertia = KInt32(
      std::lround(KSingle(params.framesPerWindow * params.frameSampleCount) * params.inertiaCoefficient));
  maximalPause = ToSamples(params.maximalPauseDuration);
  minimalPhrase = ToSamples(params.minimalPhraseDuration);
  maximalPhrase = ToSamples(params.maximalPhraseDuration);
  Reset();
  return 0;
}

void KSPhraseDetector::Reset() {
  position = phraseStart = phraseEnd = 0;
  pauseRun = onsetCount = offsetCount = 0;
  isPausing = true;
  isPhraseOpen = hasEnded = false;
  quality = snr = kbqUnknown;
  frames.count = 0;
  spectral.Reset();
  plain.Reset();
}

KResult KSPhraseDetector::Process(std::span<const KSingle> frame, bool* pHasEnded) {
  K_TRY(spectral.Process(frame));
  K_TRY(plain.Process(frame));
  KSPeriodDetectorsReconcile(plain, spectral);
  const KSingle voicing = std::max({plain.strength, spectral.strength, spectral.spectralStrength}),
                agreement = GetAgreement(spectral, plain);
  K_TRY(frames.Add({voicing, (spectral.level + spectral.pitch.highBandLevel) / 2}));
  const bool wasOpen = isPhraseOpen;
  if (isPausing)
    Wait(voicing, agreement);
  else
    Listen(voicing, agreement);
  if (wasOpen && !isPhraseOpen) {
    hasEnded = ClosePhrase();
    K_TRY(Rate());
  }
  position += params.frameSampleCount;
  *pHasEnded = hasEnded;
  return 0;
}

void KSPhraseDetector::Listen(KSingle voicing, KSingle agreement) {
  if (isPhraseOpen && position - phraseStart >= maximalPhrase) {
    phraseEnd = position;
    isPhraseOpen = false;
    isPausing = true;
    onsetCount = 0;
    return;
  }
  const KInt32 grade = Grade(voicing, params.qualityMiddleThreshold, params.qualityStrongThreshold);
  offsetCount -= grade;
  if (grade < 1) offsetCount -= Grade(agreement, params.offMiddleThreshold, params.offStrongThreshold);
  offsetCount = std::max(offsetCount, 0);
  if (KSingle(offsetCount) < KSingle(params.framesPerWindow) * params.offsetCoefficient) return;
  isPausing = true;
  phraseEnd = position;
  onsetCount = pauseRun = 0;
}

void KSPhraseDetector::Wait(KSingle voicing, KSingle agreement) {
  pauseRun += params.frameSampleCount;
  onsetCount += Grade(voicing, params.qualityMiddleThreshold, params.qualityStrongThreshold) +
                Grade(agreement, params.onMiddleThreshold, params.onStrongThreshold);
  onsetCount = std::max(onsetCount, 0);
  if (KSingle(onsetCount) >= KSingle(params.framesPerWindow) * params.onsetCoefficient) {
    isPausing = false;
    pauseRun = offsetCount = 0;
    if (!isPhraseOpen) phraseStart = position;
    isPhraseOpen = true;
  }
  if (isPhraseOpen && (pauseRun >= maximalPause || position - phraseStart >= maximalPhrase)) {
    isPhraseOpen = false;
    pauseRun = 0;
  }
}

bool KSPhraseDetector::ClosePhrase() {
  if (phraseEnd - phraseStart < minimalPhrase) return false;
  phraseStart = std::max<KInt64>(0, phraseStart - 4 * inertia);
  phraseEnd = std::min(phraseEnd + 2 * inertia, position);
  return true;
}

// Of the phrase that was just closed, if it was one.
KResult KSPhraseDetector::Rate() {
  constexpr KInt32 fewestFrames = 20, extremeCount = 10;
  quality = snr = hasEnded ? kbqFailed : kbqUnknown;
  const KInt32 first = KInt32(phraseStart / params.frameSampleCount),
               last = KInt32(phraseEnd / params.frameSampleCount);
  if (!hasEnded || last - first < fewestFrames) return 0;
  KListOf<KSingle> levels;
  KDouble voicing = 0;
  KInt32 voicedCount = 0;
  for (const Frame& frame :
       std::span(frames.begin() + first, frames.begin() + std::min(last, frames.count))) {
    if (frame.level < 1) continue;
    K_TRY(levels.Add(frame.level));
    if (frame.voicing < params.qualityMiddleThreshold) continue;
    voicing += frame.voicing;
    voicedCount++;
  }
  if (voicedCount >= extremeCount)
    quality = ToPercentage((voicing / voicedCount - params.qualityMiddleThreshold) * 100 /
                           (1 - params.qualityMiddleThreshold));
  if (levels.count < extremeCount) return 0;
  std::ranges::sort(levels);
  KDouble difference = 0;
  for (KInt32 i = 0; i < extremeCount; i++) difference += levels[levels.count - 1 - i] - levels[i];
  snr = ToPercentage(difference / extremeCount);
  return 0;
}

KResult KSPhraseDetector::Finish(bool* pIsFound) {
  if (!params.useSpeakerDetection) {
    *pIsFound = true;  // all of the sound
    return 0;
  }
  if (isPhraseOpen) {
    if (phraseEnd < phraseStart || !isPausing) phraseEnd = position;
    isPhraseOpen = false;
    hasEnded = ClosePhrase();
    K_TRY(Rate());
  }
  *pIsFound = hasEnded;
  return 0;
}
