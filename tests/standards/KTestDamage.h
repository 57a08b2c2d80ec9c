// Saved objects that came to harm: a few bytes are wrong, and some are cut off. Whoever reads them
// may refuse them, and no more.

#pragma once

#include <random>
#include <vector>

#include "core/base/KTypes.h"

class KTestDamage {
 public:
  explicit KTestDamage(std::vector<KUInt8> b) : bytes(std::move(b)) {}

  std::vector<KUInt8> Next() {
    std::vector<KUInt8> damaged = bytes;
    for (KInt32 i = 0; i < 3; i++) damaged[random() % damaged.size()] = KUInt8(random());
    if (random() % 4 == 0) damaged.resize(random() % damaged.size());
    return damaged;
  }

 private:
  std::vector<KUInt8> bytes;
  std::mt19937 random{3};
};
