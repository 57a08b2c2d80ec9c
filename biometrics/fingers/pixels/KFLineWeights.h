// The weights of the pixels under a thin rectangle, for each ridge direction.

#pragma once

#include "core/base/KTypes.h"

struct KFLineWeights {
  static constexpr KInt32 reach = 6;  // of the weights, from the middle

  struct Line {
    KInt32 rows;                        // above the middle, and below it, that have weights
    KInt16 weights[2 * reach + 1][16];  // more columns than needed, so that a row fills whole vectors
  };

  KInt32 total;  // of each line
  Line lines[128];
};

// Rectangles of 11 x 1 and of 5 x 0.5 pixels.
const KFLineWeights& KFLongLineWeights();
const KFLineWeights& KFShortLineWeights();
