#include "biometrics/voices/KSNoiseEstimator.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>

namespace {

constexpr KInt32 binCount = ksNoiseBinCount;
constexpr KInt32 partLength = 12, partCount = 8, length = partLength * partCount;  // of the window, in frames
constexpr KDouble frameStep = 0.016;                                               // seconds
// The mean of the least of so many values: the estimate makes up for it.
constexpr KSingle lengthBias = 0.87687f, partBias = 0.63754f;
constexpr KSingle unknown = 1e30f;

struct Bin {
  KSingle smooth, mean, meanSquare;  // of the power
  KSingle noise;
  KSingle least = unknown, leastOfPart = unknown, candidate;
  KSingle parts[partCount];
  bool hasNewLeast = false;

  explicit Bin(KSingle power = 0)
      : smooth(power), mean(power), meanSquare(power * power), noise(power), candidate(power) {
    std::ranges::fill(parts, unknown);
  }
};

// In digital silence there is nothing to compare: both are the same.
KSingle GetRatio(KSingle a, KSingle b) { return a == b ? 1 : a / b; }

KSingle GetCloseness(KSingle ratio) { return 1 / ((ratio - 1) * (ratio - 1) + 1); }

KSingle GetSum(std::span<const Bin> bins, KSingle Bin::*member) {
  return std::accumulate(bins.begin(), bins.end(), 0.f,
                         [=](KSingle sum, const Bin& bin) { return sum + bin.*member; });
}

// The faster the power changes, the less of the old one is kept.
void Smooth(std::span<Bin> bins, const KSingle* arPower, KSingle correction) {
  static const KSingle most = KSingle(std::exp(-frameStep / 0.392)),
                       leastWhenLoud = KSingle(std::exp(-frameStep / 0.0133)),
                       mostOfMean = KSingle(std::exp(-frameStep / 0.0717));
  const KDouble snr = GetRatio(GetSum(bins, &Bin::smooth), GetSum(bins, &Bin::noise));
  const KSingle least = std::min(leastWhenLoud, KSingle(std::pow(snr, -frameStep / 0.064)));
  for (KSizeType k = 0; k < bins.size(); k++) {
    Bin& bin = bins[k];
    const KSingle kept = std::max(most * correction * GetCloseness(GetRatio(bin.smooth, bin.noise)), least);
    const KSingle keptOfMean = std::min(kept * kept, mostOfMean);
    bin.smooth = std::lerp(arPower[k], bin.smooth, kept);
    bin.mean = std::lerp(bin.smooth, bin.mean, keptOfMean);
    bin.meanSquare = std::lerp(bin.smooth * bin.smooth, bin.meanSquare, keptOfMean);
  }
}

// How much the least of `count` values lies below their mean, for power that varies so much.
KSingle GetBias(KInt32 count, KSingle bias, KSingle variation) {
  return 1 + 2 * KSingle(count - 1) * (1 - bias) / (1 / variation - 2 * bias);
}

// How far the noise may rise from one part to the next.
KSingle GetMostRise(KSingle variation) {
  constexpr struct {
    KSingle variation, decibelsPerSecond;
  } table[] = {{0.03f, 47}, {0.05f, 31.4f}, {0.06f, 15.7f}, {std::numeric_limits<KSingle>::infinity(), 4.1f}};
  const auto row = std::ranges::find_if(table, [=](const auto& r) { return variation < r.variation; });
  return KSingle(std::pow(10, row->decibelsPerSecond * partLength * frameStep / 10));
}

void EndPart(Bin& bin, KInt32 part, bool isNewLeast, KSingle mostRise) {
  bin.parts[part] = bin.least;
  bin.candidate = std::ranges::min(bin.parts);
  if (bin.hasNewLeast && !isNewLeast && bin.leastOfPart < mostRise * bin.candidate &&
      bin.leastOfPart > bin.candidate) {
    bin.candidate = bin.leastOfPart;
    std::ranges::fill(bin.parts, bin.candidate);
  }
  bin.hasNewLeast = false;
  bin.least = unknown;
}

void Track(std::span<Bin> bins, KInt32 frame) {
  KSingle variations[binCount], sum = 0;
  const KSingle leastVariation = 1 / 14.f / KSingle(frame + 1);
  for (KSizeType k = 0; k < bins.size(); k++) {
    const Bin& bin = bins[k];
    const KSingle variation =
        (bin.meanSquare - bin.mean * bin.mean) / (2 * bin.noise * bin.noise);  // of silence: no number
    sum += variations[k] = std::max(std::min(0.5f, variation), leastVariation);
  }
  const KSingle meanVariation = sum / binCount, correction = 1 + 2.12f * std::sqrt(meanVariation);
  const KInt32 place = frame % partLength;  // the first frame ends a part of its own
  for (KSizeType k = 0; k < bins.size(); k++) {
    Bin& bin = bins[k];
    const KSingle power = bin.smooth * correction, value = power * GetBias(length, lengthBias, variations[k]);
    const bool isNewLeast = value < bin.least;
    if (isNewLeast) {
      bin.least = value;
      bin.leastOfPart = power * GetBias(partLength, partBias, variations[k]);
    }
    if (place == 0) {
      EndPart(bin, frame / partLength % partCount, isNewLeast, GetMostRise(meanVariation));
    } else if (place > 1) {
      bin.hasNewLeast |= isNewLeast;
      bin.noise = bin.candidate = std::min(bin.leastOfPart, bin.candidate);
    }
  }
}

// High frequencies that last are no noise to learn from.
KResult FindHiss(std::span<const KSingle> power, KInt32 frameCount, KListOf<KUInt8>* pIsHiss) {
  constexpr KInt32 firstBin = 79, runLength = 10, mostInRun = 6;
  constexpr KSingle mostPower = 5;
  KListOf<KUInt8> isActive;
  K_TRY(isActive.SetCount(frameCount));
  K_TRY(pIsHiss->SetCount(frameCount));
  for (KInt32 t = 0; t < frameCount; t++) {
    const KSingle* const row = power.data() + t * binCount;
    isActive[t] = std::accumulate(row + firstBin, row + binCount, 0.f) > mostPower;
  }
  for (KInt32 t = 0; t < frameCount - runLength; t++)
    if (std::count(&isActive[t], &isActive[t] + runLength, 1) > mostInRun)
      std::fill_n(&(*pIsHiss)[t], runLength, 1);
  return 0;
}

}  // namespace

KResult KSEstimateNoisePsd(std::span<const KSingle> power, std::span<const KUInt8> isLoud, bool beginsVoiced,
                           std::span<KSingle> noise) {
  constexpr KInt32 beginning = 10;
  static const KSingle leastCorrection = KSingle(std::exp(-frameStep / 0.0449));
  const KInt32 frameCount = KInt32(power.size()) / binCount;
  if (frameCount == 0) return 0;
  KListOf<KUInt8> isHiss;
  KListOf<Bin> bins;
  K_TRY(FindHiss(power, frameCount, &isHiss));
  for (const KSingle value : power.first(binCount)) K_TRY(bins.Add(Bin(value)));
  KSingle correction = 1;
  for (KInt32 t = 0; t < frameCount; t++) {
    const KSingle* const row = power.data() + t * binCount;
    const KSingle closeness =
        GetCloseness(GetRatio(GetSum(bins.Span(), &Bin::smooth), std::accumulate(row, row + binCount, 0.f)));
    correction = std::lerp(std::max(closeness, leastCorrection), correction, leastCorrection);
    const bool isHeld = (t > 0 && isHiss[t]) || isLoud[KSizeType(t)] || (t < beginning && beginsVoiced);
    if (!isHeld) Smooth(bins.Span(), row, correction);
    Track(bins.Span(), t);
    std::ranges::transform(bins, noise.data() + t * binCount, &Bin::noise);
  }
  return 0;
}
