#include "biometrics/model/KFVector.h"

#include <cmath>
#include <numbers>

static consteval auto MakeVectors() {
  std::array<std::array<KFVector, 256>, 256> vectors{};
  for (int dy = 0; dy < 256; dy++)
    for (int dx = 0; dx < 256; dx++)
      vectors[dy][dx] = {KUInt8(std::atan2(dy, dx) * 128 / std::numbers::pi + 0.5),
                         KUInt8(std::min(255.0, std::sqrt(dx * dx + dy * dy) + 0.5))};
  vectors[0][0].direction = 64;
  return vectors;
}

constinit const std::array<std::array<KFVector, 256>, 256> kfVectors = MakeVectors();
