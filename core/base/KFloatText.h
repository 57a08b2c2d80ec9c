// Floating-point numbers as text: read to the nearest value, written as the shortest text that names it, with
// a point in every locale. A double has at most 16 significant digits, a single 7.

#pragma once

#include "core/base/KValueText.h"

K_VALUE_TEXT(KDouble, KDouble);
K_VALUE_TEXT(KSingle, KSingle);

constexpr bool KDoubleIsNaN(KDouble value) { return value != value; }
constexpr bool KSingleIsNaN(KSingle value) { return value != value; }
constexpr KSingle KSinglePositiveInfinity() { return std::numeric_limits<KSingle>::infinity(); }
constexpr bool KSingleIsInfinity(KSingle value) {
  return value == KSinglePositiveInfinity() || value == -KSinglePositiveInfinity();
}
