/*
 * Reduces noise by spectral subtraction on half overlapping frames that are added up again.
 * Analyse makes the spectra and their powers, KSEstimateNoisePsd derives the noise from the
 * powers, and Subtract then scales each spectrum in place and notes whether the frame is weak.
 * Only when all frames have been through this can IsSilenced judge one by its neighbours on both
 * sides, which is why AddFrame runs in a loop of its own. Everything between the steps is kept in
 * Frames.
 */
#include "biometrics/voices/KSSpeechEnhancer.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>

#include "biometrics/voices/KSFft.h"
#include "biometrics/voices/KSNoiseEstimator.h"

namespace {

// AddFrame fills 256 bins from the stored ones and their mirror images, so binCount has to reach
// past the middle bin, 128.
constexpr KInt32 frameLength = 256, hop = frameLength / 2, binCount = ksNoiseBinCount;

// Spectra, power and noise hold binCount values per frame, one frame after the other; `count` must
// be set before Analyse sizes the lists by it.
struct Frames {
  KInt32 count = 0;
  KSFft fft;
  KListOf<KSingle> window;
  KListOf<std::complex<KSingle>> spectra;
  KListOf<KSingle> power, noise;
  KListOf<KUInt8> isWeak;  // mostly noise

  std::complex<KSingle>* Spectrum(KInt32 frame) const { return spectra.begin() + frame * binCount; }
};

// Its squares sum up to 1 wherever frames overlap.
KResult MakeWindow(KListOf<KSingle>* pWindow) {
  K_TRY(pWindow->SetCount(frameLength));
  // Half a frame apart the cosines cancel out: 0.08 / 1.08 at i = 0 and 1 / 1.08 at i = 128 make
  // 1. The root is taken because the window is applied twice, in Analyse and in AddFrame.
  for (KInt32 i = 0; i < frameLength; i++)
    (*pWindow)[i] = KSingle(
        std::sqrt((0.54 + 0.46 * std::cos(std::numbers::pi * (2 * i - frameLength) / frameLength)) / 1.08));
  return 0;
}

KResult Analyse(std::span<const KSingle> sound, Frames& frames) {
  K_TRY(frames.fft.Init(frameLength));
  K_TRY(MakeWindow(&frames.window));
  for (KListOf<KSingle>* list : {&frames.power, &frames.noise})
    K_TRY(list->SetCount(frames.count * binCount));
  K_TRY(frames.spectra.SetCount(frames.count * binCount));
  K_TRY(frames.isWeak.SetCount(frames.count));
  for (KInt32 t = 0; t < frames.count; t++)
    K_TRY(frames.fft.GetWindowedSpectrum(sound.data() + t * hop, frames.window.Span(), binCount,
                                         frames.Spectrum(t)));
  std::ranges::transform(frames.spectra, frames.power.begin(), [](auto bin) { return std::norm(bin); });
  return 0;
}

// The more noise there is, the more than all of it is taken away: what it leaves would sound like music.
KSingle GetOversubtraction(KSingle power, KSingle noise) {
  constexpr KSingle least = -5, most = 20;  // decibels
  if (std::abs(noise) < 1e-10f) return 1;
  // The factor goes from 1 at 20 dB to 3 at -5 dB, with 2 at 7.5 dB. A power of 0 gives minus
  // infinity, which the clamp turns into -5.
  const KSingle snr = std::clamp(10 * std::log10(power / noise), least, most);
  return 1 + (most - snr) * 2 / (most - least);
}

KSingle GetGain(KSingle power, KSingle noise, KSingle oversubtraction) {
  constexpr KSingle floor = 0.1f;
  // The share of the noise in the amplitude. Up to the limit it is subtracted; beyond, a tenth of
  // the noise's amplitude is left, so that no bin goes negative. Both branches meet at the limit:
  // with a factor of 1 it is 1 / 1.1, and either gives a gain of about 0.091.
  const KSingle share = std::sqrt(power > 1e-15f ? noise / power : noise);
  return share > 1 / (oversubtraction + floor) ? std::min(floor * share, 1.f) : 1 - oversubtraction * share;
}

void Subtract(Frames& frames, KInt32 frame) {
  constexpr KInt32 lowBinCount = 7;
  std::complex<KSingle>* const spectrum = frames.Spectrum(frame);
  const KSingle *const power = frames.power.begin() + frame * binCount, *const noise = frames.noise.begin() +
                                                                                       frame * binCount;
  // The factor is meant for powers but is applied to amplitudes, hence the root.
  const KSingle powerSum = std::accumulate(power, power + binCount, 0.f),
                noiseSum = std::accumulate(noise, noise + binCount, 0.f),
                oversubtraction = std::sqrt(GetOversubtraction(powerSum, noiseSum));
  KSingle left = 0;
  for (KInt32 k = 0; k < binCount; k++) {
    spectrum[k] *= GetGain(power[k], noise[k], oversubtraction);
    left += std::norm(spectrum[k]);
  }
  frames.isWeak[frame] = left < noiseSum / 2;
  // Compares the powers from before the subtraction: if bins 0 to 6, up to about 190 Hz, hold more
  // than half of them, they are cleared. The weak flag is already set and doesn't see this.
  if (std::accumulate(power, power + lowBinCount, 0.f) > powerSum / 2) std::fill_n(spectrum, lowBinCount, 0);
}

// Among strong frames a weak one may be a soft sound of speech.
bool IsSilenced(const Frames& frames, KInt32 frame) {
  constexpr KInt32 reach = 10, fewestStrong = 5;
  if (!frames.isWeak[frame]) return false;
  // Near the ends the reach would leave the list, so a weak frame there is silenced without a look
  // at its neighbours.
  if (frame < reach || frame >= frames.count - reach) return true;
  const KUInt8* const middle = &frames.isWeak[frame];
  return std::count(middle - reach, middle + reach + 1, 0) < fewestStrong;
}

// The inverse transform of a spectrum is the forward one of its conjugate, for sound that is real.
void AddFrame(const Frames& frames, KInt32 frame, KInt32 count, KSingle* arSound) {
  KDouble re[frameLength], im[frameLength];
  const std::complex<KSingle>* const spectrum = frames.Spectrum(frame);
  for (KInt32 k = 0; k < frameLength; k++) {
    const bool isUpper = k >= binCount;
    // The upper half of a real sound's spectrum mirrors the lower as its conjugate: bin 200 comes
    // from bin 56. As the whole is conjugated once more, the sign changes in the lower half only.
    const std::complex<KSingle> bin = spectrum[isUpper ? frameLength - k : k];
    re[k] = bin.real();
    im[k] = isUpper ? bin.imag() : -bin.imag();
  }
  frames.fft.Forward(re, im);
  const KDouble scale = 1 / std::sqrt(KDouble(frameLength));
  for (KInt32 i = 0; i < count; i++) arSound[i] += KSingle(re[i] * scale) * frames.window[i];
}

}  // namespace

KResult KSEnhanceSpeech(std::span<const KSingle> sound, std::span<const KUInt8> isLoud, bool beginsVoiced,
                        KListOf<KSingle>* pEnhanced) {
  K_TRY(pEnhanced->Clear());
  K_TRY(pEnhanced->SetCount(KInt32(sound.size())));
  Frames frames;
  // 1000 samples give 7 - 1 = 6 frames, the last from 640 to 895. Fewer than 256 give none, and
  // the result stays as long as the sound.
  frames.count = std::max(0, KInt32(sound.size()) / hop - 1);
  K_ARGUMENT(isLoud.size() >= KSizeType(frames.count), isLoud, keArgument, "has too few frames");
  K_TRY(Analyse(sound, frames));
  K_TRY(KSEstimateNoisePsd(frames.power.Span(), isLoud, beginsVoiced, frames.noise.Span()));
  for (KInt32 t = 0; t < frames.count; t++) Subtract(frames, t);
  // The last frame adds only its first half, as no other frame overlaps the second: of 1000
  // samples, those from 768 on aren't written.
  for (KInt32 t = 0; t < frames.count; t++)
    if (!IsSilenced(frames, t))
      AddFrame(frames, t, t + 1 < frames.count ? frameLength : hop, pEnhanced->begin() + t * hop);
  return 0;
}
