// Pixels as numbers from 0 to 1: the way between any two layouts that nothing faster serves.

#pragma once

#include "media/image/KPixelLayout.h"

struct KPixelNumbers {  // a run of pixels
  static constexpr KInt32 capacity = 256;

  KInt32 colorCount;           // 1: grey
  double colors[3][capacity];  // not multiplied by the extra channel
  double opacities[capacity];

  // One pointer for each plane. Channels narrower than a byte stand in a byte each.
  KResult Read(const KPixelLayout& layout, const KUInt8* const* arpPlanes, KInt32 count);
  KResult Write(const KPixelLayout& layout, KUInt8* const* arpPlanes, KInt32 count) const;

  void MakeGray(KInt32 count);      // as bright as the colours look
  void MakeMeanGray(KInt32 count);  // their plain mean
};
