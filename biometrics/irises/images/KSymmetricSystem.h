// A small system of linear equations whose matrix is symmetric, as least squares give them.

#pragma once

#include "core/base/KTypes.h"

struct KSymmetricSystem {
  static constexpr KInt32 maxSize = 14;

  KInt32 size = 0;
  KDouble matrix[maxSize][maxSize] = {};  // what is right of the diagonal is not read
  KDouble vector[maxSize] = {};

  explicit KSymmetricSystem(KInt32 s) : size(s) {}

  // One more equation, basis times change = residual, that should hold as well as the others by its weight.
  void Add(const KDouble* arBasis, KDouble residual, KDouble weight);
  // The other system's equations, for the unknowns from `offset` on.
  void Place(const KSymmetricSystem& other, KInt32 offset, KDouble weight);
};

// The step to where the gradient `vector` is 0, which takes its place. False: no single one does that.
[[nodiscard]] bool KSymmetricSolveLdl(KSymmetricSystem* pSystem);
