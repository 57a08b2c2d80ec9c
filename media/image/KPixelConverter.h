// Turns runs of pixels from one layout into another, in the fastest way that the two allow. Values narrower
// than a byte stand in a byte each.

#pragma once

#include "media/image/KPixelLoops.h"
#include "media/image/KPixelPalette.h"

struct KPixelConverter {
  static constexpr KInt32 capacity = KPixelNumbers::capacity;  // pixels at a time

  KPixelLayout dst, src;
  const KPaletteFinder* finder;  // of an indexed destination; NULL: colours are written

  KPixelConverter(const KPixelLayout& dstLayout, const KPixelLayout& srcLayout,
                  const KPaletteFinder* pFinder = nullptr);
  bool IsDirect() const { return way != Way::Numbers; }  // and converts any number of pixels
  KResult Convert(KUInt8* const* arpDstPlanes, const KUInt8* const* arpSrcPlanes, KInt32 count) const;

 private:
  enum class Way { Numbers, Shuffle, Channels, Weigh };

  bool CanPassValues() const;
  KInt32 SourceOf(KInt32 dstChannel) const;
  KByteShuffle MakeShuffle() const;

  Way way = Way::Numbers;
  KUInt8 opaque[8] = {};  // the extra channel of a source that has none
  KByteShuffle shuffle;
};
