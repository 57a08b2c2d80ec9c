#include "biometrics/fingers/extraction/KFSkeletonRepair.h"

#include <algorithm>

#include "biometrics/fingers/extraction/KFRidgeTracing.h"
#include "biometrics/model/KFVector.h"

namespace {

// Follows a ridge from its end, erasing it; -1 when it is too short to have a direction.
KInt32 TraceRidge(KFSkeleton& skeleton, KFPixel end, KInt32 trace, KInt32 minTrace, KFTrail& trail) {
  const KFBox inner = skeleton.Inside(1);
  KFBranch branches[kfMaxBranches];
  const KFBranch& branch = branches[0];
  if (KFTraceBranches(skeleton, end, {trace, inner}, branches) != 1 || branch.length < minTrace) return -1;
  trail.Erase(end);
  for (KInt32 i = 0; i < branch.length - 1; i++) trail.Erase(branch.pixels[i]);
  return KFStrokeDirection(end, branch.Last());
}

bool IsClear(const KFSkeleton& skeleton, KFPixel from, KFPixel to) {
  bool isClear = true;
  KFWalkLine(from, to, [&](KFPixel p) { isClear = isClear && (p == from || !skeleton.IsRidge(p)); });
  return isClear;
}

void Draw(KFSkeleton& skeleton, KFPixel from, KFPixel to) {
  KFWalkLine(from, to, [&](KFPixel p) { skeleton.Draw(p); });
  skeleton.Draw(to);
}

// The other end of a gap: an ending within reach that looks back along the line between the two.
bool FindFacingEnd(KFSkeleton& skeleton, KFPixel end, KInt32 direction, const KFSkeletonRules& rules,
                   KFPixel* pOther) {
  const KFBox inner = skeleton.Inside(1);
  const KInt32 radius = rules.gapRadius;
  bool isFound = false;
  const auto look = [&](KFPixel other) {
    if (isFound || skeleton.Around(other).lineCount != 1 || !IsClear(skeleton, end, other)) return;
    const KInt32 across = KFStrokeDirection(end, other);
    if (KFCircularDistance(across, direction) < rules.gapAngle) return;
    const KInt32 back = KFEndingDirection(skeleton, other, rules.gapTrace, rules.gapMinTrace);
    if (back < 0 || KFCircularDistance(back, across + 128) < rules.gapAngle) return;
    *pOther = other;
    isFound = true;
  };
  skeleton.ForEachNode({std::max(inner.left, end.x - radius), std::max(inner.top, end.y - radius),
                        std::min(inner.right, end.x + radius), std::min(inner.bottom, end.y + radius)},
                       look);
  return isFound;
}

void Erase(KFSkeleton& skeleton, const KFBranch& branch) {  // but for the pixel where it meets others
  for (KInt32 i = 0; i < branch.length - 1; i++) skeleton.Erase(branch.pixels[i]);
}

struct Fork {
  KFPixel at;
  KInt32 branchCount = 0;
  KFBranch branches[kfMaxBranches];
  KInt32 directions[kfMaxBranches];

  void Trace(KFSkeleton& skeleton, KFPixel from, KInt32 length) {
    at = from;
    branchCount = 0;
    if (!skeleton.Inside(2).Holds(from)) return;  // lines that leave the image at once have no direction
    branchCount = KFTraceBranches(skeleton, from, {length, skeleton.Inside(1)}, branches);
    for (KInt32 i = 0; i < branchCount; i++) directions[i] = KFStrokeDirection(from, branches[i].Last());
  }
  KInt32 FindBranchTo(KFPixel target) const {
    for (KInt32 i = 0; i < branchCount; i++)
      if (branches[i].Last() == target) return i;
    return -1;
  }
};

// Two branches go on as one ridge, and the third one leaves it aslant. One that stands upright on a straight
// ridge doesn't count.
bool IsRidgeWithSideArm(const Fork& fork) {
  constexpr KInt32 straight = 100, steepest = 32;
  constexpr KInt32 straightest = 117, leastUpright = 53, mostUpright = 75;
  KInt32 angles[3];
  for (KInt32 i = 0; i < 3; i++)
    angles[i] = KFCircularDistance(fork.directions[i], fork.directions[(i + 1) % 3]);
  std::sort(angles, angles + 3);
  const bool isUpright = angles[2] > straightest && angles[0] > leastUpright && angles[1] < mostUpright;
  return !isUpright && angles[2] > straight && angles[0] > steepest && angles[1] < straight;
}

// Whether the two branches beside this one leave side by side.
bool IsTipOfCross(const Fork& fork, KInt32 bridge, KInt32 spread) {
  return KFCircularDistance(fork.directions[(bridge + 1) % 3], fork.directions[(bridge + 2) % 3]) <= spread;
}

bool OpenLoop(KFSkeleton& skeleton, const Fork& fork) {
  for (KInt32 i = 0; i < fork.branchCount; i++)
    for (KInt32 k = i + 1; k < fork.branchCount; k++) {
      const KFBranch &a = fork.branches[i], &b = fork.branches[k];
      if (a.end != KFBranchEnd::Fork || b.end != KFBranchEnd::Fork || a.Last() != b.Last()) continue;
      Erase(skeleton, a.length >= b.length ? a : b);
      return true;
    }
  return false;
}

// Three forks joined by three short ridges are one fork.
bool MergeTriangle(KFSkeleton& skeleton, const Fork& fork, const Fork& other, KInt32 bridge, KInt32 maxSide) {
  for (KInt32 i = 0; i < 3; i++) {
    const KFBranch& side = fork.branches[i];
    if (i == bridge || side.end != KFBranchEnd::Fork || side.length > maxSide) continue;
    const KInt32 closing = other.FindBranchTo(side.Last());
    if (closing < 0 || fork.branches[bridge].length > maxSide) continue;
    const KFPixel corners[] = {fork.at, other.at, side.Last()};
    const KFPixel center{(corners[0].x + corners[1].x + corners[2].x) / 3,
                         (corners[0].y + corners[1].y + corners[2].y) / 3};
    Erase(skeleton, fork.branches[bridge]);
    Erase(skeleton, side);
    Erase(skeleton, other.branches[closing]);
    for (const KFPixel corner : corners) Draw(skeleton, center, corner);
    return true;
  }
  return false;
}

void CleanFork(KFSkeleton& skeleton, KFPixel at, const KFSkeletonRules& rules) {
  Fork fork, other;
  fork.Trace(skeleton, at, rules.branchLength);
  if (fork.branchCount != 3 || OpenLoop(skeleton, fork)) return;
  for (KInt32 i = 0; i < 3; i++) {
    const KFBranch& bridge = fork.branches[i];
    if (bridge.end != KFBranchEnd::Fork) continue;
    other.Trace(skeleton, bridge.Last(), rules.branchLength);
    const KInt32 back = other.FindBranchTo(at);
    if (other.branchCount != 3 || back < 0) return;
    if (MergeTriangle(skeleton, fork, other, i, rules.triangleSide)) return;
    const bool joinsRidges =
        bridge.length < rules.bridgeLength && IsRidgeWithSideArm(fork) && IsRidgeWithSideArm(other);
    const bool isCross = bridge.length <= rules.crossLength && IsTipOfCross(fork, i, rules.crossSpread) &&
                         IsTipOfCross(other, back, rules.crossSpread);
    if (!joinsRidges && !isCross) continue;
    Erase(skeleton, bridge);
    return;
  }
}

}  // namespace

KInt32 KFEndingDirection(KFSkeleton& skeleton, KFPixel end, KInt32 trace, KInt32 minTrace) {
  KFTrail trail(skeleton);
  return TraceRidge(skeleton, end, trace, minTrace, trail);
}

void KFBridgeRidgeGaps(KFSkeleton& skeleton, const KFWorkImage& orientation, const KFSkeletonRules& rules) {
  KFForEachNode(skeleton, orientation, 1, [&](KFPixel end, KInt32 lineCount) {
    if (lineCount != 1) return;
    KFPixel other;
    bool isFacing = false;
    {
      KFTrail trail(skeleton);  // a ridge doesn't face itself
      const KInt32 direction = TraceRidge(skeleton, end, rules.gapTrace, rules.gapMinTrace, trail);
      isFacing = direction >= 0 && FindFacingEnd(skeleton, end, direction, rules, &other);
    }
    if (isFacing) Draw(skeleton, end, other);
  });
}

void KFCleanSkeleton(KFSkeleton& skeleton, const KFWorkImage& orientation, const KFSkeletonRules& rules) {
  constexpr KInt32 margin = 21;
  KFForEachNode(skeleton, orientation, margin, [&](KFPixel p, KInt32 lineCount) {
    if (lineCount == 3) CleanFork(skeleton, p, rules);
  });
}
