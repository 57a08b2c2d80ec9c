// The libraries of the system's media stacks, which a machine may lack.

#pragma once

#include <string_view>

bool KMediaLibraryIsThere(std::string_view name);
void KMediaLibrarySetIsThere(std::string_view name, bool isThere);  // for tests
