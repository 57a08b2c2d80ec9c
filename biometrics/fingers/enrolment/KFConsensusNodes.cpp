/*
 * Lays the minutiae of several sub-records on each other, in the coordinates of a base one. Load
 * gathers all minutiae in one list and notes for each which minutia of every other template the
 * links pair it with. Align then turns the templates and, after that, shifts them. Both steps grow
 * a tree of links from the base with FindTree, which prefers links that ways over third templates
 * confirm, and pass the movement on from parent to child. Load has to come first, and a template
 * that either step can't reach loses isUsed.
 */
#include "biometrics/fingers/enrolment/KFConsensusNodes.h"

#include <algorithm>

KResult KFConsensusNodes::Load(std::span<const HKFSubRecord> subRecords,
                               std::span<const KFGeneralizationLink> allLinks) {
  links = allLinks;
  const KInt32 count = KInt32(subRecords.size());
  K_TRY(templates.SetCount(count));
  for (KInt32 t = 0; t < count; t++) {
    K_TRY(KFSubRecordUpdate(subRecords[KSizeType(t)]));
    templates[t] = {.first = nodes.count};
    for (const KFMinutia& m : subRecords[KSizeType(t)]->minutiae) K_TRY(nodes.Add({m.x, m.y, m.angle}));
  }
  // The table has a row for each node and a column for each template: 120 nodes of 3 templates
  // take 360 entries. The product is formed in 64 bits so that it can be checked before it is
  // narrowed.
  const KInt64 mateCount = KInt64(nodes.count) * count;
  if (mateCount > K_INT_MAX) return KErrorReportW(keOverflow);
  K_TRY(mates.SetCount(KInt32(mateCount)));
  std::ranges::fill(mates, kfNoMate);
  // Spans into nodes are taken only now, when the list has its final length, since growing could
  // move its elements.
  for (KInt32 t = 0; t < count; t++) {
    KFGeneralizationTemplate& own = templates[t];
    const KInt32 nodeCount = subRecords[KSizeType(t)]->minutiae.count;
    own.nodes = nodes.Span().subspan(KSizeType(own.first), KSizeType(nodeCount));
    for (KInt32 i = 0; i < nodeCount; i++) MatesOf(own.first + i)[t] = KUInt8(i);
    for (KInt32 other = 0; other < count; other++)
      if (other != t)
        for (const KfmPair& pair : LinkOf(t, other).pairs)
          MatesOf(own.first + pair.probeIndex)[other] = KUInt8(pair.galleryIndex);
  }
  return 0;
}

// The strongest ways from the base to all others. Whom none reaches is not used.
template <class Weight>
KResult KFConsensusNodes::FindTree(KInt32 base, Weight weightOf, KListOf<Edge>* pEdges) {
  struct Candidate {
    KInt32 parent = -1, weight = 0;
    bool isAttached = false;
  };
  KListOf<Candidate> candidates;
  K_TRY(candidates.SetCount(templates.count));
  // Each round attaches the template with the heaviest link to the tree so far. Only links from
  // the one attached last need weighing, as candidates keeps the best of the earlier ones. Weight
  // 0 means no link, and equal weights keep the earlier parent and the lower index. Edges come out
  // with parents before their children, on which Turn and Shift rely.
  for (KInt32 last = base; last >= 0;) {
    candidates[last].isAttached = true;
    KInt32 next = -1;
    for (KInt32 i = 0; i < templates.count; i++) {
      Candidate& c = candidates[i];
      if (c.isAttached) continue;
      if (const KInt32 weight = weightOf(last, i); weight > c.weight) c = {last, weight};
      if (c.weight > 0 && (next < 0 || c.weight > candidates[next].weight)) next = i;
    }
    if (next >= 0) K_TRY(pEdges->Add({candidates[next].parent, next}));
    last = next;
  }
  // Narrows what an earlier call left, so a template dropped by Turn stays out in Shift.
  for (KInt32 i = 0; i < templates.count; i++) templates[i].isUsed &= candidates[i].isAttached;
  return 0;
}

KResult KFConsensusNodes::Turn(KInt32 base) {
  const auto passes = [&](KInt32 a, KInt32 b) { return a != b && !LinkOf(a, b).pairs.empty(); };
  const auto weightOf = [&](KInt32 a, KInt32 b) {  // how well ways over a third one agree
    if (!passes(a, b)) return 0;
    KInt32 weight = 8;
    for (KInt32 k = 0; k < templates.count; k++)
      if (passes(a, k) && passes(k, b)) {
        // The way over k should turn as much as the direct link. The cast wraps the difference, so
        // 250 counts as -6. A third template with gap 0 raises the weight from 8 to 16, and the
        // result from 1 to 2; a linked pair never gets less than 1.
        const KInt8 gap = KInt8(LinkOf(a, b).rotation - LinkOf(k, b).rotation - LinkOf(a, k).rotation);
        weight += std::max(0, 8 - std::abs(gap));
      }
    return (2 * weight + 8) / 16;
  };
  KListOf<Edge> edges;
  K_TRY(FindTree(base, weightOf, &edges));
  KListOf<KUInt8> rotations;
  K_TRY(rotations.SetCount(templates.count));
  for (const Edge& edge : edges) {
    rotations[edge.child] = KUInt8(rotations[edge.parent] + LinkOf(edge.parent, edge.child).rotation);
    for (KFGeneralizationNode& node : templates[edge.child].nodes) KFTurnNode(node, rotations[edge.child]);
  }
  return 0;
}

KResult KFConsensusNodes::Shift(KInt32 base) {
  struct Offset {
    KInt32 x = 0, y = 0;
    bool isKnown = false;
  };
  const KInt32 count = templates.count;
  KListOf<Offset> offsets;
  K_TRY(offsets.SetCount(count * count));
  KListOf<KInt32> xs, ys;
  for (KInt32 a = 0; a < count; a++)
    for (KInt32 b = 0; b < count; b++) {
      const std::span<const KfmPair> pairs = LinkOf(a, b).pairs;
      if (a == b || pairs.empty() || !templates[a].isUsed || !templates[b].isUsed) continue;
      K_TRY(xs.Clear());
      K_TRY(ys.Clear());
      for (const KfmPair& pair : pairs) {
        const KFGeneralizationNode &from = templates[b].nodes[KSizeType(pair.galleryIndex)],
                                   &to = templates[a].nodes[KSizeType(pair.probeIndex)];
        // How far b has to move to lie on a. This is about the same for all pairs only once Turn
        // has run; the median keeps a few wrong pairs from spoiling it.
        K_TRY(xs.Add(to.x - from.x));
        K_TRY(ys.Add(to.y - from.y));
      }
      offsets[a * count + b] = {KFMedian(xs.Span()), KFMedian(ys.Span()), true};
    }
  const auto weightOf = [&](KInt32 a, KInt32 b) {
    const Offset& direct = offsets[a * count + b];
    if (!direct.isKnown) return 0;
    KInt64 weight = 800;
    for (KInt32 k = 0; k < count; k++) {
      const Offset &first = offsets[a * count + k], &second = offsets[k * count + b];
      if (!first.isKnown || !second.isKnown) continue;
      const KInt64 x = direct.x - first.x - second.x, y = direct.y - first.y - second.y;
      // A detour that misses by 20 adds 800 - 400, which still rounds the result up to 2; from a
      // miss of 29 on it adds nothing.
      weight += std::max<KInt64>(0, 800 - x * x - y * y);
    }
    return KInt32((2 * weight + 800) / 1600);
  };
  KListOf<Edge> edges;
  K_TRY(FindTree(base, weightOf, &edges));
  KListOf<Offset> sums;
  K_TRY(sums.SetCount(count));
  for (const Edge& edge : edges) {
    const Offset &parent = sums[edge.parent], &own = offsets[edge.parent * count + edge.child];
    const Offset sum = sums[edge.child] = {parent.x + own.x, parent.y + own.y};
    for (KFGeneralizationNode& node : templates[edge.child].nodes) {
      node.x += sum.x;
      node.y += sum.y;
    }
  }
  return 0;
}

KResult KFConsensusNodes::Align(KInt32 base) {
  K_TRY(Turn(base));
  return Shift(base);
}

void KFTurnNode(KFGeneralizationNode& node, KUInt8 rotation) {
  const KFTurn& turn = kfTurns[rotation];
  // Both lines below need the old x and y. The turn is about the origin, so Shift has to make up
  // for the displacement; 8192 is half of 1 << 14 and rounds to the nearest.
  const KInt32 x = node.x, y = node.y;
  node.x = (turn.cosine * x - turn.sine * y + 8192) >> 14;
  node.y = (turn.cosine * y + turn.sine * x + 8192) >> 14;
  node.angle = KUInt8(node.angle + rotation);
}

KInt32 KFMedian(std::span<KInt32> values) {
  std::ranges::sort(values);
  // There must be at least one value. The shift rounds down for negative sums too: -4 and -1 give
  // -3.
  const KSizeType middle = values.size() / 2;
  return values.size() % 2 ? values[middle] : (values[middle - 1] + values[middle]) >> 1;
}
