// Two numbers that belong together: the ends of a range, and the indexes of a pair.

#pragma once

#include "core/base/KTypeLink.h"

struct KRange {
  KInt32 from = 0, to = 0;

  bool operator==(const KRange&) const = default;
};
K_DECLARE_TYPE(KRange);

struct KIndexPair {
  KInt32 index1 = 0, index2 = 0;

  bool operator==(const KIndexPair&) const = default;
};
K_DECLARE_TYPE(KIndexPair);
