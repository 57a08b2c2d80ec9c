// Groups things by how far apart they are: the two nearest become a cluster, then the two nearest of what
// there is now, until one is left.

#pragma once

#include <algorithm>
#include <span>

#include "core/services/lists/KList.h"

enum class KleLinkageMethod : KInt32 {  // how far a cluster is from others
  Single,                               // as its nearest member
  Complete,                             // as its farthest one
  Average,                              // of all members
  Weighted,                             // of the two clusters that it is made of
  Centroid,
  Median,
  Ward,  // by how much the spread of the members would grow
};

struct KleMerge {
  KInt32 first,
      second;      // the smaller number first: items come from 0 on, and then the clusters as they are made
  KSingle height;  // the distance between both
};

// What is known of pairs stands in their order: (0, 1), (0, 2) ... (1, 2) ...
constexpr KSizeType KlePairIndex(KInt32 count, KInt32 i, KInt32 j) {
  const KInt64 low = std::min(i, j), high = std::max(i, j);
  return KSizeType(low * (2 * KInt64(count) - 1 - low) / 2 + high - low - 1);
}

// Overwrites the distances.
KResult KleLinkage(KleLinkageMethod method, std::span<KSingle> distances, KListOf<KleMerge>* pMerges);

// Undoes the last merges, so that `clusterCount` clusters are left; an item's label is its cluster from 1 on.
KResult KleCutTree(std::span<const KleMerge> merges, KInt32 clusterCount, std::span<KInt32> labels);
