// Arrays of one primitive type into arrays of another.

#pragma once

#include "core/object/KTypeCode.h"

// Element by element, until one that the destination cannot hold: "Overflow occurred". Both arrays may be the
// same one, with room for the wider elements.
KResult KConvertArray(KTypeCode dstCode, void* pDstArray, KTypeCode srcCode, const void* pSrcArray,
                      KInt32 length);
