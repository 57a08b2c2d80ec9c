// Fingerprint images as extraction wants them: 8-bit grey, with a resolution.

#pragma once

#include "examples/prints/KDrawnPrint.h"
#include "media/image/KImage.h"

// Of any image file that the system reads. Files that don't say how fine they are are taken for 500 pixels
// per inch.
KResult KPrintImageRead(const KText& fileName, HKImage* phImage);

KResult KPrintImageDraw(const KDrawnFinger& finger, KUInt64 impressionSeed, HKImage* phImage);
