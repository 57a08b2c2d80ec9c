// Fingerprint images as extraction wants them: 8-bit grey, with a resolution.

#pragma once

#include "examples/prints/KDrawnPrint.h"
#include "media/image/KImage.h"

KResult KImageFileRead(const KText& fileName, HKImage* phImage);  // in any format that the system knows

// Images that don't say how fine they are are taken for 500 pixels per inch, and so are those that say what
// no fingerprint can have: that is `pRefusedResolution`, else 0.
KResult KPrintImageFromImage(HKImage hImage, HKImage* phPrint, KSingle* pRefusedResolution = nullptr);
KResult KPrintImageRead(const KText& fileName, HKImage* phPrint);

KResult KPrintImageDraw(const KDrawnFinger& finger, KUInt64 impressionSeed, HKImage* phImage);
