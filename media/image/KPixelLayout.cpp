#include "media/image/KPixelLayout.h"

#include <algorithm>

static KChannelRange GetOwnRange(KPixelFormat format) { return KChannelRangeOf(format, 0); }

KPixelLayout::KPixelLayout(KPixelFormat format, bool reverse, bool alphaFirst) : pixelFormat(format) {
  const KInt32 channelCount = KSampleFormatGetChannelCount(format);
  const bool hasExtra = Extra() != KExtraChannel::None;
  colorCount = channelCount - hasExtra;
  const KInt32 firstColor = hasExtra && alphaFirst;
  for (KInt32 i = 0; i < colorCount; i++)
    places[i] = firstColor + (reverse && Type() != KPixelType::Undefined ? colorCount - 1 - i : i);
  if (hasExtra) places[colorCount] = alphaFirst ? 0 : colorCount;
  std::fill_n(ranges, channelCount, GetOwnRange(format));
}

bool KPixelLayout::HasOwnRanges() const {
  const KChannelRange own = GetOwnRange(pixelFormat);
  return std::all_of(ranges, ranges + KSampleFormatGetChannelCount(pixelFormat),
                     [&](const KChannelRange& range) { return range == own; });
}
