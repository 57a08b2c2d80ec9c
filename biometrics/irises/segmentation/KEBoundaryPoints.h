// The points of an eye's edge as its attributes keep them.

#pragma once

#include "biometrics/irises/images/KPlaneGeometry.h"
#include "biometrics/samples/KEAttributes.h"

// All points of one boundary of the attributes, to the nearest pixels.
KResult KEAttributesSetBoundaryPointsF(HKEAttributes hAttributes, KEBoundary* pBoundary,
                                       const KPointF* arValuesF, KInt32 valueLength);
