// Which slot a neighbour stands in: the one of the direction in which it lies, as seen from the minutia.

#pragma once

#include "standards/iso/FmrFingerView.h"

// Puts every neighbour where it belongs. Of two in one slot the nearer stays; strictly, that is an error.
KResult FmrArrangeNeighbors(FmrFingerView& view, FmrNeighbors& neighbors, bool isStrict);
KResult FmrArrangeAllNeighbors(FmrFingerView& view, bool isStrict);
