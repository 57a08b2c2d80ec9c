// The inner loop of convolutions, for a few output channels at as many adjoining places as fill a few
// vectors:
//
//   outputs[row][column] = bias[row] + sum over i of weights[row][i] * inputs[offsets[i] + column]
//
// There is a variant for each width of vectors.

#pragma once

#include <array>
#include <span>

#include "core/base/KTypes.h"

struct KConvolutionTile {
  const KSingle *weights, *bias;  // a bias of NULL: none
  const KSingle* inputs;
  const KInt32* offsets;  // into the inputs
  KInt32 count;           // of the offsets, and of each row's weights
  bool rectifies;         // negative results become 0
};

struct KConvolutionVariant {
  static constexpr KInt32 maxRows = 8, maxColumns = 48;
  using Compute = void (*)(const KConvolutionTile& tile, KSingle* pOutputs, KSSizeType rowDistance);

  KInt32 rows, columns;                   // of its largest tile
  std::array<Compute, maxRows> computes;  // with one row, with two ...
};

std::span<const KConvolutionVariant> KConvolutionVariants();  // that this processor runs, the fastest first
