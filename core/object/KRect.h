// Points, sizes and rectangles of whole numbers, such as pixels.

#pragma once

#include "core/base/KTypeLink.h"

struct KPoint {
  KInt32 x = 0, y = 0;

  bool operator==(const KPoint&) const = default;
};
K_DECLARE_TYPE(KPoint);

struct KSize {
  KInt32 width = 0, height = 0;

  bool operator==(const KSize&) const = default;
};
K_DECLARE_TYPE(KSize);

struct KRect {
  KInt32 x = 0, y = 0, width = 0, height = 0;

  bool operator==(const KRect&) const = default;
};
K_DECLARE_TYPE(KRect);
