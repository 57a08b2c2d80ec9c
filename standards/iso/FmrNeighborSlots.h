// Which slot a neighbour stands in: the one of the direction in which it lies, as seen from the minutia.

#pragma once

#include "standards/iso/FmrFingerView.h"

KUInt8 FmrDirectionOf(KInt32 dx, KInt32 dy);  // 1/256 turns, of vectors of any length

// Puts every neighbour where it belongs, for a view that the record has or will have. Of two in one slot the
// nearer stays; strictly, that is an error.
KResult FmrArrangeNeighbors(FmrFingerView& view, const FMRecord* hRecord, FmrNeighbors& neighbors,
                            bool isStrict);
KResult FmrArrangeAllNeighbors(FmrFingerView& view, const FMRecord* hRecord, bool isStrict);
