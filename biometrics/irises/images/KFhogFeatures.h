// Histograms of oriented gradients: how the light changes in each of 4 x 4 cells, as numbers that stay the
// same in other light.

#pragma once

#include <array>

#include "biometrics/irises/images/KFloatImage.h"

struct KFhog {
  static constexpr KInt32 patchSize = 64, cellCount = 4, cellSize = patchSize / cellCount;
  static constexpr KInt32 directionCount = 12, axisCount = 6, textureCount = 4;
  static constexpr KInt32 planeCount = directionCount + axisCount + textureCount;  // each with all cells
  static constexpr KInt32 featureCount = planeCount * cellCount * cellCount;
};
using KFhogVector = std::array<KSingle, KFhog::featureCount>;

void KFhogFeatures(const KFloatImage& patch, KFhogVector* pFeatures);
KFhogVector KFhogTurn(const KFhogVector& features);  // as a patch that is turned by a quarter would have them
