#include "media/image/KPixelConverter.h"

#include "media/image/KChannelNumbers.h"

static bool AreBytes(const KPixelLayout& layout, KPixelType type) {
  return layout.Type() == type && layout.Extra() == KExtraChannel::None &&
         KSampleFormatGetChannelFormat(layout.pixelFormat) == KChannelFormat::UnsignedInteger &&
         KSampleFormatGetBitsPerChannel(layout.pixelFormat) == 8 && layout.HasOwnRanges();
}

KPixelConverter::KPixelConverter(const KPixelLayout& dstLayout, const KPixelLayout& srcLayout,
                                 const KPaletteFinder* pFinder)
    : dst(dstLayout), src(srcLayout), finder(pFinder) {
  if (finder) return;
  const KInt32 bitsPerIndex = KSampleFormatGetBitsPerIndex(src.pixelFormat);
  if (CanPassValues()) {
    const double full = 1;
    if (dst.Extra() != KExtraChannel::None)
      KWriteNumbers(dst.pixelFormat, dst.ranges[dst.colorCount], opaque, 1, 1, &full);
    const bool areSeparated =
        KSampleFormatIsSeparated(dst.pixelFormat) || KSampleFormatIsSeparated(src.pixelFormat);
    const bool areSmall = KSampleFormatGetBytesPerPixel(dst.pixelFormat) <= 16 &&
                          KSampleFormatGetBytesPerPixel(src.pixelFormat) <= 16;
    way = areSeparated || !areSmall ? Way::Channels : Way::Shuffle;
    if (way == Way::Shuffle) shuffle = MakeShuffle();
  } else if (AreBytes(dst, KPixelType::Grayscale) && AreBytes(src, KPixelType::Rgb) &&
             (bitsPerIndex == 0 || bitsPerIndex == 8)) {  // narrower palettes give their plain mean
    way = Way::Weigh;
  }
}

// Whether each destination channel takes the values of a source channel, or a constant, as they are.
bool KPixelConverter::CanPassValues() const {
  if (KSampleFormatGetChannelFormat(dst.pixelFormat) != KSampleFormatGetChannelFormat(src.pixelFormat) ||
      KSampleFormatGetBitsPerChannel(dst.pixelFormat) != KSampleFormatGetBitsPerChannel(src.pixelFormat))
    return false;
  const bool isSpread = src.Type() == KPixelType::Grayscale && dst.Type() == KPixelType::Rgb;
  if (!isSpread && (src.Type() != dst.Type() || src.colorCount != dst.colorCount)) return false;
  if (src.Extra() != dst.Extra() && src.Extra() != KExtraChannel::None &&
      (dst.Extra() != KExtraChannel::None || src.Extra() == KExtraChannel::PAlpha))
    return false;
  for (KInt32 i = 0; i < KSampleFormatGetChannelCount(dst.pixelFormat); i++)
    if (SourceOf(i) >= 0 && dst.ranges[i] != src.ranges[SourceOf(i)]) return false;
  return true;
}

KInt32 KPixelConverter::SourceOf(KInt32 dstChannel) const {  // -1: it is opaque
  if (dstChannel < dst.colorCount) return src.colorCount == 1 ? 0 : dstChannel;
  return src.Extra() == KExtraChannel::None ? -1 : src.colorCount;
}

KByteShuffle KPixelConverter::MakeShuffle() const {
  const KInt32 valueSize = KSampleFormatGetBytesPerChannel(dst.pixelFormat);
  KByteShuffle result{.dstSize = KSampleFormatGetBytesPerPixel(dst.pixelFormat),
                      .srcSize = KSampleFormatGetBytesPerPixel(src.pixelFormat)};
  result.step = 16 / std::max(result.dstSize, result.srcSize);
  for (KInt32 x = 0; x < result.step; x++)
    for (KInt32 channel = 0; channel < KSampleFormatGetChannelCount(dst.pixelFormat); channel++)
      for (KInt32 i = 0; i < valueSize; i++) {
        const KInt32 byte = x * result.dstSize + dst.places[channel] * valueSize + i,
                     source = SourceOf(channel);
        if (source < 0) {
          result.constants[byte] = opaque[i];
        } else {
          result.sources[byte] = KUInt8(x * result.srcSize + src.places[source] * valueSize + i);
          result.masks[byte] = 255;
        }
      }
  return result;
}

KResult KPixelConverter::Convert(KUInt8* const* arpDstPlanes, const KUInt8* const* arpSrcPlanes,
                                 KInt32 count) const {
  switch (way) {
    case Way::Shuffle:
      KShufflePixels(arpDstPlanes[0], arpSrcPlanes[0], shuffle, count);
      return 0;
    case Way::Channels:
      for (KInt32 i = 0; i < KSampleFormatGetChannelCount(dst.pixelFormat); i++) {
        const KInt32 source = SourceOf(i);
        KCopyChannel(dst.Channel(arpDstPlanes, i), dst.Step(),
                     source < 0 ? opaque : src.Channel(arpSrcPlanes, source), source < 0 ? 0 : src.Step(),
                     KSampleFormatGetBytesPerChannel(dst.pixelFormat), count);
      }
      return 0;
    case Way::Weigh:
      KWeighColors(arpDstPlanes[0], src.Channel(arpSrcPlanes, 0), src.Channel(arpSrcPlanes, 1),
                   src.Channel(arpSrcPlanes, 2), src.Step(), count);
      return 0;
    case Way::Numbers:
      break;
  }
  if (dst.Type() == KPixelType::Undefined && src.Type() != KPixelType::Undefined)
    return KErrorReportW(keNotImplemented);  // before a row of indices is read as one of colours
  KPixelNumbers numbers;
  K_TRY(numbers.Read(src, arpSrcPlanes, count));
  if (finder) {
    finder->Find(numbers, count, arpDstPlanes[0]);
    return 0;
  }
  if (dst.Type() == KPixelType::Grayscale && numbers.colorCount > 1)
    KSampleFormatIsIndexed(src.pixelFormat) ? numbers.MakeMeanGray(count) : numbers.MakeGray(count);
  return numbers.Write(dst, arpDstPlanes, count);
}
