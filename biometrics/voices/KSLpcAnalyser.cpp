#include "biometrics/voices/KSLpcAnalyser.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace {

constexpr KInt32 order = KSLpcAnalyser::order;
constexpr KDouble silence = 1e-11;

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
  KDouble correlation[order + 1], weights[order + 1];
  K_TRY(Correlate(correlation));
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
  K_TRY(frame.SetCount(count));
  for (KInt32 i = 0; i < count; i++) frame[i] = samples[KSizeType(i)] * (warping > 0 ? window[i] : 1);
  return 0;
}

// With itself, farther back each time. Warped, a chain of all-pass filters takes the place of the delays.
KResult KSLpcAnalyser::Correlate(KDouble* arCorrelation) {
  const KInt32 count = frame.count;
  if (warping != 0) K_TRY(warped.CopyFrom(frame));
  for (KInt32 k = 0; k <= order; k++) {
    KDouble sum = 0;
    if (warping == 0) {
      for (KInt32 j = 0; j < count - k; j++) sum += frame[j] * frame[j + k];
    } else {
      KDouble next = 0, filteredNext = 0;  // behind the end there is silence
      for (KInt32 j = count - 1; j >= 0; j--) {
        if (k > 0) {
          const KDouble value = warped[j];
          warped[j] = filteredNext = next - warping * (value - filteredNext);
          next = value;
        }
        sum += frame[j] * warped[j];
      }
    }
    arCorrelation[k] = sum / count;
  }
  return 0;
}
