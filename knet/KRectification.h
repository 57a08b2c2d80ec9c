// What a layer does to its results so that a rectifier behind it needs no pass of its own.

#pragma once

#include <limits>

#include "core/base/KTypes.h"

struct KRectification {
  static constexpr KSingle noLimit = std::numeric_limits<KSingle>::infinity();

  bool isWanted = false;       // negative ones become 0
  KSingle greatest = noLimit;  // with one, what is no number becomes 0 as well

  bool HasLimit() const { return greatest < noLimit; }
};
