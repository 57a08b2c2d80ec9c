// The minutiae of one sub-record laid out for matching: a column for each field, so that one minutia is held
// against all of the other side in a single pass.

#pragma once

#include "biometrics/model/KFSubRecord.h"

struct KFMatchingSet {
  static constexpr KInt32 maxCount = 255, maxNeighborCount = 8;
  static constexpr KInt32 capacity = 256;  // of a column, so that whole vectors can be read

  KInt32 count = 0;
  KUInt8 quality = 255;   // 255: unknown
  bool hasTypes = false;  // for more than half of the minutiae
  KUInt16 x[capacity], y[capacity];
  KUInt8 angle[capacity], type[capacity], curvature[capacity], g[capacity];
  struct Neighbor {
    KUInt8 isPresent[capacity], distance[capacity], angle[capacity], type[capacity], ridgeCount[capacity];
  } neighbors[maxNeighborCount];  // the angle is that of the neighbour, seen from the minutia's own

  // The tables of the sub-record are up to date and packed. Without ridge counts, all of them are unknown.
  void Load(const KFSubRecord& subRecord, bool usesRidgeCounts);
};
