// How alike two sets of minutiae are: minutiae with like surroundings are paired, and the pairs must lie to
// each other on one side as they do on the other.

#pragma once

#include "biometrics/fingers/matching/KFMatchingSet.h"
#include "biometrics/fingers/matching/KfmAlignment.h"

struct KfmPair {
  KInt32 probeIndex, galleryIndex;
};

struct KfmPartDetails : KfmAlignment {
  KInt32 score = -1;             // -1: not compared
  KInt32 combinationCount = -1;  // how many couples of pairs bear each other out
  KInt32 pairCount = -1;
  KfmPair pairs[KFMatchingSet::maxCount];

  void Reset() { *this = {}; }
};

constexpr KInt32 KfmApplyFactor(KInt64 value, KInt32 thousandths) {
  return KInt32((value * thousandths + 500) / 1000);
}

struct KFMatchingRules {
  KUInt8 maximalRotation = 128;  // of a pair, in 1/256 of a turn
  bool usesTypes = true;         // neighbours of like types count for more
  bool separatesTypes = false;   // minutiae of known, different types are never paired
  KInt32 ridgeCountsFactor = 1000, scannerFactor = 200;  // of the score, in thousandths
};

class KFMinutiaMatching {  // the tables of one comparison, used again for the next
 public:
  void Match(const KFMatchingSet& probe, const KFMatchingSet& gallery, const KFMatchingRules& rules,
             KfmPartDetails* pDetails);
  // What the last comparison gives with its sides exchanged; made anew only where a tie may end another way.
  void MatchExchanged(const KFMatchingRules& rules, const KfmPartDetails& details,
                      KfmPartDetails* pExchanged);

 private:
  static constexpr KInt32 size = KFMatchingSet::maxCount + 1;
  struct Pair {
    KInt32 probe, gallery, value;
  };

  void CompareSurroundings(const KFMatchingRules& rules);
  template <class Allowed>
  KInt32 FindMutualBest(Allowed allowed);
  KUInt8 FindRotation();
  void WeighRivals(KUInt8 rotation);
  KInt64 CompareGeometry(KInt32* pCombinationCount);
  void Describe(KfmPartDetails* pDetails) const;

  const KFMatchingSet *pProbe, *pGallery;
  KUInt16 similarity[size][size];  // by probe and gallery minutia
  Pair pairs[size];
  KInt32 pairCount;
  bool isRotationTied;  // the first of several was taken
};
