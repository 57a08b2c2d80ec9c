// A colour of three bytes.

#pragma once

#include "core/base/KTypeLink.h"

struct KRgb {
  KUInt8 red = 0, green = 0, blue = 0;

  bool operator==(const KRgb&) const = default;
};
K_DECLARE_TYPE(KRgb);
