#include "biometrics/faces/liveness/KLSignalWindow.h"

#include <cmath>

bool KLSignalWindow::Step(KSingle value, KSingle seconds) {
  constexpr KSingle length = capacity / samplesPerSecond;
  bool isReady = false;
  sampler.Step(value, std::min(seconds, length), [&](KSingle sample) {
    groupSum += sample;
    if (++groupCount < groupLength) return;
    samples.Push(groupSum / groupLength);
    groupSum = 0;
    groupCount = 0;
    isReady = true;
  });
  return isReady;
}

KLSignal KLSmoothSignal(const KLSignal& signal) {
  KLSignal s = signal;
  for (KInt32 i = s.count - 1; i > 0; i--) s.values[i] = (s.values[i] + s.values[i - 1]) / 2;
  for (KInt32 i = 0; i < s.count - 1; i++) s.values[i] = (s.values[i] + s.values[i + 1]) / 2;
  return s;
}

KLSignal KLAutocorrelation(const KLSignal& signal) {
  const KSingle* x = signal.values;
  const KInt32 count = signal.count;
  KLSignal result;
  for (KInt32 lag = 0; lag < count; lag++) {
    KSingle product = 0, early = 0, late = 0;
    for (KInt32 i = 0; i + lag < count; i++) {
      product += x[i] * x[i + lag];
      early += x[i] * x[i];
      late += x[i + lag] * x[i + lag];
    }
    const KSingle power = std::sqrt(early * late);
    result.Push(power > 0 ? product / power : 0);
  }
  KSingle slow = result.values[0];
  for (KInt32 lag = 0; lag < count; lag++) {
    slow = 0.7f * slow + 0.3f * result.values[lag];
    result.values[lag] -= slow;
  }
  KSingle weight = 0.01f;  // of the longest lags, which few samples know
  for (KInt32 lag = count - 1; lag >= 0; lag--) {
    result.values[lag] *= weight;
    weight = std::sqrt(weight);
  }
  return result;
}

static KSingle MeanOf(const KLSignal& signal) {
  KSingle sum = 0;
  for (const KSingle value : signal.Span()) sum += value;
  return signal.count > 0 ? sum / KSingle(signal.count) : 0;
}

KSingle KLCovariance(const KLSignal& a, const KLSignal& b) {
  const KInt32 count = std::min(a.count, b.count);
  const KSingle meanA = MeanOf(a), meanB = MeanOf(b);
  KSingle sum = 0;
  for (KInt32 i = 0; i < count; i++) sum += (a.values[i] - meanA) * (b.values[i] - meanB);
  return count > 0 ? sum / KSingle(count) : 0;
}

KSingle KLCorrelation(const KLSignal& a, const KLSignal& b) {
  const KSingle power = std::sqrt(KLCovariance(a, a) * KLCovariance(b, b));
  return power > 0 ? KLCovariance(a, b) / power : 0;
}

KSingle KLAmplitude(const KLSignal& signal) {
  KLSignal sizes = signal;
  for (KSingle& value : sizes.values) value = std::abs(value);
  return MeanOf(sizes) - MeanOf(signal);
}
