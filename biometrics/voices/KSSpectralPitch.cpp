/*
 * Estimates the spacing of harmonics in a spectrum, as a fraction of bins. Process runs its stages
 * in a fixed order, each reading what the one before left in the object: levels, smoothed levels,
 * peaks with their widths, limits for each step, scores and the final choice. A step is a
 * candidate spacing in whole bins from minBin to maxBin, and a peak counts for those steps that
 * its width covers. Init sizes the buffers and has to succeed before.
 */
#include "biometrics/voices/KSSpectralPitch.h"

#include <cmath>
#include <numbers>

namespace {

constexpr KDouble powerFloor = 0.0078125;  // what counts as 0 dB
constexpr KDouble levelSum = 10000;        // of a normalised spectrum
constexpr KDouble highBandScale = 2 / 0.13069096604865776;
constexpr KInt32 smoothing = 4;  // bins to each side that weigh nothing any more

KSingle ToDecibels(KDouble power) { return KSingle(10 * std::log10(power)); }

}  // namespace

KResult KSSpectralPitch::Init(KInt32 newHarmonicLimit, KInt32 newBinCount, KInt32 newMinBin, KInt32 newMaxBin,
                              KSingle newProminence) {
  harmonicLimit = newHarmonicLimit;
  binCount = newBinCount;
  minBin = newMinBin;
  maxBin = newMaxBin;
  prominence = newProminence;
  binCap = std::min(harmonicLimit * maxBin, binCount - maxBin);
  widthCap = (3 * maxBin + 1) / 2;
  // One more than the other lists, because TakeLevels also reads the bin at binCount, and so needs
  // binCount + 1 values in `re` and `im`.
  K_TRY(levels.SetCount(binCount + 1));
  K_TRY(smoothed.SetCount(binCount));
  K_TRY(widths.SetCount(binCount));
  K_TRY(limits.SetCount(widthCap + 1));
  K_TRY(counts.SetCount(maxBin + 1));
  K_TRY(scores.SetCount(maxBin + 1));
  K_TRY(sums.SetCount(maxBin + 1));
  KSizeType size;
  // `peaks` is a table with a row of binCount for each step from 0 to maxBin, so the product is
  // checked before it becomes a 32-bit count.
  K_TRY(KArraySize(KSizeType(maxBin) + 1, binCount, &size));
  if (size > K_INT_MAX) return KErrorReportW(keOverflow);
  K_TRY(peaks.SetCount(KInt32(size)));
  Reset();
  return 0;
}

void KSSpectralPitch::Reset() {
  best = secondary = 0;
  bestScore = secondaryScore = quality = pitchBin = secondaryPitchBin = highBandLevel = 0;
}

void KSSpectralPitch::Process(const KDouble* re, const KDouble* im) {
  TakeLevels(re, im);
  Smooth();
  FindPeaks();
  SpreadLimits();
  ScoreSteps();
  ChooseSteps();
}

void KSSpectralPitch::TakeLevels(const KDouble* re, const KDouble* im) {
  KDouble sum = 0;
  KSingle highBand = 0;
  for (KInt32 k = binCount; k >= 0; k--) {
    const KDouble power = re[k] * re[k] + im[k] * im[k];
    // The floor keeps levels from being negative and the logarithm away from zero.
    levels[k] = power > powerFloor ? ToDecibels(power / powerFloor) : 0;
    sum += levels[k];
    if (k >= minBin && k < binCount) highBand += KSingle(KDouble(k) * k * power);
  }
  // After this the levels no longer depend on loudness, so one prominence fits loud and faint
  // frames. In silence all levels are 0, and the lower bound avoids a division by zero.
  const KDouble scale = levelSum / std::max(sum, 1e-11);
  for (KSingle& level : levels) level = KSingle(scale * level);
  const KDouble band = highBandScale * highBand / std::pow(KDouble(binCount - minBin), 3);
  highBandLevel = band >= 1 ? ToDecibels(band) : 0;
}

// Bin 0 holds the highest value from here on.
void KSSpectralPitch::Smooth() {
  KDouble weights[smoothing];
  // The weights are 1, 0.854, 0.5 and 0.146. With both sides they add up to 4, so a flat spectrum
  // comes out four times as high, and the prominence is measured on that scale.
  for (KInt32 i = 0; i < smoothing; i++) weights[i] = (1 + std::cos(std::numbers::pi * i / smoothing)) / 2;
  for (KInt32 j = 0; j < binCount; j++) {
    KDouble sum = 0;
    for (KInt32 i = 1 - smoothing; i < smoothing; i++) {
      // Bins beyond either end are mirrored: -2 reads 2, and binCount + 2 reads binCount - 2.
      const KInt32 bin = std::abs(j + i);
      sum += levels[bin > binCount ? 2 * binCount - bin : bin] * weights[std::abs(i)];
    }
    smoothed[j] = KSingle(sum);
  }
  // Makes bin 0 the start of the harmonic series. Its width in FindPeaks then reaches to just
  // before the strongest bin, so with a maximum at bin 12 it is 11 unless capped.
  smoothed[0] = *std::ranges::max_element(smoothed);
}

void KSSpectralPitch::FindPeaks() {
  const KInt32 last = binCount - 1, most = std::min(widthCap, last);
  std::ranges::fill(limits, 0);
  widths[0] = widths[last] = 0;
  while (widths[0] < most && smoothed[widths[0] + 1] < smoothed[0]) widths[0]++;
  while (widths[last] < most && smoothed[last - widths[last] - 1] <= smoothed[last]) widths[last]++;
  for (KInt32 c = last - 1; c > 0; c--) {
    widths[c] = 0;
    // Of equal neighbours only the highest bin counts as the peak.
    if (smoothed[c - 1] > smoothed[c] || smoothed[c + 1] >= smoothed[c]) continue;
    widths[c] = GetPeakWidth(c);
    KInt32& limit = limits[widths[c]];
    // Keeps the lowest peak of this width above binCap, and 0 where there is none.
    if (c > binCap && (limit < 1 || c < limit)) limit = c;
  }
}

// The width is the distance over which no bin to either side rises above the peak; on the upper
// side even an equal one ends it. Peaks narrower than minBin can't serve any step and get 0.
KInt32 KSSpectralPitch::GetPeakWidth(KInt32 bin) const {
  const KSingle* const at = smoothed.begin() + bin;
  const KInt32 reach = std::min({bin, binCount - 1 - bin, widthCap});
  KInt32 width = 1;
  while (width < reach && at[-width] <= *at && at[width] < *at) width++;
  if (width < minBin) return 0;
  const KSingle floor = *at - prominence;
  bool falls[2] = {};
  // Both sides must fall by the prominence somewhere within reach, which may be beyond the width.
  for (KInt32 k = 1; k < reach; k++) {
    falls[0] |= at[-k] < floor;
    falls[1] |= at[k] < floor;
  }
  return falls[0] && falls[1] ? width : 0;
}

// From the lowest high peak of each width to the last bin that counts for each step.
void KSSpectralPitch::SpreadLimits() {
  KInt32 widest = widthCap;
  while (widest >= 0 && limits[widest] < 1) widest--;
  if (widest >= 0) {
    // Each width takes the lowest limit of itself and all wider ones, so limits never shrink as
    // the width grows. ScoreSteps relies on that.
    std::fill(limits.begin() + widest + 1, limits.end(), limits[widest]);
    for (KInt32 j = widest - 1; j >= 0; j--)
      if (limits[j] < 1 || limits[j + 1] < limits[j]) limits[j] = limits[j + 1];
  }
  for (KInt32 v = maxBin; v >= 0; v--) {
    const KInt32 e = limits[v];
    // With a harmonicLimit of 4, step 10 and a limit of 100 give (80 + 100 + 1) / 2 = 90.
    limits[v] = e > 0 ? (std::min(e, 2 * harmonicLimit * v) + e + 1) / 2 : binCap;
  }
}

void KSSpectralPitch::ScoreSteps() {
  std::ranges::fill(counts, 0);
  std::ranges::fill(sums, 0);
  std::ranges::fill(scores, 0);
  for (KInt32 bin = 0; bin < binCount; bin++)
    for (KInt32 v = std::min(widths[bin], maxBin); v >= minBin; v--) {
      // Smaller steps have limits no higher than this one, so none of them could take the bin
      // either.
      if (limits[v] > 0 && limits[v] < bin) break;
      KInt32 *const list = PeaksOf(v), n = ++counts[v];
      list[n - 1] = bin;
      // Peaks at 0, 20 and 40 add 20. At 0, 20 and 42 they add only 21 - 8 = 13.
      if (n >= 3) sums[v] += std::max(KSGetEvenness(list[n - 3], list[n - 2], bin), 0.f);
    }
  for (KInt32 v = minBin; v <= maxBin; v++) {
    if (sums[v] <= 0) continue;
    const KInt32 *const list = PeaksOf(v), n = counts[v];
    // A positive sum implies three peaks, so the indices hold. Peaks at 0, 20, 40 and 60 sum to 40
    // over a span of 40 and score 1, unless the limit asks for a longer span, which lowers steps
    // whose peaks end early.
    scores[v] =
        sums[v] / std::max(KSingle(list[n - 1] + list[n - 2] - list[1]) / 2, KSingle(limits[v] - 3 * v / 2));
  }
}

void KSSpectralPitch::ChooseSteps() {
  // Equal scores favour the smallest step, and without any score this is minBin.
  best = KInt32(std::max_element(scores.begin() + minBin, scores.end()) - scores.begin());
  secondary = KSGetSecondary(scores.begin(), minBin, maxBin, best);
  secondaryScore = scores[secondary];
  // Both calls overwrite the quality and the scratch row, so the best step has to come last.
  secondaryPitchBin = GetSpacing(secondary);
  bestScore = scores[best];
  pitchBin = GetSpacing(best);  // the quality is that of the best step
  if (pitchBin <= 0) pitchBin = KSingle(minBin);
}

// The step as a fraction of bins that most peaks are whole multiples of.
KSingle KSSpectralPitch::GetSpacing(KInt32 step) {
  quality = 0;
  const KInt32 n = counts[step];
  if (n < 2) return KSingle(step - minBin) / KSingle(maxBin - minBin);
  const KInt32* const list = PeaksOf(step);
  KInt32* const differences = PeaksOf(0);  // no peaks are kept for a step of nothing
  for (KInt32 i = 1; i < n; i++) differences[i - 1] = list[i] - list[i - 1];
  const KSingle median = KSGetMedian(std::span(differences, KSizeType(n - 1)));
  const KInt32 limit = limits[step] > 0 ? limits[step] : binCap + step;
  KSingle result = median, bestMisfit = 0.5;
  KInt32 bestCount = 0;
  for (KInt32 j = 1; j < n && list[j] <= limit; j++) {
    // Peaks at 0, 20, 41 and 60 have the median 20. The third is two steps away and proposes 20.5.
    const KSingle spacing = KSingle(list[j]) / std::max(1.f, std::floor(KSingle(list[j]) / median + 0.5f));
    if (std::fabs(spacing - result) < 1e-6f) continue;
    KSingle misfit = 0;
    KInt32 count = 0;
    for (; count + 1 < n && list[count + 1] <= limit; count++) {
      const KSingle multiple = KSingle(list[count + 1]) / spacing;
      misfit += std::fabs(multiple - std::floor(multiple + 0.5f));
    }
    // At least one peak was counted, since the list ascends and list[j] is within the limit.
    misfit /= KSingle(count);
    const bool needsMore = 2 * bestCount < harmonicLimit;
    // While the best spacing rests on few peaks, one that explains more wins even with a worse
    // fit. After that only a smaller misfit does.
    if (!(count > bestCount && needsMore) && misfit >= bestMisfit) continue;
    result = spacing;
    bestMisfit = misfit;
    if (needsMore) bestCount = count;
  }
  // A mean misfit of a quarter step or more leaves no quality.
  quality = std::max(0.f, 1 - 4 * bestMisfit);
  return result;
}
