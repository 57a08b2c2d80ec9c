#include "biometrics/voices/KSPhraseFeatures.h"

#include <algorithm>
#include <cmath>

#include "biometrics/fingers/segmentation/KSmoothExpo.h"
#include "biometrics/voices/KSLpcAnalyser.h"
#include "biometrics/voices/KSMatching.h"

namespace {

constexpr KInt32 digitCount = KSLpcAnalyser::order, envelopeStep = 4, envelopeReach = 6;
constexpr KDouble trendDecay = 0.9;       // of the weights from frame to frame
constexpr KDouble shortestPhrase = 0.25;  // seconds
constexpr KDouble weakestEnergy = 1;

using Samples = std::span<const KDouble>;

struct Frame {
  KInt32 start;
  KDouble energy;
};

// The sum of all steps that came so far, weighted by distance.
struct SideSum {
  const KSmoothExpoFilter<KDouble>& filter;
  KDouble sum = 0, slope = 0;
  bool isEmpty = true;

  KDouble Add(KDouble step) {
    if (std::exchange(isEmpty, false)) {
      sum = filter.endSum * step;
      return slope = filter.endSlope * step;
    }
    slope = filter.decay * (slope + sum);
    sum = filter.decay * sum + step;
    return slope;
  }
};

// How loud the phrase is around every fourth sample: as loud as the quieter side.
KResult GetEnvelope(Samples x, KInt32 frameLength, HKSmoothExpo hSmoother, KListOf<KDouble>* pEnvelope) {
  const KInt32 count = (KInt32(x.size()) - envelopeReach) / envelopeStep;
  const auto stepAt = [=](KInt32 i) {
    const KDouble* const at = &x[KSizeType(envelopeStep * i)];
    return std::fabs(at[5] - at[1]) / 3 + std::fabs(at[4] - at[2]) / 2 + std::fabs(at[6] - at[0]) / 6;
  };
  K_TRY(pEnvelope->SetCount(count));
  K_TRY(KSmoothExpoSetSigma(hSmoother, frameLength / 2));
  const KSmoothExpoFilter<KDouble>& filter = hSmoother->doubles;
  KListOf<KDouble>& envelope = *pEnvelope;
  SideSum before{filter}, after{filter};
  for (KInt32 i = 0; i < count; i++) envelope[i] = before.Add(stepAt(i));
  for (KInt32 i = count - 1; i >= 0; i--)
    envelope[i] = std::min(envelope[i], after.Add(stepAt(i))) * 0.25 /
                  filter.endSlope;  // the weights add up to twice that
  envelope[0] = envelope[1] + 1;
  envelope[count - 1] = envelope[count - 2] + 1;
  return 0;
}

// Leaves out what stands still.
KResult FindFrames(Samples x, const KListOf<KDouble>& envelope, KDouble step, KInt32 length,
                   KListOf<Frame>* pFrames) {
  const auto loudnessAt = [&](KInt32 sample) {
    return envelope[std::min(sample / envelopeStep, envelope.count - 1)];
  };
  KDouble at = step;
  for (KInt32 k = 2; std::floor(at) + length + step < KDouble(x.size()); at = k++ * step + 1.5) {
    const KInt32 start = KInt32(at);
    KInt32 repeatCount = 0;
    KDouble energy = loudnessAt(start);
    for (KInt32 j = start; j < start + length; j++) {
      energy += loudnessAt(j);
      repeatCount += x[KSizeType(j - 1)] == x[KSizeType(j)];
    }
    if (2 * repeatCount < length) K_TRY(pFrames->Add({start, energy / length}));
  }
  return 0;
}

// So that about `most` of the frames reach it.
KResult GetThreshold(const KListOf<Frame>& frames, KInt32 most, KDouble* pThreshold) {
  KListOf<KDouble> energies;
  for (const Frame& frame : frames) K_TRY(energies.Add(frame.energy));
  const auto strongCount =
      std::ranges::count_if(energies, [](KDouble energy) { return energy >= weakestEnergy; });
  *pThreshold = weakestEnergy;
  if (strongCount <= most) return 0;
  KDouble* const rank = energies.begin() + (energies.count - most);
  std::nth_element(energies.begin(), rank, energies.end());
  *pThreshold = *rank;
  return 0;
}

// How a part of the phrase bends. Samples around it take part as far as they weigh anything.
class Bends {
 public:
  Bends(Samples samples, HKSmoothExpo h) : x(samples), hSmoother(h) {}

  KResult Take(KSizeType start, KSizeType length) {
    constexpr KDouble reach = 64;  // at that many sigmas, weights have fallen below the last bit of any sum
    const KSizeType margin = KSizeType(reach * hSmoother->sigma) + 1;
    first = start - std::min(start, margin);
    const Samples part = x.subspan(first, std::min(start + length + margin, x.size()) - first);
    K_TRY(values.SetCount(KInt32(part.size())));
    return KSmoothExpoFilterDouble(hSmoother, values.count, part.data(), nullptr, values.begin());
  }
  Samples At(KSizeType start, KSizeType length) const { return values.Span().subspan(start - first, length); }

 private:
  Samples x;
  HKSmoothExpo hSmoother;
  KSizeType first = 0;
  KListOf<KDouble> values;
};

// A row for each digit: the cepstra of all frames, and zeros for those that have none.
KResult GetCepstra(Bends signal, const KListOf<Frame>& frames, KInt32 length, KDouble warping,
                   KListOf<KDouble>* pRows) {
  constexpr KInt32 samplesAtATime = 1 << 16;  // a phrase can last an hour
  KSLpcAnalyser analyser;
  analyser.warping = warping;
  if (frames.count > K_INT_MAX / digitCount) return KErrorReportW(keOverflow);
  K_TRY(pRows->SetCount(digitCount * frames.count));
  for (KInt32 i = 0, taken = -samplesAtATime; i < frames.count; i++) {
    const KInt32 start = frames[i].start;
    if (start - taken >= samplesAtATime) {
      K_TRY(signal.Take(KSizeType(start), KSizeType(samplesAtATime + length)));
      taken = start;
    }
    KDouble cepstrum[digitCount] = {};
    bool hasResult = false;
    if (frames[i].energy > 0)
      K_TRY(analyser.GetCepstrum(signal.At(KSizeType(start), KSizeType(length)), cepstrum, &hasResult));
    for (KInt32 r = 0; r < digitCount; r++) (*pRows)[r * frames.count + i] = hasResult ? cepstrum[r] : 0;
  }
  return 0;
}

// A digit is there where a frame differs from the trend by more than its neighbours do.
KResult AddDigits(KInt32 digit, KListOf<KDouble>& scratch, HKSmoothExpo hTrend, std::span<KDouble> row,
                  KUInt64* arElements) {
  const KInt32 count = KInt32(row.size());
  K_TRY(scratch.SetCount(2 * count));
  KDouble *const trend = scratch.begin(), *const spread = trend + count;
  K_TRY(KSmoothExpoFilterDouble(hTrend, count, row.data(), trend, nullptr));
  for (KInt32 i = 0; i < count; i++) {
    row[KSizeType(i)] -= trend[i];
    trend[i] = std::sqrt(std::fabs(row[KSizeType(i)]));
  }
  K_TRY(KSmoothExpoFilterDouble(hTrend, count, trend, spread, nullptr));
  for (KInt32 i = 0; i < count; i++)
    if (trend[i] > spread[i])
      arElements[i] |= KUInt64(1) << (digitCount + digit) | KUInt64(row[KSizeType(i)] > 0) << digit;
  return 0;
}

}  // namespace

KResult KSExtractPhraseFeatures(const KSParamsExtract& params, KInt32 sampleRate, std::span<KDouble> x,
                                KSBinaryFeatures* pFeatures, bool* pHasEnough) {
  *pHasEnough = false;
  if (x.size() > K_INT_MAX) return KErrorReportW(keOverflow);
  if (params.frameDuration * sampleRate >= KDouble(x.size())) return 0;
  const KInt32 frameLength = KInt32(std::lround(params.frameDuration * sampleRate));
  if (envelopeStep * KInt64(frameLength) > (KInt64(x.size()) - envelopeReach) / envelopeStep) return 0;
  x.front() = x[1];
  x.back() = x[x.size() - 2];
  KRef<KSmoothExpo> smoother, trend;
  K_TRY(KSmoothExpoCreate(smoother.Out()));
  K_TRY(KSmoothExpoCreate(trend.Out()));
  K_TRY(KSmoothExpoSetSigma(trend, -1 / std::log(trendDecay)));

  KListOf<KDouble> envelope, cepstra, scratch;
  KListOf<Frame> frames;
  const KDouble fewestFrames = shortestPhrase / params.frameStep;
  K_TRY(GetEnvelope(x, frameLength, smoother, &envelope));
  K_TRY(FindFrames(x, envelope, params.frameStep * sampleRate, frameLength, &frames));
  if (frames.count < fewestFrames) return 0;
  KDouble threshold;
  K_TRY(GetThreshold(frames, params.maximalBinFrames, &threshold));
  const auto isKept = [&](const Frame& frame) { return frame.energy >= threshold; };

  constexpr KInt32 vectorCount = std::extent_v<decltype(KSParamsExtract::lambdas)>;
  KSBinaryFeatures& features = *pFeatures;
  features.digitCount = digitCount;
  features.sampleRate = sampleRate;
  features.vectorCount = vectorCount;
  features.elementCount = std::min(KInt32(std::ranges::count_if(frames, isKept)), params.maximalBinFrames);
  if (features.elementCount < std::min<KDouble>(fewestFrames, params.maximalBinFrames))
    return 0;  // hardly a sound
  K_TRY(features.elements.Clear());
  KListOf<KUInt64> elements;
  for (KInt32 v = 0; v < vectorCount; v++) {
    K_TRY(KSmoothExpoSetSigma(smoother, params.sigmas[v]));
    K_TRY(GetCepstra({x, smoother}, frames, frameLength, params.lambdas[v], &cepstra));
    K_TRY(elements.Clear());
    K_TRY(elements.SetCount(frames.count));
    for (KInt32 r = 0; r < digitCount; r++)
      K_TRY(AddDigits(r, scratch, trend,
                      cepstra.Span().subspan(KSizeType(r * frames.count), KSizeType(frames.count)),
                      elements.begin()));
    for (KInt32 i = 0, n = 0; i < frames.count && n < features.elementCount; i++)
      if (isKept(frames[i])) {
        K_TRY(features.elements.Add(elements[i]));
        n++;
      }
  }
  *pHasEnough = true;
  return KSBinarySelfSimilarity(pFeatures);
}
