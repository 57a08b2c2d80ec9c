// The minutiae of several sub-records that show the same part of a finger, and which of them belong together.

#pragma once

#include "biometrics/fingers/matching/KFMinutiaMatching.h"
#include "biometrics/model/KFSubRecord.h"

// What a comparison of two sub-records found.
struct KFGeneralizationLink {
  std::span<const KfmPair> pairs;  // of the first one as the probe; none: it doesn't count
  KUInt8 rotation = 0;             // of the second one onto the first one
};

struct KFGeneralizationNode {  // a minutia
  KInt32 x, y;
  KUInt8 angle;
  KInt32 cluster = -1;
};

struct KFGeneralizationTemplate {
  std::span<KFGeneralizationNode> nodes;
  KInt32 first = 0;    // of its nodes, among all
  bool isUsed = true;  // not when it can't be laid on the others
};

inline constexpr KUInt8 kfNoMate = 255;

class KFConsensusNodes {
 public:
  // A row of links for each sub-record.
  KResult Load(std::span<const HKFSubRecord> subRecords, std::span<const KFGeneralizationLink> links);

  // Turns and shifts the templates until linked minutiae lie on each other, as the base has them.
  KResult Align(KInt32 base);

  KInt32 TemplateCount() const { return templates.count; }
  KInt32 UsedCount() const {
    return KInt32(std::ranges::count_if(templates, &KFGeneralizationTemplate::isUsed));
  }
  const KFGeneralizationLink& LinkOf(KInt32 a, KInt32 b) const {
    return links[KSizeType(a) * KSizeType(templates.count) + KSizeType(b)];
  }
  KUInt8* MatesOf(KInt32 node) const {  // by template: the index there; the node's own for its own
    return mates.begin() + KSSizeType(node) * templates.count;
  }

  KListOf<KFGeneralizationTemplate> templates;
  KListOf<KFGeneralizationNode> nodes;  // of all templates, in their order

 private:
  struct Edge {
    KInt32 parent, child;
  };
  template <class Weight>
  KResult FindTree(KInt32 base, Weight weightOf, KListOf<Edge>* pEdges);
  KResult Turn(KInt32 base);
  KResult Shift(KInt32 base);

  std::span<const KFGeneralizationLink> links;
  KListOf<KUInt8> mates;
};

void KFTurnNode(KFGeneralizationNode& node, KUInt8 rotation);

class KFAngleSum {
 public:
  void Add(KUInt8 angle) {
    sines += kfTurns[angle].sine;
    cosines += kfTurns[angle].cosine;
  }
  KUInt8 Mean() const { return KFDirectionOfLong(cosines, sines); }

 private:
  KInt32 sines = 0, cosines = 0;
};

KInt32 KFMedian(std::span<KInt32> values);  // puts them in order; of an even count the mean of the middle two
