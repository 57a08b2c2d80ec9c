#include "biometrics/voices/KSResampler.h"

#include <cmath>

// A cubic spline: flat at the first sample, with a bend at the last that its neighbours suggest.
KResult KSResampler::FitCurve(const KInt16* y, KInt32 count) {
  K_TRY(pieces.SetCount(count));
  K_TRY(factors.SetCount(count));
  K_TRY(bends.SetCount(count));
  factors[0] = -0.5;
  bends[0] = 3 * (y[1] - y[0]);
  for (KInt32 j = 1; j < count - 1; j++) {
    const KDouble q = factors[j - 1] + 4;
    factors[j] = -1 / q;
    bends[j] = (6 * (y[j - 1] - 2 * y[j] + y[j + 1]) - bends[j - 1]) / q;
  }
  bends[count - 1] = y[count - 3] - y[count - 1];
  for (KInt32 j = count - 2; j >= 0; j--) bends[j] += factors[j] * bends[j + 1];
  KDouble slope = y[1] - y[0] - (2 * bends[0] + bends[1]) / 6;
  for (KInt32 j = 0; j < count - 1; j++) {
    pieces[j] = {KDouble(y[j]), slope, bends[j] / 2, (bends[j + 1] - bends[j]) / 6};
    slope += 2 * pieces[j].c + 3 * pieces[j].d;
  }
  pieces[count - 1] = {KDouble(y[count - 1]), slope, 0, 0};
  return 0;
}

template <class T>
KResult KSResampler::Resample(const KInt16* arSamples, KInt32 frameLength, KInt32 count, T* arValues) {
  const KDouble ratio = KDouble(frameLength) / count;
  const KInt32 step = KInt32(ratio);
  if (std::fabs(KSingle(ratio - step)) < 1e-6f) {
    for (KInt32 i = 0; i < count; i++) arValues[i] = arSamples[lookahead + i * step];
    return 0;
  }
  K_TRY(FitCurve(arSamples, frameLength + lookahead));
  for (KInt32 i = 0; i < count; i++) {
    const KDouble position = 1 + i * ratio, t = position - std::floor(position);
    const Piece& p = pieces[KInt32(position)];
    arValues[i] = T(((p.d * t + p.c) * t + p.b) * t + p.a);
  }
  return 0;
}

template KResult KSResampler::Resample(const KInt16*, KInt32, KInt32, KSingle*);
template KResult KSResampler::Resample(const KInt16*, KInt32, KInt32, KDouble*);
