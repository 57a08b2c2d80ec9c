// How the pixels of a TIFF image are spread over its strips or tiles.

#pragma once

#include "media/formats/tiff/TiffInfo.h"

// Completes what the tags say of it, or tells what doesn't fit together.
KResult TiffCompleteLayout(HTiffInfo hInfo);
