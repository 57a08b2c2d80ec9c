// The memory that a run works in. It is kept for the next run, of whichever network: a stream of images runs
// several for each, and fresh memory takes the system longer than many a layer.

#pragma once

#include "core/base/KResult.h"

class KNetMemory {
 public:
  KNetMemory() = default;
  KNetMemory(const KNetMemory&) = delete;
  ~KNetMemory();

  KResult Take(KInt64 valueCount);
  KSingle* Values() const { return values; }

  static KResult FreeAll();  // that nobody uses

 private:
  KSingle* values = nullptr;
  KSizeType size = 0;
};
