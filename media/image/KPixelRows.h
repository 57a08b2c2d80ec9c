// One side of a conversion: where its rows are, and how to understand them.

#pragma once

#include "core/object/KArray.h"
#include "media/image/KPixelLayout.h"

struct KPixelRows {
  KPixelFormat pixelFormat;
  HKArray hMinValue = nullptr, hMaxValue = nullptr;  // red first, the extra channel last; NULL: the format's
  const void* pPalette = nullptr;
  KSizeType paletteSize = 0;
  KInt32 paletteLength = 0;
  void* const* arpPlanes = nullptr;
  KInt32 planeCount = 1;
  KSSizeType stride = 0;  // to the next row, upwards when negative; 0: every row stands in the same place
  KBoolean reverse;       // blue stands first
  KBoolean alphaFirst;    // the extra channel stands before the colours

  // Reports speak of the destination or of the source.
  KResult CheckFormatAndPalette(bool isSource) const;
  KResult CheckPlanes(bool isSource, KUInt32 length) const;
  KResult GetLayout(KPixelLayout* pLayout) const;
};
