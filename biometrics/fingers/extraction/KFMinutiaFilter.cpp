#include "biometrics/fingers/extraction/KFMinutiaFilter.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "biometrics/fingers/pixels/KFPixel.h"

namespace {

// Finds what lies near each minutia of a list, in a time that doesn't grow with the list. The minutiae stand
// row by row, and are asked for in their order.
class Vicinity {
 public:
  KResult Init(const KListOf<KFMinutia>& minutiaeOfImage, KInt32 width) {
    minutiae = &minutiaeOfImage;
    K_TRY(next.SetCount(minutiae->count));
    K_TRY(strips.SetCount(width / stripWidth + 1));
    for (KInt32 i = minutiae->count - 1; i >= 0; i--) next[i] = std::exchange(StripOf(i), i);
    return 0;
  }

  // Calls visit(k) for minutiae that follow this one, at least for those less than `distance` away.
  template <class Visit>
  void ForEachAfter(KInt32 i, KInt32 distance, Visit visit) {
    StripOf(i) = next[i];
    const KFMinutia& m = (*minutiae)[i];
    const KInt32 first = std::max(0, m.x - distance) / stripWidth,
                 last = std::min(strips.count - 1, (m.x + distance) / stripWidth);
    for (KInt32 strip = first; strip <= last; strip++)
      for (KInt32 k = strips[strip]; k > 0 && (*minutiae)[k].y - m.y < distance; k = next[k]) visit(k);
  }

 private:
  static constexpr KInt32 stripWidth = 16;

  KInt32& StripOf(KInt32 i) { return strips[(*minutiae)[i].x / stripWidth]; }

  const KListOf<KFMinutia>* minutiae = nullptr;
  KListOf<KInt32> strips;  // the first minutia in each that is still to come; 0: none
  KListOf<KInt32> next;    // the one after each minutia in its strip
};

// Two minutiae that noise made of one flaw.
bool AreFlaw(const KFMinutia& a, const KFMinutia& b, const KFSkeletonRules& rules) {
  const KInt32 dx = a.x - b.x, dy = a.y - b.y, squared = dx * dx + dy * dy;
  if (rules.isHalf) return std::abs(dx) < rules.pairDistance && std::abs(dy) < rules.pairDistance;
  const bool areForks = a.type == KFMinutiaType::Bifurcation && b.type == KFMinutiaType::Bifurcation;
  const KInt32 reach = areForks ? rules.forkPairDistance : rules.pairDistance;
  return squared < reach * reach && std::abs(((a.angle - b.angle) & 0xFF) - 128) < rules.pairTolerance;
}

bool IsNearBackground(const KFWorkImage& orientation, const KFMinutia& m, KInt32 margin) {
  const KFBox inner{margin, margin, orientation.Width() - 1 - margin, orientation.Height() - 1 - margin};
  if (!inner.Holds({m.x, m.y})) return true;
  KUInt8 bits = 0;
  for (KInt32 y = m.y - margin; y <= m.y + margin; y++)
    for (KInt32 x = m.x - margin; x <= m.x + margin; x++) bits |= orientation[y][x];
  return bits & kfBackground;
}

KResult MarkCrowds(const KListOf<KFMinutia>& minutiae, KInt32 width, const KFSkeletonRules& rules,
                   KListOf<KUInt8>& areMarked) {
  Vicinity vicinity;
  KListOf<KInt32> nearCounts;
  K_TRY(vicinity.Init(minutiae, width));
  K_TRY(nearCounts.SetCount(minutiae.count));
  for (KInt32 i = 0; i < minutiae.count; i++)
    vicinity.ForEachAfter(i, rules.crowdRadius, [&](KInt32 k) {
      const KInt32 dx = minutiae[i].x - minutiae[k].x, dy = minutiae[i].y - minutiae[k].y;
      const bool areNear = dx * dx + dy * dy < rules.crowdRadius * rules.crowdRadius;
      nearCounts[i] += areNear;
      nearCounts[k] += areNear;
    });
  for (KInt32 i = 0; i < minutiae.count; i++) areMarked[i] = nearCounts[i] > rules.crowdLimit;
  return 0;
}

// Each minutia takes the first one after it with which it makes a flaw.
KResult MarkFlaws(const KListOf<KFMinutia>& minutiae, KInt32 width, const KFSkeletonRules& rules,
                  KListOf<KUInt8>& areMarked) {
  Vicinity vicinity;
  K_TRY(vicinity.Init(minutiae, width));
  for (KInt32 i = 0; i < minutiae.count; i++) {
    KInt32 other = minutiae.count;
    vicinity.ForEachAfter(i, std::max(rules.pairDistance, rules.forkPairDistance), [&](KInt32 k) {
      if (!areMarked[i] && !areMarked[k] && k < other && AreFlaw(minutiae[i], minutiae[k], rules)) other = k;
    });
    if (other < minutiae.count) areMarked[i] = areMarked[other] = true;
  }
  return 0;
}

}  // namespace

KResult KFFilterMinutiae(const KFWorkImage& orientation, const KFFeatureLimits& limits,
                         const KFSkeletonRules& rules, KFSubRecord& subRecord) {
  KListOf<KFMinutia>& minutiae = subRecord.minutiae;
  const KInt32 count = minutiae.count, width = orientation.Width();
  KListOf<KUInt8> areMarked;
  K_TRY(areMarked.SetCount(count));
  K_TRY(MarkCrowds(minutiae, width, rules, areMarked));
  K_TRY(MarkFlaws(minutiae, width, rules, areMarked));
  KInt32 kept = 0;
  for (KInt32 i = 0; i < count; i++) {
    const KFMinutia& m = minutiae[i];
    if (areMarked[i] || m.x > limits.maxX || m.y > limits.maxY ||
        IsNearBackground(orientation, m, rules.margin))
      continue;
    minutiae[kept++] = m;
  }
  kept = std::min(kept, limits.maxMinutiaCount);
  K_TRY(minutiae.SetCount(kept));
  return subRecord.neighbors.SetCount(kept);
}
