#include "biometrics/voices/KSParamsXVExtract.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>

#include "knet/KBlas.h"

namespace {

using Frame = std::span<KSingle>;

struct Format {
  KInt32 sampleRate, frameLength, hop;
};
constexpr Format formats[] = {{8000, 200, 80},   {11025, 276, 110},  {16000, 400, 160}, {22050, 551, 221},
                              {32000, 800, 320}, {44100, 1102, 441}, {48000, 1200, 480}};

KSingle GetPeak(const KSParamsXVExtract& params, std::span<const KSSegment> segments) {
  KSingle peak = 0;
  for (const auto& [start, end] : segments) {
    if (end - start <= 2) continue;
    const KInt64 rate = params.sampleRate, first = start * rate / 100 + 1,
                 last = std::min<KInt64>(end * rate / 100, params.samples.count - 1);
    for (KInt64 i = first; i <= last; i++) peak = std::max(peak, std::abs(params.samples[KInt32(i)]));
  }
  return peak;
}

// Comes near the range of 16 bits. Quiet speech goes further down: the models have learnt it so.
KSingle GetScale(KSingle peak) {
  constexpr KSingle full = 32768;
  return peak > 0 ? full * std::exp2(std::ceil(std::log2(peak))) : full;
}

KResult MakeTables(KSParamsXVExtract& params) {
  const KDouble turn = 2 * std::numbers::pi * 8000 / 256 / params.sampleRate;
  K_TRY(params.cosines.SetCount(ksBinCount16K * params.frameLength));
  K_TRY(params.sines.SetCount(params.cosines.count));
  for (KInt32 bin = 0, k = 0; bin < ksBinCount16K; bin++)
    for (KInt32 i = 0; i < params.frameLength; i++, k++) {
      params.cosines[k] = KSingle(std::cos(turn * bin * i));
      params.sines[k] = KSingle(-std::sin(turn * bin * i));
    }
  return 0;
}

void SubtractMean(Frame frame) {
  const KSingle mean = std::accumulate(frame.begin(), frame.end(), 0.f) / KSingle(frame.size());
  for (KSingle& value : frame) value -= mean;
}

// A row of bins for each frame, once `prepare(frame, index)` has changed it.
template <class Prepare>
KResult GetPower(const KSParamsXVExtract& params, KInt32 binCount, Prepare prepare,
                 KListOf<KSingle>* pPower) {
  constexpr KInt32 mostFrames = 256;  // at a time
  const KInt32 length = params.frameLength;
  KListOf<KSingle> frames, real, imaginary;
  K_TRY(frames.SetCount(mostFrames * length));
  for (KListOf<KSingle>* list : {&real, &imaginary}) K_TRY(list->SetCount(mostFrames * binCount));
  if (params.frameCount > K_INT_MAX / binCount) return KErrorReportW(keOverflow);
  K_TRY(pPower->SetCount(params.frameCount * binCount));
  for (KInt32 start = 0; start < params.frameCount; start += mostFrames) {
    const KInt32 count = std::min(mostFrames, params.frameCount - start);
    for (KInt32 i = 0; i < count; i++) {
      const Frame frame(frames.begin() + i * length, KSizeType(length));
      std::copy_n(params.samples.begin() + (start + i) * params.hop, length, frame.begin());
      prepare(frame, start + i);
    }
    for (const auto& [table, result] : {std::pair(&params.cosines, &real), {&params.sines, &imaginary}})
      K_TRY(KBlasGemmRowMajor(kbtNone, kbtTransposed, count, binCount, length, 1, frames.begin(),
                              table->begin(), 0, result->begin()));
    for (KInt32 i = 0; i < count * binCount; i++)
      (*pPower)[start * binCount + i] = real[i] * real[i] + imaginary[i] * imaginary[i];
  }
  return 0;
}

KResult GetNormalisedSpectrum(const KSParamsXVExtract& params, KInt32 binCount, bool hasMean,
                              KSingle meanWeight, KSingle deviationWeight, KListOf<KSingle>* pSpectra) {
  constexpr KSingle leastDeviation = 0.00001f;
  const auto prepare = [&](Frame frame, KInt32) {
    if (!hasMean) SubtractMean(frame);
    for (KSizeType i = 0; i < frame.size(); i++)
      frame[i] *= KSingle(0.5 - 0.5 * std::cos(2 * std::numbers::pi * KDouble(i) / KDouble(frame.size())));
  };
  K_TRY(GetPower(params, binCount, prepare, pSpectra));
  for (KInt32 t = 0; t < params.frameCount; t++) {
    const Frame bins(pSpectra->begin() + t * binCount, KSizeType(binCount));
    const KSingle deviation =
        deviationWeight * std::sqrt(std::accumulate(bins.begin(), bins.end(), 0.f) / KSingle(binCount));
    for (KSingle& bin : bins) bin = std::sqrt(bin);
    const KSingle mean = meanWeight * std::accumulate(bins.begin(), bins.end(), 0.f) / KSingle(binCount);
    for (KSingle& bin : bins) bin = (bin - mean) / (deviation + leastDeviation);
  }
  return 0;
}

}  // namespace

KResult KSParamsXVExtractPrepare(KInt32 sampleRate, std::span<const KInt16> samples,
                                 std::span<const KSSegment> segments, KSParamsXVExtract* pParams) {
  K_NOT_NULL(pParams);
  const Format* const format = std::ranges::find(formats, sampleRate, &Format::sampleRate);
  if (format == std::end(formats))
    return KErrorReportW(keArgumentOutOfRange, u"Unsupported sampling frequency");
  const KInt32 count = KInt32(samples.size()), overlap = format->frameLength - format->hop;
  pParams->sampleRate = sampleRate;
  pParams->frameLength = format->frameLength;
  pParams->hop = format->hop;
  pParams->frameCount = std::max(0, (count - overlap) / format->hop);
  K_TRY(pParams->samples.SetCount(count));
  std::ranges::transform(samples, pParams->samples.begin(), [](KInt16 value) { return value / 32768.f; });
  const KSingle scale = GetScale(GetPeak(*pParams, segments));
  for (KSingle& value : pParams->samples) value *= scale;
  return MakeTables(*pParams);
}

KResult KSComputeMfcc(const KSParamsXVExtract& params, KInt32 binCount, KInt32 count, const KSingle* arWindow,
                      const KSingle* arFilterbank, const KSingle* arDctMatrix, KListOf<KSingle>* pCepstra) {
  constexpr KSingle emphasis = 0.97f, lifter = 22, silence = -5;
  KListOf<KSingle> energies, power, bands;
  K_TRY(energies.SetCount(params.frameCount));
  const auto prepare = [&](Frame frame, KInt32 index) {
    SubtractMean(frame);
    const KSingle energy = std::inner_product(frame.begin(), frame.end(), frame.begin(), 0.f);
    energies[index] = energy > 0 ? std::log(energy) : silence;
    for (KSizeType i = frame.size() - 1; i > 0; i--) frame[i] -= emphasis * frame[i - 1];
    frame[0] *= 1 - emphasis;
    for (KSizeType i = 0; i < frame.size(); i++) frame[i] *= arWindow[i];
  };
  K_TRY(GetPower(params, binCount, prepare, &power));
  K_TRY(bands.SetCount(params.frameCount * count));
  K_TRY(pCepstra->SetCount(bands.count));
  if (bands.count == 0) return 0;
  K_TRY(KBlasGemmRowMajor(kbtNone, kbtNone, params.frameCount, count, binCount, 1, power.begin(),
                          arFilterbank, 0, bands.begin()));
  for (KSingle& band : bands) band = std::log(std::max(1.f, band));
  K_TRY(KBlasGemmRowMajor(kbtNone, kbtTransposed, params.frameCount, count, count, 1, bands.begin(),
                          arDctMatrix, 0, pCepstra->begin()));
  for (KInt32 j = 0; j < count; j++) {
    const KSingle weight = 1 + lifter / 2 * KSingle(std::sin(std::numbers::pi * j / lifter));
    for (KInt32 t = 0; t < params.frameCount; t++) {
      KSingle& value = (*pCepstra)[t * count + j];
      value = j == 0 ? energies[t] : value * weight;
    }
  }
  return 0;
}

KResult KSComputeNormalizedSpectrum16K(const KSParamsXVExtract& params, KListOf<KSingle>* pSpectra) {
  return GetNormalisedSpectrum(params, ksBinCount16K, false, 1, 1, pSpectra);
}

KResult KSComputeNormalizedSpectrum8K(const KSParamsXVExtract& params, KListOf<KSingle>* pSpectra) {
  return GetNormalisedSpectrum(params, ksBinCount8K, true, 2, 1.41f, pSpectra);
}
