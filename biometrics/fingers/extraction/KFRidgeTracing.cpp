#include "biometrics/fingers/extraction/KFRidgeTracing.h"

#include <algorithm>

namespace {

struct Beginning {  // of a line that leaves a pixel
  KInt32 neighbor;  // of two pixels that touch, the one beside rather than across the corner
  KUInt32 others;   // where the other lines begin, a bit each
};

KInt32 FindBeginnings(const KFSkeleton& skeleton, KFPixel from, Beginning* beginnings) {
  const KUInt32 neighbors = skeleton.Around(from).neighbors;
  const auto isRidge = [=](KInt32 i) { return neighbors >> (i & 7) & 1; };
  KInt32 count = 0;
  for (KInt32 i = 0; i < 8 && count < kfMaxBranches; i++) {
    if (!isRidge(i) || isRidge(i - 1)) continue;
    Beginning& beginning = beginnings[count++];
    beginning = {i % 2 == 1 && isRidge(i + 1) ? i + 1 : i, neighbors};
    for (KInt32 k = i; isRidge(k); k++) beginning.others &= ~(1u << (k & 7));
  }
  return count;
}

// Erases a line up to its last pixel within the limits, or up to a junction. Calls visit(pixel) for each.
template <class Visit>
KFBranchEnd FollowLine(KFSkeleton& skeleton, KFPixel from, const Beginning& beginning,
                       const KFTraceLimits& limits, KFTrail& trail, Visit visit) {
  KFTrail hidden(skeleton);
  hidden.Erase(from);
  for (KUInt32 others = beginning.others; others; others &= others - 1)
    hidden.Erase(KFNeighborOf(from, std::countr_zero(others)));
  KFPixel at = KFNeighborOf(from, beginning.neighbor);
  for (KInt32 length = 1; limits.box.Holds(at); length++) {
    visit(at);
    const KFSurroundings& around = skeleton.Around(at);
    if (around.lineCount > 1 && length > limits.freeSteps)
      return around.lineCount == 2 ? KFBranchEnd::Fork : KFBranchEnd::Junction;
    if (length == limits.length) return KFBranchEnd::Limit;
    trail.Erase(at);
    if (around.next < 0) return KFBranchEnd::RidgeEnd;
    at = KFNeighborOf(at, around.next);
  }
  return KFBranchEnd::Border;
}

}  // namespace

KInt32 KFTraceBranches(KFSkeleton& skeleton, KFPixel from, const KFTraceLimits& limits, KFBranch* branches) {
  Beginning beginnings[kfMaxBranches];
  const KInt32 count = FindBeginnings(skeleton, from, beginnings);
  for (KInt32 i = 0; i < count; i++) {
    KFBranch& branch = branches[i];
    branch.length = 0;
    KFTrail trail(skeleton);
    branch.end = FollowLine(skeleton, from, beginnings[i], limits, trail,
                            [&](KFPixel p) { branch.pixels[branch.length++] = p; });
  }
  return count;
}

void KFEraseLines(KFSkeleton& skeleton, KFPixel from, KInt32 maxCount, const KFBox& box, KFTrail& trail) {
  Beginning beginnings[kfMaxBranches];
  const KInt32 count = std::min(maxCount, FindBeginnings(skeleton, from, beginnings));
  constexpr KInt32 longest = 510;
  for (KInt32 i = 0; i < count; i++)
    FollowLine(skeleton, from, beginnings[i], {longest, box}, trail, [](KFPixel) {});
  trail.Erase(from);
}
