// What a network says of a person, as templates keep it: 4 bits a value.

#pragma once

#include "core/object/KBuffer.h"

// Of a vector of length 1. The codes are chosen so that what they stand for is as long; the first value of
// each pair has the low bits, and the last of an odd count is left out.
KResult KNetQuantizeFeatures4(std::span<const KSingle> values, HKBuffer* phBuffer);
inline constexpr auto& KNetFeaturesQuantize = KNetQuantizeFeatures4;
