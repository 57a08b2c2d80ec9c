#pragma once

#include "core/base/KString.h"

struct KComplex {
  KDouble real = 0, imaginary = 0;

  bool operator==(const KComplex&) const = default;
};
K_DECLARE_TYPE(KComplex);

KResult KComplexToStringN(const KComplex& value, const KText& format, HKString* phValue);  // "(1.5, -2)"
