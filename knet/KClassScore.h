// What a network takes something for, by the scores that it gives to each class.

#pragma once

#include <algorithm>
#include <cmath>
#include <span>

#include "core/base/KTypes.h"

struct KClassScore {
  KInt32 index = -1;  // -1: the scores say nothing
  KDouble probability = 0;
};

// Class 0 is the background, which counts but is never the answer.
inline KClassScore KSoftmax(std::span<const KSingle> values) {
  const KDouble largest = *std::ranges::max_element(values);
  KDouble sum = 0;
  KClassScore best;
  for (KSizeType i = 0; i < values.size(); i++) {
    const KDouble share = std::exp(values[i] - largest);
    sum += share;
    if (i > 0 && share > best.probability) best = {KInt32(i), share};
  }
  best.probability /= sum;
  return std::isfinite(best.probability) ? best : KClassScore{};
}
