// The last values of a signal: the oldest gives way to a new one.

#pragma once

#include <algorithm>
#include <span>

#include "core/base/KTypes.h"

template <class T, KInt32 capacity>
struct KLHistory {
  T values[capacity] = {};
  KInt32 count = 0;

  void Push(const T& value) {
    if (count == capacity) std::copy(values + 1, values + count--, values);
    values[count++] = value;
  }
  std::span<const T> Span() const { return {values, KSizeType(count)}; }
};
