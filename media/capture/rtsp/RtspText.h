// The text that cameras speak, taken apart.

#pragma once

#include <string_view>

#include "core/base/KTypes.h"

// The number that the text begins with; 0: none.
KUInt32 RtspReadNumber(std::string_view text);

// What stands before the separator, which goes with it; the whole text when there is none.
std::string_view RtspCut(std::string_view& text, std::string_view separator);

bool RtspStartsWith(std::string_view text, std::string_view start);  // whatever the case of its letters
