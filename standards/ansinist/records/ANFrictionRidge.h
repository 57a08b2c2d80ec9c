// The codes of impressions and of positions on hands and feet: since which version each exists, and which go
// together. A first version of 0.0 says that there is no such code.

#pragma once

#include "standards/ansinist/records/ANVersion.h"

// Of impressions; those of binary records and of Type-9 were withdrawn in part.
KVersion ANFBinaryImpressionTypeGetMinimalVersion(KInt32 impressionType, KVersion version);
bool ANFBinaryImpressionTypeIsValidInVersion(KInt32 impressionType, KVersion version);
KVersion ANFImpressionTypeGetMinimalVersionEx(KInt32 impressionType, KVersion version);  // and of palms
KVersion ANFImpressionTypeGetMinimalVersion(KInt32 impressionType);
bool ANFLatentImpressionTypeIsValidInVersion(KInt32 impressionType, KVersion version);
KVersion ANFPalmImpressionTypeGetMinimalVersion(KInt32 impressionType);
KVersion ANFExemplarPalmImpressionTypeGetMinimalVersion(KInt32 impressionType);

KVersion ANFFingerPositionGetMinimalVersion(KInt32 position);
KVersion ANFPalmPositionGetMinimalVersion(KInt32 position);
bool ANFPalmPositionIsValidInVersion(KInt32 position, KVersion version);
KVersion ANFPositionGetMinimalVersion(KInt32 position);  // of any
bool ANFPositionIsValidInVersion(KInt32 position, KVersion version);
KVersion ANFMinutiaePositionGetMinimalVersion(KInt32 position);
bool ANFMinutiaePositionIsValidInVersion(KInt32 position, KVersion version);
bool ANFPositionIsAvailableInVersion(KInt32 position, KVersion version);  // of one finger that is known

bool ANFIsPositionValidForImpressionType(KInt32 impressionType, KInt32 position);
