// Resolutions in files: pixels per metre. Images have pixels per inch.

#pragma once

#include "core/base/KTypes.h"

KSingle KPixelsPerInch(KUInt32 perMeter);  // with two decimals

// What a file can't say is 0: not known.
KUInt32 KRoundResolution(KDouble value, KUInt32 maxValue = K_UINT_MAX);
KUInt32 KPixelsPerMeter(KSingle perInch, KUInt32 maxValue = K_UINT_MAX);
