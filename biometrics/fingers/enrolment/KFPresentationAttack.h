// Tells living fingers from what is made to look like one.

#pragma once

#include "media/image/KImage.h"

// The confidence, 0 to 100, that an 8-bit grey image shows a living finger.
KResult KFingerDetectPresentationAttack(HKImage hImage, KUInt8* pConfidence);
