// Facsimile pixels: rows of one bit a pixel, the first one in the high-order bit, 1 is black. The destination
// takes as many rows of `rowSize` bytes as it has room for.
//
// Damaged data are no failure: the rows that they still give are there, and what is missing is white.

#pragma once

#include "core/object/KBuffer.h"

enum : KUInt32 {  // of the T4Options of a TIFF file
  ccittTwoDimensional = 1,
  ccittUncompressedMode = 2,  // which nobody reads
  ccittFillBits = 4,
};

KResult CcittGroup3Decode(HKBuffer hSrcBuffer, KUInt32 width, KSizeType rowSize, KUInt32 options,
                          HKBuffer hDstBuffer);
KResult CcittGroup4Decode(HKBuffer hSrcBuffer, KUInt32 width, KSizeType rowSize, KUInt32 options,
                          HKBuffer hDstBuffer);  // without options
