#include "biometrics/fingers/segmentation/KSmoothExpo.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "core/object/KType.h"

namespace {

constexpr KDouble nothing = std::numeric_limits<KDouble>::epsilon();

struct Kernel {
  KDouble decay, endSum, endSlope, smooth[2], bend[2];

  template <class T>
  void CopyTo(KSmoothExpoFilter<T>& filter) const {
    filter.decay = T(decay);
    filter.endSum = T(endSum);
    filter.endSlope = T(endSlope);
    for (int i = 0; i < 2; i++) {
      filter.smooth[i] = T(smooth[i]);
      filter.bend[i] = T(bend[i]);
    }
  }
};

KResult MakeKernel(KDouble sigma, Kernel* pKernel) {
  const KDouble a = std::exp(-1 / sigma), b = 1 - a;
  if (!(b * b * b * b >= nothing)) return KErrorReportW(keArithmetic);
  // Sums of |k|^n a^|k| over all whole numbers k.
  const KDouble m0 = (1 + a) / b, m1 = 2 * a / (b * b), m2 = 2 * a * (1 + a) / (b * b * b),
                m3 = 2 * a * (a * a + 4 * a + 1) / (b * b * b * b), determinant = m0 * m3 - m2 * m1;
  if (std::fabs(determinant) < nothing) return KErrorReportW(keArithmetic);
  const KDouble smooth = 1 / (m0 + m1 / sigma);  // the weights add up to 1
  *pKernel = {
      a,
      1 / b,
      a / (b * b),
      {smooth, smooth / sigma},
      {-2 * m1 / determinant, 2 * m0 / determinant}};  // they add up to 0, and by squared distance to 2
  return 0;
}

// Filters `count` lines of the same length that stand side by side: sample i of line k is src[i * count + k].
template <class T>
KResult Filter(KSmoothExpoFilter<T>& filter, KInt32 count, KInt32 length, const T* src, T* smoothed,
               T* bent) {
  if (length <= 0 || count <= 0) return 0;
  const KInt64 size = KInt64(count) * length, room = 2 * (size + count);
  if (room > K_INT_MAX) return KErrorReportW(keOverflow);
  if (filter.sums.count < room) K_TRY(filter.sums.SetCount(KInt32(room)));
  T *const sums = filter.sums.begin(), *const slopes = sums + size, *const sum = slopes + size,
           *const slope = sum + count;  // those up to a sample, and those from it on
  const T a = filter.decay;
  for (KInt32 k = 0; k < count; k++) {
    sums[k] = filter.endSum * src[k];
    slopes[k] = filter.endSlope * src[k];
  }
  for (KSSizeType i = count; i < size; i++) {
    sums[i] = a * sums[i - count] + src[i];
    slopes[i] = a * (slopes[i - count] + sums[i - count]);
  }
  for (KSSizeType i = size - count; i >= 0; i -= count) {
    const bool isLast = i == size - count;
    for (KInt32 k = 0; k < count; k++) {
      const T x = src[i + k];
      slope[k] = isLast ? filter.endSlope * x : a * (slope[k] + sum[k]);
      sum[k] = isLast ? filter.endSum * x : a * sum[k] + x;
      const T f = sums[i + k] + sum[k] - x, e = slopes[i + k] + slope[k];
      if (smoothed) smoothed[i + k] = filter.smooth[0] * f + filter.smooth[1] * e;
      if (bent) bent[i + k] = filter.bend[0] * f + filter.bend[1] * e;
    }
  }
  return 0;
}

template <class T>
KResult FilterLine(HKSmoothExpo hSmoothExpo, KSmoothExpoFilter<T> KSmoothExpo::*filter, KInt32 length,
                   const T* arSrc, T* arSmoothed, T* arSecondDerivative) {
  if (!arSmoothed && !arSecondDerivative)
    return KErrorReportW(keArgumentNull,
                         u"At least one of arSmoothed and arSecondDerivative must not be NULL");
  K_NOT_NULL(hSmoothExpo);
  return Filter(hSmoothExpo->*filter, 1, length, arSrc, arSmoothed, arSecondDerivative);
}

struct Lines {  // of an image: its rows or its columns
  KInt32 count, length;
  KSSizeType step, sampleStep;  // from one line to the next, and on a line
};

// Takes a few lines at a time, which stay in the cache.
KResult SmoothLines(HKSmoothExpo hSmoothExpo, const Lines& lines, KSingle* image) {
  constexpr KInt32 most = 16;
  if (lines.length > K_INT_MAX / most) return KErrorReportW(keOverflow);
  KListOf<KSingle> samples;
  K_TRY(samples.SetCount(most * lines.length));
  for (KInt32 first = 0; first < lines.count; first += most) {
    const KInt32 count = std::min(most, lines.count - first);
    const auto forEach = [&](auto use) {
      for (KInt32 i = 0; i < lines.length; i++)
        for (KInt32 k = 0; k < count; k++)
          use(image[(first + k) * lines.step + i * lines.sampleStep], samples[i * count + k]);
    };
    forEach([](KSingle pixel, KSingle& sample) { sample = pixel; });
    K_TRY(Filter<KSingle>(hSmoothExpo->singles, count, lines.length, samples.begin(), samples.begin(),
                          nullptr));
    forEach([](KSingle& pixel, KSingle sample) { pixel = sample; });
  }
  return 0;
}

constexpr KMember properties[] = {
    KPropertyOf<KSmoothExpoGetSigma, KSmoothExpoSetSigma>(u"Sigma").Range(
        0, std::numeric_limits<KDouble>::max()),
};

}  // namespace

K_OBJECT_TYPE(KSmoothExpo, KObject, .properties = properties)

KResult KSmoothExpoCreate(HKSmoothExpo* phSmoothExpo) { return KCreate(phSmoothExpo); }

KResult KSmoothExpoGetSigma(HKSmoothExpo hSmoothExpo, KDouble* pValue) { K_GET(hSmoothExpo, sigma, pValue); }

KResult KSmoothExpoSetSigma(HKSmoothExpo hObject, KDouble value) {
  K_NOT_NULL(hObject);
  if (std::fabs(value - hObject->sigma) < nothing) return 0;
  Kernel kernel{};
  if (value < nothing)
    value = 0;
  else
    K_TRY(MakeKernel(value, &kernel));
  kernel.CopyTo(hObject->doubles);
  kernel.CopyTo(hObject->singles);
  hObject->sigma = value;
  return 0;
}

KResult KSmoothExpoFilterSingle(HKSmoothExpo hSmoothExpo, KInt32 length, const KSingle* arSrc,
                                KSingle* arSmoothed, KSingle* arSecondDerivative) {
  return FilterLine(hSmoothExpo, &KSmoothExpo::singles, length, arSrc, arSmoothed, arSecondDerivative);
}

KResult KSmoothExpoFilterDouble(HKSmoothExpo hSmoothExpo, KInt32 length, const KDouble* arSrc,
                                KDouble* arSmoothed, KDouble* arSecondDerivative) {
  return FilterLine(hSmoothExpo, &KSmoothExpo::doubles, length, arSrc, arSmoothed, arSecondDerivative);
}

KResult KSmoothExpoSmoothImage(HKSmoothExpo hHorizontal, HKSmoothExpo hVertical, KInt32 width, KInt32 height,
                               KSingle* arSrcImage) {
  K_NOT_NULL(hHorizontal);
  K_NOT_NULL(arSrcImage);
  K_NOT_NEGATIVE(width);
  K_NOT_NEGATIVE(height);
  K_TRY(SmoothLines(hHorizontal, {height, width, width, 1}, arSrcImage));
  return SmoothLines(hVertical ? hVertical : hHorizontal, {width, height, 1, width}, arSrcImage);
}
