// Palettes: the one that a conversion gives to its destination, and the search for the nearest colour.

#pragma once

#include "core/object/KBuffer.h"
#include "media/image/KPixelNumbers.h"
#include "media/image/KPixelRows.h"

// The palette that a destination gets: the source's entries where it has some and they fit, else a ramp of
// greys for a grey source or none, or a choice of colours. Of the rows, only what describes their pixels
// matters, and the source's format may be undefined. A destination without indices gets NULL.
KResult KPixelFormatConvertPalette(const KPixelRows& src, const KPixelRows& dst, KInt32* pDstPaletteLength,
                                   HKBuffer* phDstPalette);

struct KPaletteFinder {
  KPixelNumbers entries;
  KInt32 length = 0;
  bool isGrayRamp = false;

  KResult Init(const KPixelLayout& layout, const void* pPalette, KInt32 paletteLength);
  void Find(const KPixelNumbers& pixels, KInt32 count, KUInt8* arIndices) const;  // the nearest entries
};
