// How regularly peaks follow each other: in the spectrum by steps of bins, in time by periods of samples.

#pragma once

#include <algorithm>

#include "core/services/lists/KList.h"

// What three peaks in a row speak for their spacing. Uneven ones speak against it.
constexpr KSingle KSGetEvenness(KInt64 first, KInt64 middle, KInt64 last) {
  const KInt64 difference = first + last - 2 * middle;
  return KSingle(last - first) / 2 -
         8 * KSingle(std::max<KInt64>((difference < 0 ? -difference : difference) - 1, 0));
}

// Of values that it sorts.
template <class T>
KSingle KSGetMedian(std::span<T> values) {
  std::ranges::sort(values);
  const KSizeType middle = values.size() / 2;
  return values.size() % 2 ? KSingle(values[middle]) : KSingle(values[middle - 1] + values[middle]) / 2;
}

// The strongest candidate from `low` to `high` that is an octave or more away from the best one; without one
// that stands out, a neighbour by an octave.
KInt32 KSGetSecondary(const KSingle* arScores, KInt32 low, KInt32 high, KInt32 best);
