#include "biometrics/voices/KSFft.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <functional>
#include <numbers>

KResult KSFft::Init(KInt32 newSize) {
  if (newSize < 1 || !std::has_single_bit(KUInt32(newSize)))
    return KErrorReportW(keArgument, u"Size is not a power of two");
  const KInt32 half = newSize / 2;
  K_TRY(cosines.SetCount(half));
  K_TRY(sines.SetCount(half));
  for (KInt32 i = 0; i < half; i++) {
    cosines[i] = std::cos(std::numbers::pi * i / half);
    sines[i] = std::sin(std::numbers::pi * i / half);
  }
  size = newSize;
  return 0;
}

void KSFft::Transform(KDouble* re, KDouble* im) const {
  for (KInt32 i = 1, j = 0; i < size; i++) {  // j has the bits of i in reverse order
    KInt32 bit = size / 2;
    for (; j & bit; bit /= 2) j ^= bit;
    j |= bit;
    if (i < j) {
      std::swap(re[i], re[j]);
      std::swap(im[i], im[j]);
    }
  }
  for (KInt32 half = 1; half < size; half *= 2) {
    const KInt32 step = size / 2 / half;
    for (KInt32 start = 0; start < size; start += 2 * half)
      for (KInt32 k = 0; k < half; k++) {
        const KInt32 a = start + k, b = a + half;
        const KDouble c = cosines[k * step], s = sines[k * step];
        const KDouble x = re[b] * c + im[b] * s, y = im[b] * c - re[b] * s;
        re[b] = re[a] - x;
        im[b] = im[a] - y;
        re[a] += x;
        im[a] += y;
      }
  }
}

void KSFft::Forward(KDouble* re, KDouble* im) const {
  Transform(re, im);
  const KDouble scale = 1 / std::sqrt(KDouble(size));
  for (KInt32 i = 0; i < size; i++) {
    re[i] *= scale;
    im[i] *= scale;
  }
}

KResult KSFft::GetSpectrum(std::span<const KSingle> samples, KInt32 binCount,
                           std::complex<KSingle>* arBins) const {
  K_IN_RANGE(binCount, 0, size);
  K_ARGUMENT(samples.size() <= KSizeType(size), samples, keArgument, "are more than the transform takes");
  KListOf<KDouble> re, im;
  K_TRY(re.SetCount(size));
  K_TRY(im.SetCount(size));
  std::copy(samples.begin(), samples.end(), re.begin());
  Transform(re.begin(), im.begin());
  for (KInt32 i = 0; i < binCount; i++) arBins[i] = {KSingle(re[i]), KSingle(im[i])};
  return 0;
}

KResult KSFft::GetWindowedSpectrum(const KSingle* arSamples, std::span<const KSingle> window, KInt32 binCount,
                                   std::complex<KSingle>* arBins) const {
  KListOf<KSingle> samples;
  K_TRY(samples.SetCount(KInt32(window.size())));
  std::transform(window.begin(), window.end(), arSamples, samples.begin(), std::multiplies());
  return GetSpectrum(samples.Span(), binCount, arBins);
}
