// Enrols a finger and verifies others against it.

#pragma once

#include "examples/verify/KNamedImage.h"

// Writes the record of the first finger to the folder, and pictures with the minutiae.
int KVerifyPrints(const std::string& folder, const std::vector<KNamedImage>& prints);
