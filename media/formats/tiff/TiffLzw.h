// Strips and tiles that are compressed with LZW: each code stands for bytes that were there before.

#pragma once

#include "core/object/KBuffer.h"

// What damaged data don't give any more is zero.
KResult TiffLzwDecode(HKBuffer hSrcBuffer, HKBuffer hDstBuffer);
