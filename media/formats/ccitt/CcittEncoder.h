// Writes rows of one bit a pixel, where 1 is black, as CCITT Group 4 codes.

#pragma once

#include "core/object/KBuffer.h"
#include "core/services/streams/KStream.h"

KResult CcittGroup4Encode(HKBuffer hSrcBuffer, KUInt32 width, KSizeType rowSize, KUInt32 options,
                          HKStream hOutputStream);  // without options
