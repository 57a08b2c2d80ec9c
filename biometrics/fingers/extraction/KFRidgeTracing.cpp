#include "biometrics/fingers/extraction/KFRidgeTracing.h"

#include <algorithm>
#include <array>

namespace {

struct Beginning {  // of a line that leaves a pixel
  KUInt8 neighbor;  // of two pixels that touch, the one beside rather than across the corner
  KUInt8 others;    // where the other lines begin, a bit each
};
struct Beginnings {
  KInt32 count;
  Beginning lines[kfMaxBranches];
};

constexpr std::array<Beginnings, 256> beginningsOf = [] {  // by the neighbours that are ridges
  std::array<Beginnings, 256> table{};
  for (KUInt32 neighbors = 0; neighbors < table.size(); neighbors++) {
    const auto isRidge = [=](KUInt32 i) { return neighbors >> (i & 7) & 1; };
    Beginnings& beginnings = table[neighbors];
    for (KUInt32 i = 0; i < 8; i++) {
      if (!isRidge(i) || isRidge(i + 7)) continue;
      KUInt32 others = neighbors;
      for (KUInt32 k = i; isRidge(k); k++) others &= ~(1u << (k & 7));
      beginnings.lines[beginnings.count++] = {KUInt8(i % 2 == 1 && isRidge(i + 1) ? (i + 1) & 7 : i),
                                              KUInt8(others)};
    }
  }
  return table;
}();

// Follows a line that leaves a pixel, which is erased already, up to its last pixel within the limits, or up
// to a junction. Calls visit(pixel) for each, and erase(place) for those behind it.
template <class Visit, class Erase>
KFBranchEnd FollowLine(KFSkeleton& skeleton, KFPixel from, const Beginning& beginning,
                       const KFTraceLimits& limits, Visit visit, Erase erase) {
  KFTrail hidden(skeleton);
  for (KUInt32 others = beginning.others; others; others &= others - 1)
    hidden.Erase(KFNeighborOf(from, std::countr_zero(others)));
  KFPixel at = KFNeighborOf(from, beginning.neighbor);
  KFSkeleton::Place place = skeleton.PlaceOf(at);
  for (KInt32 length = 1; limits.box.Holds(at); length++) {
    visit(at);
    const KUInt32 pixels = skeleton.PixelsAround(place);
    const KFSurroundings& around = kfSurroundings[pixels];
    if (around.lineCount > 1 && length > limits.freeSteps)
      return around.lineCount == 2 ? KFBranchEnd::Fork : KFBranchEnd::Junction;
    if (length == limits.length) return KFBranchEnd::Limit;
    erase(place);
    if (around.next < 0) return KFBranchEnd::RidgeEnd;
    at = KFNeighborOf(at, around.next);
    place += skeleton.StepOn(pixels);
  }
  return KFBranchEnd::Border;
}

}  // namespace

KInt32 KFTraceBranches(KFSkeleton& skeleton, KFPixel from, const KFTraceLimits& limits, KFBranch* branches) {
  const Beginnings& beginnings = beginningsOf[skeleton.Around(from).neighbors];
  for (KInt32 i = 0; i < beginnings.count; i++) {
    KFBranch& branch = branches[i];
    branch.length = 0;
    KFTrail trail(skeleton);
    trail.Erase(from);
    branch.end = FollowLine(
        skeleton, from, beginnings.lines[i], limits, [&](KFPixel p) { branch.pixels[branch.length++] = p; },
        [&](KFSkeleton::Place place) { trail.Erase(place); });
  }
  return beginnings.count;
}

void KFEraseLines(KFSkeleton& skeleton, KFPixel from, KInt32 maxCount, const KFBox& box) {
  const Beginnings& beginnings = beginningsOf[skeleton.Around(from).neighbors];
  constexpr KInt32 longest = 510;
  skeleton.Erase(from);
  for (KInt32 i = 0; i < std::min(maxCount, beginnings.count); i++)
    FollowLine(
        skeleton, from, beginnings.lines[i], {longest, box}, [](KFPixel) {},
        [&](KFSkeleton::Place place) { skeleton.Erase(place); });
}
