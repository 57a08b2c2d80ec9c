#include "media/image/KChannelNumbers.h"

#include <bit>

#include "core/base/KVectorised.h"

namespace {

constexpr double two64 = 18446744073709551616.0, two63 = two64 / 2;

template <class T>
[[gnu::always_inline]] inline void ReadValues(const void* pSrc, KInt32 step, KChannelRange range,
                                              KInt32 count, double* arNumbers, double forNone) {
  using Value [[gnu::aligned(1), gnu::may_alias]] = T;
  const Value* arValues = static_cast<const Value*>(pSrc);
  const double span =
      range.low == range.high ? std::numeric_limits<double>::infinity() : range.high - range.low;
  for (KInt32 i = 0; i < count; i++) {
    const double number = (double(arValues[i * step]) - range.low) / span;
    arNumbers[i] = number > 0 ? number < 1 ? number : 1 : 0;
    if constexpr (std::is_floating_point_v<T>)
      if (number != number) arNumbers[i] = forNone;
  }
}

template <class T>
T Saturate(double value) {  // 64-bit limits are no doubles
  constexpr double limit = std::is_signed_v<T> ? two63 : two64;
  return value >= limit ? std::numeric_limits<T>::max() : T(value);
}

template <class T>
[[gnu::always_inline]] inline void WriteValues(void* pDst, KInt32 step, KChannelRange range, KInt32 count,
                                               const double* arNumbers) {
  using Value [[gnu::aligned(1), gnu::may_alias]] = T;
  Value* arValues = static_cast<Value*>(pDst);
  const double span = range.high - range.low;
  if constexpr (std::is_floating_point_v<T>) {
    for (KInt32 i = 0; i < count; i++) arValues[i * step] = T(arNumbers[i] * span + range.low);
  } else if constexpr (sizeof(T) == 8) {
    const T low = Saturate<T>(range.low), high = Saturate<T>(range.high);
    const double steps = span < 0 ? -span : span;
    for (KInt32 i = 0; i < count; i++) {
      const auto fromLow = arNumbers[i] < 1 ? KUInt64(arNumbers[i] * steps + 0.5) : 0;
      arValues[i * step] = arNumbers[i] < 1 ? T(span < 0 ? low - fromLow : low + fromLow) : high;
    }
  } else {
    using Integer = std::conditional_t<sizeof(T) == 4, KInt64, KInt32>;
    const Integer low = Integer(range.low), direction = span < 0 ? -1 : 1;
    const double steps = span < 0 ? -span : span;
    for (KInt32 i = 0; i < count; i++)
      arValues[i * step] = T(low + direction * Integer(arNumbers[i] * steps + 0.5));
  }
}

// Calls the loop for the type of a format's channels.
#define K_FOR_CHANNEL_TYPE(format, Loop, ...)                                   \
  switch (KInt32(KSampleFormatGetChannelFormat(format)) * 4 +                   \
          std::countr_zero(KUInt32(KSampleFormatGetBytesPerChannel(format)))) { \
    case 0:                                                                     \
      return Loop<KUInt8>(__VA_ARGS__);                                         \
    case 1:                                                                     \
      return Loop<KUInt16>(__VA_ARGS__);                                        \
    case 2:                                                                     \
      return Loop<KUInt32>(__VA_ARGS__);                                        \
    case 3:                                                                     \
      return Loop<KUInt64>(__VA_ARGS__);                                        \
    case 4:                                                                     \
      return Loop<KInt8>(__VA_ARGS__);                                          \
    case 5:                                                                     \
      return Loop<KInt16>(__VA_ARGS__);                                         \
    case 6:                                                                     \
      return Loop<KInt32>(__VA_ARGS__);                                         \
    case 7:                                                                     \
      return Loop<KInt64>(__VA_ARGS__);                                         \
    case 10:                                                                    \
      return Loop<KSingle>(__VA_ARGS__);                                        \
    case 11:                                                                    \
      return Loop<KDouble>(__VA_ARGS__);                                        \
  }

}  // namespace

K_VECTORISED void KReadNumbers(KSampleFormat format, KChannelRange range, const void* pSrc, KInt32 step,
                               KInt32 count, double* arNumbers, double forNone) {
  K_FOR_CHANNEL_TYPE(format, ReadValues, pSrc, step, range, count, arNumbers, forNone);
}

K_VECTORISED void KWriteNumbers(KSampleFormat format, KChannelRange range, void* pDst, KInt32 step,
                                KInt32 count, const double* arNumbers) {
  K_FOR_CHANNEL_TYPE(format, WriteValues, pDst, step, range, count, arNumbers);
}
