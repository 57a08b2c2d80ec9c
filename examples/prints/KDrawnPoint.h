// A place on something drawn, in its pixels.

#pragma once

#include "core/base/KTypes.h"

struct KDrawnPoint {
  double x, y;
};
