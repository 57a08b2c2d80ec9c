// What a reader asks before it takes memory for pixels.

#pragma once

#include "core/services/streams/KStream.h"

// A header may promise any number of pixels. The result is an error when the rest of the stream can't hold
// that many bytes of them, even if each byte of it stands for maxCompression bytes.
KResult KCheckPixelLength(HKStream hStream, KUInt64 pixelBytes, KUInt64 maxCompression);

// For formats that spend next to nothing on blank pixels: a small file may well hold a large image, but not
// one beyond all measure.
KResult KCheckBlankLength(HKStream hStream, KUInt64 pixelBytes);
KResult KCheckBlankLength(KUInt64 fileBytes, KUInt64 pixelBytes, KUInt64 alwaysAllowed = 1 << 26);
