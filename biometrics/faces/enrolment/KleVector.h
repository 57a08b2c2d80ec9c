// Vectors of features, of which only the direction tells people apart.

#pragma once

#include "core/base/KResult.h"

KResult KleNormalizeVector(KInt32 count, KSingle* values);  // to the length 1; one without a length stays
