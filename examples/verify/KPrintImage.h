// Fingerprint images as extraction wants them: 8-bit grey, with a resolution.

#pragma once

#include "examples/prints/KDrawnPrint.h"
#include "media/image/KImage.h"

// Of any image file that the system reads. Files that don't say how fine they are are taken for 500 pixels
// per inch, and so are those that say what no fingerprint can have: that is `pRefusedResolution`, else 0.
KResult KPrintImageRead(const KText& fileName, HKImage* phImage, KSingle* pRefusedResolution = nullptr);

KResult KPrintImageDraw(const KDrawnFinger& finger, KUInt64 impressionSeed, HKImage* phImage);
