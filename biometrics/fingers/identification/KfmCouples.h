// Two pairs bear each other out when their minutiae lie to each other alike on both sides. This finds the
// pairs of a list that do so with a given one, many at a time.

#pragma once

#include "biometrics/fingers/identification/KfmRelation.h"
#include "core/services/lists/KList.h"

struct KfmMatchedPair {
  KInt32 probe, gallery;  // minutiae
  KInt32 likeness;        // of their surroundings
  KInt64 score;           // what other pairs add
};

struct KfmGeometryRules {  // for two pairs
  KInt32 distanceTolerance, angleTolerance;
  KInt32 scale = 100;  // from probe distances to those of the gallery, in percent
};

struct KfmCouple {  // how much the two sides differ
  KInt32 other;     // the place of the other pair in the list
  KInt32 distance, direction, opposite;

  bool IsWithin(KInt32 distanceTolerance, KInt32 angleTolerance) const {
    return distance <= distanceTolerance && direction <= angleTolerance && opposite <= angleTolerance;
  }
};

class KfmCouples {
 public:
  using Points = std::span<const KfmPoint>;

  KResult Load(std::span<const KfmMatchedPair> pairs, Points probe, Points gallery);
  // Looks at the pairs from `begin` on.
  std::span<const KfmCouple> Find(const KfmMatchedPair& pair, KInt32 begin, const KfmGeometryRules& rules);

 private:
  struct Pair {  // as far as it matters here
    KInt32 probeX, probeY, galleryX, galleryY;
    KInt32 turn;  // of the probe's minutia against the other one
  };
  struct Block {  // of pairs, with a column for each field
    static constexpr KInt32 length = 64;

    KInt32 probeX[length] = {}, probeY[length] = {}, galleryX[length] = {}, galleryY[length] = {},
           turn[length] = {};
  };
  struct Gaps {
    KInt32 distance[Block::length], direction[Block::length], opposite[Block::length];
  };

  Pair PairOf(const KfmMatchedPair& pair) const;
  static void Compare(const Pair& pair, const Block& block, KInt32 end, KInt32 scale, Gaps& gaps);

  Points probe, gallery;
  KInt32 count = 0;
  KListOf<Block> blocks;  // the last pair first, so that those behind any other are whole vectors
  KListOf<KfmCouple> found;
};
