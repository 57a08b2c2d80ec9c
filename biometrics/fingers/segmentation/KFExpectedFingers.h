// The fingers that a capture should show, before any of them was found.

#pragma once

#include "biometrics/samples/KFAttributes.h"

// One object for each finger of a slap and each part of a palm, in the order in which they lie there. They
// are not found yet, or missing. The caller gets the array; pActualCount is how many are not missing.
KResult KFAttributesCreateForPosition(KFImpressionType impressionType, KFPosition position,
                                      const KFPosition* arMissingPositions, KInt32 missingPositionCount,
                                      HKFAttributes** parhAttributes, KInt32* pAttributesCount,
                                      KInt32* pActualCount);
