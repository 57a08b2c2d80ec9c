#include "media/image/KChannelRange.h"

#include <cmath>

#include "media/image/KChannelNumbers.h"

KChannelRange KChannelRangeOf(KSampleFormat format, double lowestFloat) {
  const KInt32 bits = KSampleFormatGetBitsPerChannel(format);
  switch (KSampleFormatGetChannelFormat(format)) {
    case KChannelFormat::UnsignedInteger:
      return {0, std::ldexp(1, bits) - 1};
    case KChannelFormat::SignedInteger:
      return {-std::ldexp(1, bits - 1), std::ldexp(1, bits - 1) - 1};
    case KChannelFormat::FloatingPoint:
      break;
  }
  return {lowestFloat, 1};
}

KResult KChannelRangesToArray(KSampleFormat format, const KChannelRange* arRanges, bool isMax,
                              HKArray* phValue) {
  HKType hType;
  K_TRY(KSampleFormatGetChannelType(format, &hType));
  const KInt32 channelCount = KSampleFormatGetChannelCount(format),
               size = KSampleFormatGetBytesPerChannel(format);
  const double number = isMax;
  KUInt8 values[K_MAX_CHANNEL_COUNT * sizeof(KUInt64)];
  for (KInt32 i = 0; i < channelCount; i++)
    KWriteNumbers(format, arRanges[i], values + i * size, 1, 1, &number);
  return KValueCreateArray(hType, values, KSizeType(channelCount * size), channelCount, KAttributes::None,
                           phValue);
}

KResult KChannelRangesFromArrays(HKArray hMinValue, HKArray hMaxValue, KChannelRange* arRanges) {
  const KInt32 channelCount = hMinValue->valuesLength;
  double lows[K_MAX_CHANNEL_COUNT], highs[K_MAX_CHANNEL_COUNT];
  K_TRY(KValueToArrayOf(hMinValue, KAttributes::None, nullptr, lows, channelCount));
  K_TRY(KValueToArrayOf(hMaxValue, KAttributes::None, nullptr, highs, channelCount));
  for (KInt32 i = 0; i < channelCount; i++) arRanges[i] = {lows[i], highs[i]};
  return 0;
}
