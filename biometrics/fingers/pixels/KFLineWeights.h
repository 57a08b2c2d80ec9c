// The weights of the pixels under a thin rectangle, for each ridge direction.

#pragma once

#include "core/base/KTypes.h"

struct KFLineWeights {
  static constexpr KInt32 reach = 6;  // of the weights, from the middle

  // Each line lies in a few squares of pixels, which vectors can hold.
  static constexpr KInt32 tileSize = 4, maxTileCount = 4;

  struct Tile {
    KInt32 x, y;  // of its first pixel, from the middle
  };
  struct Line {
    Tile tiles[maxTileCount];
    alignas(32) KInt16 weights[maxTileCount][tileSize * tileSize];  // column by column
  };

  KInt32 total;      // of each line
  KInt32 tileCount;  // 4 or 2
  Line lines[128];
};

// Rectangles of 11 x 1 and of 5 x 0.5 pixels.
const KFLineWeights& KFLongLineWeights();
const KFLineWeights& KFShortLineWeights();
