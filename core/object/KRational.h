// Fractions as they were given: never reduced, a zero denominator included. The format of their text is the
// separator, "/" without one, and then a denominator of 1 is left out.

#pragma once

#include "core/base/KValueText.h"

struct KRational {
  KInt32 numerator = 0, denominator = 0;

  bool operator==(const KRational&) const = default;
};
K_DECLARE_TYPE(KRational);
K_VALUE_TEXT(KRational, KRational);

struct KURational {
  KUInt32 numerator = 0, denominator = 0;

  bool operator==(const KURational&) const = default;
};
K_DECLARE_TYPE(KURational);
K_VALUE_TEXT(KURational, KURational);
