// Regions of pixels that hang together, beside or above each other.

#pragma once

#include <span>

#include "biometrics/fingers/pixels/KFPixel.h"
#include "biometrics/fingers/pixels/KFWorkImage.h"
#include "core/services/lists/KList.h"

class KFRegions {
 public:
  // Takes the pixels that aren't 0 out of the image; none lies at its rim. The regions stand in the order of
  // their first pixels, row by row.
  KResult Take(KFWorkImage& marks);

  KInt32 Count() const { return ends.count; }
  std::span<const KFPixel> operator[](KInt32 index) const {
    const KInt32 start = index > 0 ? ends[index - 1] : 0;
    return pixels.Span().subspan(KSizeType(start), KSizeType(ends[index] - start));
  }

 private:
  KListOf<KFPixel> pixels;  // of one region after the other
  KListOf<KInt32> ends;
};
