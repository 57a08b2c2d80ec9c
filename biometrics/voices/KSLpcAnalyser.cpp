#include "biometrics/voices/KSLpcAnalyser.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "core/base/KVectorised.h"

namespace {

constexpr KInt32 order = KSLpcAnalyser::order;
constexpr KInt32 laneCount = 28;  // delays of 0 to the order, and some more that fill vectors
constexpr KDouble silence = 1e-11;

// How a frame goes with itself at each delay. There are zeros around it, a lane long.
K_VECTORISED void Correlate(const KDouble* frame, KInt32 count, KDouble* arSums) {
  KDouble sums[laneCount] = {};
  for (KInt32 j = 0; j < count; j++)
    for (KInt32 k = 0; k < laneCount; k++) sums[k] += frame[j] * frame[j + k];
  std::copy_n(sums, laneCount, arSums);
}

// The same with a chain of all-pass filters in place of the delays, from the end of the frame on. In each
// step a filter is one sample behind the one before it, so that all are calculated side by side.
K_VECTORISED void CorrelateWarped(const KDouble* frame, KInt32 count, KDouble warping, KDouble* arSums) {
  KDouble sums[laneCount] = {}, chain[laneCount + 1] = {}, before[laneCount] = {};  // what came out of each
  for (KInt32 i = count - 1; i >= -order; i--) {
    KDouble next[laneCount];
    for (KInt32 k = 0; k < laneCount; k++) next[k] = before[k] - warping * (chain[k] - chain[k + 1]);
    for (KInt32 k = 0; k < laneCount; k++) before[k] = chain[k];
    chain[0] = frame[i];
    for (KInt32 k = 0; k < laneCount; k++) chain[k + 1] = next[k];
    for (KInt32 k = 0; k < laneCount; k++) sums[k] += frame[i + k] * chain[k];
  }
  std::copy_n(sums, laneCount, arSums);
}

// Solves for the weights of the previous samples that predict the next one best.
bool Predict(const KDouble* arCorrelation, KDouble* arWeights) {
  KDouble a[order + 1] = {1}, error = arCorrelation[0];
  if (!(error > silence)) return false;
  for (KInt32 i = 1; i <= order; i++) {
    KDouble sum = 0;
    for (KInt32 j = 0; j < i; j++) sum += a[j] * arCorrelation[i - j];
    const KDouble reflection = -sum / error;
    if (!(std::fabs(reflection) <= 1)) return false;
    KDouble previous[order + 1];
    std::copy_n(a, i + 1, previous);
    for (KInt32 j = 1; j <= i; j++) a[j] += reflection * previous[i - j];
    error *= 1 - reflection * reflection;
  }
  for (KInt32 j = 1; j <= order; j++) arWeights[j] = -a[j];
  return true;
}

}  // namespace

KResult KSLpcAnalyser::GetCepstrum(std::span<const KDouble> samples, KDouble* arCepstrum, bool* pHasResult) {
  if (samples.size() <= order) return KErrorReportW(keInvalidOperation);
  K_TRY(TakeFrame(samples));
  const KInt32 count = KInt32(samples.size());
  KDouble correlation[laneCount], weights[order + 1];
  if (warping == 0)
    Correlate(frame.begin() + laneCount, count, correlation);
  else
    CorrelateWarped(frame.begin() + laneCount, count, warping, correlation);
  for (KDouble& value : correlation) value /= count;
  *pHasResult = Predict(correlation, weights);
  if (!*pHasResult) return 0;
  for (KInt32 i = 1; i <= order; i++) {  // the last weight is not used
    KDouble value = i < order ? weights[i] : 0;
    for (KInt32 j = 1; j < i; j++) value += (1 - KDouble(j) / i) * weights[j] * arCepstrum[i - j - 1];
    arCepstrum[i - 1] = value;
  }
  return 0;
}

KResult KSLpcAnalyser::TakeFrame(std::span<const KDouble> samples) {
  const KInt32 count = KInt32(samples.size());
  if (warping > 0 && window.count != count) {
    K_TRY(window.SetCount(count));
    for (KInt32 i = 0; i < count; i++)
      window[i] = 0.56 - 0.44 * std::cos(2 * std::numbers::pi * i / (count - 1));
  }
  K_TRY(frame.SetCount(count + 2 * laneCount));
  std::ranges::fill(frame, 0);
  for (KInt32 i = 0; i < count; i++)
    frame[laneCount + i] = samples[KSizeType(i)] * (warping > 0 ? window[i] : 1);
  return 0;
}
