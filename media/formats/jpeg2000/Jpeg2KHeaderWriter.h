#pragma once

#include "media/formats/jpeg2000/Jpeg2KBoxes.h"
#include "media/formats/jpeg2000/Jpeg2KHeader.h"

// All of a JP2 file but the code stream, which comes last.
KResult Jpeg2KWriteHeader(const Jpeg2KHeader& header, KUInt32 width, KUInt32 height, KUInt64 codeStreamSize,
                          Jpeg2KBoxWriter* pBoxes);
