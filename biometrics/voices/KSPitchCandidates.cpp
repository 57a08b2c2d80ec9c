#include "biometrics/voices/KSPitchCandidates.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>

#include "knet/KBlas.h"

namespace {

constexpr KInt32 windowLength = 724, hop = 80, sampleRate = 8000;
constexpr KInt32 binCount = KSRobustVadModel::binCount;

KResult MakeWindow(KListOf<KSingle>* pWindow) {
  K_TRY(pWindow->SetCount(windowLength));
  KDouble energy = 0;
  for (KInt32 i = 0; i < windowLength; i++) {
    const KDouble value =
        0.54 + 0.46 * std::cos(std::numbers::pi * (2 * i - windowLength + 1) / windowLength);
    (*pWindow)[i] = KSingle(value);
    energy += value * value;
  }
  for (KSingle& value : *pWindow) value /= KSingle(std::sqrt(energy));
  return 0;
}

// A row of logarithmic bins for each frame.
KResult GetSpectra(const KSRobustVadModel& model, std::span<const KSingle> sound, KInt32 frameCount,
                   KListOf<KSingle>* pSpectra) {
  KListOf<KSingle> window, power, linear;
  KListOf<std::complex<KSingle>> bins;
  K_TRY(MakeWindow(&window));
  K_TRY(bins.SetCount(model.fftBinCount));
  K_TRY(power.SetCount(model.fftBinCount));
  K_TRY(linear.SetCount(binCount));
  K_TRY(pSpectra->SetCount(frameCount * binCount));
  for (KInt32 t = 0; t < frameCount; t++) {
    K_TRY(model.fft.GetWindowedSpectrum(sound.data() + t * hop, window.Span(), bins.count, bins.begin()));
    for (KInt32 k = 0; k < bins.count; k++) power[k] = 2 * std::norm(bins[k]) / sampleRate;
    power[0] /= 2;
    power[power.count - 1] /= 2;
    for (KInt32 i = 0; i < binCount; i++) linear[i] = model.linear.Get(power.begin(), i);
    for (KInt32 i = 0; i < binCount; i++)
      (*pSpectra)[t * binCount + i] = model.logarithmic.Get(linear.begin(), i) * model.scales[i];
  }
  return 0;
}

// Takes away how the microphone and the room colour the sound: on average it becomes the speech of many.
void Equalise(const KSRobustVadModel& model, KListOf<KSingle>& spectra) {
  constexpr KInt32 mostNeighbours = 100;
  const KInt32 frameCount = spectra.count / binCount;
  KDouble sums[binCount + 1] = {}, gains[binCount];  // the sums are those of all bins below
  for (KInt32 t = 0; t < frameCount; t++)
    for (KInt32 i = 0; i < binCount; i++) sums[i + 1] += spectra[t * binCount + i];
  std::partial_sum(sums, std::end(sums), sums);
  for (KInt32 i = 0; i < binCount; i++) {
    const KInt32 n = std::min({i, mostNeighbours, binCount - 1 - i});
    const KDouble mean = (sums[i + n + 1] - sums[i - n]) / (2 * n + 1) / frameCount;
    gains[i] = mean > 0 ? model.longTermTarget[i] / mean : 0;
  }
  for (KInt32 t = 0; t < frameCount; t++)
    for (KInt32 i = 0; i < binCount; i++)
      spectra[t * binCount + i] = KSingle(spectra[t * binCount + i] * gains[i]);
}

// Of neighbours that are too close the lower one goes, all at a time, until none are.
void ThinOut(KListOf<KSPeak>& peaks) {
  constexpr KInt32 closest = 15;
  for (KInt32 oldCount = 0; oldCount != peaks.count;) {
    oldCount = peaks.count;
    KInt32 kept = 0;
    KSPeak previous{-closest, 0};
    for (KInt32 i = 0; i < oldCount; i++) {
      const KSPeak peak = peaks[i];
      const bool losesToPrevious =
                     peak.position - previous.position < closest && peak.value <= previous.value,
                 losesToNext = i + 1 < oldCount && peaks[i + 1].position - peak.position < closest &&
                               peak.value < peaks[i + 1].value;
      if (!losesToPrevious && !losesToNext) peaks[kept++] = peak;
      previous = peak;
    }
    peaks.count = kept;
  }
}

}  // namespace

KResult KSFindPeaks(std::span<const KSingle> values, KListOf<KSPeak>* pPeaks) {
  K_TRY(pPeaks->Clear());
  KInt32 rise = -1;  // where the level began that the last rise led to
  for (KInt32 i = 1; i < KInt32(values.size()); i++) {
    const KSingle previous = values[KSizeType(i - 1)], value = values[KSizeType(i)];
    if (value > previous) rise = i;
    if (!(value < previous)) continue;
    if (rise >= 0) K_TRY(pPeaks->Add({(rise + i - 1) / 2, previous}));
    rise = -1;
  }
  ThinOut(*pPeaks);
  return 0;
}

KResult KSFindPitchCandidates(HKSRobustVadModel hModel, std::span<const KSingle> sound,
                              KListOf<KSPitchCandidates>* pFrames) {
  K_NOT_NULL(hModel);
  constexpr KInt32 pitchCount = KSRobustVadModel::pitchCount;
  const KInt32 frameCount = std::max(0, (KInt32(sound.size()) + hop - windowLength) / hop);
  K_TRY(pFrames->Clear());
  if (frameCount == 0) return 0;
  KListOf<KSingle> spectra, strengths;
  KListOf<KSPeak> peaks;
  K_TRY(GetSpectra(*hModel, sound, frameCount, &spectra));
  Equalise(*hModel, spectra);
  K_TRY(strengths.SetCount(frameCount * pitchCount));
  K_TRY(KBlasGemmRowMajor(kbtNone, kbtTransposed, frameCount, pitchCount, binCount, 1, spectra.begin(),
                          hModel->harmonicFilter.begin(), 0, strengths.begin()));
  for (KInt32 t = 0; t < frameCount; t++) {
    KSPitchCandidates frame{};
    const KSingle* const spectrum = spectra.begin() + t * binCount;
    frame.power = std::accumulate(spectrum, spectrum + binCount, 0.f) / binCount;
    K_TRY(KSFindPeaks({strengths.begin() + t * pitchCount, pitchCount}, &peaks));
    std::ranges::stable_sort(peaks, std::greater(), &KSPeak::value);
    for (KInt32 i = 0; i < std::min(peaks.count, frame.count); i++) {
      frame.frequencies[i] = hModel->frequencies[hModel->firstPitch + peaks[i].position];
      frame.amplitudes[i] = peaks[i].value;
    }
    K_TRY(pFrames->Add(frame));
  }
  return 0;
}
