// Images whose pixels are numbers, of which 1 is white. Rows begin where vectors of four are read at once.

#pragma once

#include "core/services/lists/KList.h"
#include "media/image/KImage.h"

struct KFloatImage {
  KInt32 width = 0, height = 0;
  KInt32 stride = 0;  // pixels from row to row
  KListOf<KSingle> pixels;

  KFloatImage() { pixels.alignment = 4 * sizeof(KSingle); }

  KSingle* Row(KInt32 y) const { return pixels.begin() + KSizeType(y) * KSizeType(stride); }
};

KResult KFloatImageCreate(KInt32 width, KInt32 height, KFloatImage* pImage);  // black
KResult KFloatImageFromBytes(HKImage hImage, KFloatImage* pImage);            // of 8-bit grey
void KFloatImageToWords(const KFloatImage& image, KUInt16* arWords);          // white is 65280, and no gaps

// Blends the four pixels round the place. Beyond the image everything is black.
KSingle KFloatImageSampleBilinear(const KFloatImage& image, KSingle x, KSingle y);

// Half as wide or high, without what is too fine for that. The last column is beside the first one; above and
// below the rows that stay there are 5 and 4 more.
inline constexpr KInt32 kHalvingRowsAbove = 5, kHalvingRows = 9;
KResult KFloatImageHalveColumnsCircular(const KFloatImage& source, KFloatImage* pResult);
KResult KFloatImageHalveRows(const KFloatImage& source, KFloatImage* pResult);
