// Discrete Fourier transforms whose length is a power of two.

#pragma once

#include <complex>

#include "core/services/lists/KList.h"

struct KSFft {
  KInt32 size = 0;
  KListOf<KDouble> cosines, sines;  // of half a turn, size / 2 of each

  KResult Init(KInt32 newSize);

  // In place; the result is scaled by 1 / sqrt(size).
  void Forward(KDouble* re, KDouble* im) const;
  // The first `binCount` values for real samples, followed by zeros. Not scaled.
  KResult GetSpectrum(std::span<const KSingle> samples, KInt32 binCount, std::complex<KSingle>* arBins) const;
  // The same for as many samples as the window has.
  KResult GetWindowedSpectrum(const KSingle* arSamples, std::span<const KSingle> window, KInt32 binCount,
                              std::complex<KSingle>* arBins) const;

 private:
  void Transform(KDouble* re, KDouble* im) const;
};
