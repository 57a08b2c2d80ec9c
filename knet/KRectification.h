// What a layer does to its results so that a rectifier behind it needs no pass of its own.

#pragma once

#include <limits>

#include "core/base/KTypes.h"

struct KRectification {
  bool isWanted = false;  // negative ones become 0
  KSingle greatest = std::numeric_limits<KSingle>::infinity();
};
