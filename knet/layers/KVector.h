// Adjoining values that the processor calculates with at once, for the inner loops of layers. Files that use
// them are compiled with -Wno-psabi: such vectors are passed only between functions that are inlined.

#pragma once

#include <utility>

#include "knet/KRectification.h"

template <int width>
struct KVector {
  using Type [[gnu::vector_size(width * sizeof(KSingle)), gnu::aligned(alignof(KSingle)), gnu::may_alias]] =
      KSingle;
};
template <>
struct KVector<1> {
  using Type = KSingle;
};

// A vector type that is deduced forgets how it is aligned: functions are told the width in its place.
template <int width>
[[gnu::always_inline]] inline void KVectorRectify(const KRectification& rectification,
                                                  typename KVector<width>::Type& value) {
  using V = typename KVector<width>::Type;
  if (!rectification.isWanted) return;
  if (rectification.HasLimit()) {
    value = value > 0 ? value : V{};  // also in place of NaN, which a rectifier keeps
    value = value > rectification.greatest ? V{} + rectification.greatest : value;
  } else {
    value = value < 0 ? V{} : value;
  }
}

template <int width, int first, int step, int... i>
[[gnu::always_inline]] inline typename KVector<width>::Type KVectorPick(typename KVector<width>::Type a,
                                                                        typename KVector<width>::Type b,
                                                                        std::integer_sequence<int, i...>) {
  return __builtin_shufflevector(a, b, (first + step * i)...);
}

// Every step-th value of two vectors, from the first on.
template <int width, int first, int step>
[[gnu::always_inline]] inline typename KVector<width>::Type KVectorPick(typename KVector<width>::Type a,
                                                                        typename KVector<width>::Type b) {
  return KVectorPick<width, first, step>(a, b, std::make_integer_sequence<int, width>());
}
