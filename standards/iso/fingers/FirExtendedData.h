// The blocks behind the image of a finger view: where its fingers are, which are missing, a comment, and what
// other makers add.

#pragma once

#include "standards/iso/fingers/FirFingerView.h"

KResult FirExtendedDataBytes(BdifReader& io, FirFingerView& view);  // to the reader's end
KResult FirExtendedDataBytes(BdifWriter& io, const FirFingerView& view);
