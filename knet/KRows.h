// Some adjoining rows of images: [first, last).

#pragma once

#include "core/base/KTypes.h"

struct KRows {
  KInt64 first = 0, last = 0;

  KInt64 Count() const { return last - first; }
};
