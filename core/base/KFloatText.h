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

// Decimal digits are the numbers 0 to 9, the most significant first. GetDigits gives the exponent of the
// first digit (d.ddd), FromDigits takes the one of the point before it (0.ddd).
KResult KDoubleGetDigits(KDouble value, KUInt8* arDigits, KInt32 digitsLength, KBoolean* pIsNegative,
                         KInt32* pExponent);
KResult KSingleGetDigits(KSingle value, KUInt8* arDigits, KInt32 digitsLength, KBoolean* pIsNegative,
                         KInt32* pExponent);
KResult KDoubleFromDigits(const KUInt8* arDigits, KInt32 digitsLength, KInt32 exponent, KBoolean isNegative,
                          KDouble* pValue);
KResult KSingleFromDigits(const KUInt8* arDigits, KInt32 digitsLength, KInt32 exponent, KBoolean isNegative,
                          KSingle* pValue);

// Rounds d.ddd times ten to the exponent to `position` places after the point; an exact half goes to the even
// digit.
KResult KDigitsRound(KUInt8* arDigits, KInt32 digitCount, KInt32* pExponent, KInt32 position);
