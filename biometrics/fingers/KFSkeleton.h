// Ridges as lines of one pixel: thinning, and following the lines.

#pragma once

#include "biometrics/fingers/KFWorkImage.h"

struct KFPixel {
  KInt32 x, y;

  bool operator==(const KFPixel&) const = default;
};

struct KFBox {  // with its edges
  KInt32 left, top, right, bottom;

  bool Holds(KFPixel p) const { return p.x >= left && p.x <= right && p.y >= top && p.y <= bottom; }
};
inline KFBox KFInnerBox(const KFWorkImage& image) { return {1, 1, image.Width() - 2, image.Height() - 2}; }

// Removes the edges of the ridges, again and again, until they are lines.
KResult KFThinSkeleton(KFWorkImage& image, KInt32 iterations);

// How many lines leave a pixel: 1 at a ridge's end, 2 on its way, 3 where it forks.
KInt32 KFCrossingNumber(const KFWorkImage& skeleton, KFPixel at);

// The direction of a vector in 1/256 of a turn, from +x towards +y.
KUInt8 KFStrokeDirection(KFPixel from, KFPixel to);
constexpr KInt32 KFCircularDistance(KInt32 a, KInt32 b) {  // of directions, at most 128
  const KInt32 distance = (a - b) & 0xFF;
  return distance <= 128 ? distance : 256 - distance;
}

class KFTrail {  // pixels that are erased for a while: they come back at the end of the block, unless they
                 // are kept
 public:
  explicit KFTrail(KFWorkImage& image) : skeleton(image) {}
  ~KFTrail() { Restore(0); }
  KFTrail(const KFTrail&) = delete;
  KFTrail& operator=(const KFTrail&) = delete;

  void Erase(KFPixel p) {
    KUInt8& pixel = skeleton[p.y][p.x];
    if (pixel != kfRidge || count == capacity) return;
    pixel = kfNoRidge;
    erased[count++] = &pixel;
  }
  KInt32 Count() const { return count; }
  void Restore(KInt32 newCount) {
    while (count > newCount) *erased[--count] = kfRidge;
  }
  void Keep() { count = 0; }

 private:
  static constexpr KInt32 capacity = 4096;

  KFWorkImage& skeleton;
  KInt32 count = 0;
  KUInt8* erased[capacity];
};

enum class KFBranchEnd { Limit, RidgeEnd, Fork, Junction, Border };

struct KFBranch {  // a line away from a pixel, which is not part of it
  static constexpr KInt32 capacity = 512;

  KInt32 length = 0;
  KFBranchEnd end = KFBranchEnd::Limit;
  KFPixel pixels[capacity];

  KFPixel Last() const { return pixels[length - 1]; }
};

struct KFTraceLimits {
  KInt32 length;         // of a branch
  KFBox box;             // which it doesn't leave
  KInt32 freeSteps = 0;  // near the start, where lines lie close, forks don't end a branch
};

inline constexpr KInt32 kfMaxBranches = 4;

// Follows the lines that leave a pixel, clockwise from the top. The skeleton is as it was afterwards.
KInt32 KFTraceBranches(KFWorkImage& skeleton, KFPixel from, const KFTraceLimits& limits, KFBranch* branches);

// The pixels between two others: one a step along the longer axis, the first one included, the last one not.
template <class Visit>
void KFWalkLine(KFPixel from, KFPixel to, Visit visit) {
  const KInt32 dx = to.x - from.x, dy = to.y - from.y;
  const bool isFlat = (dy < 0 ? -dy : dy) < (dx < 0 ? -dx : dx);
  const KInt32 steps = isFlat ? (dx < 0 ? -dx : dx) : (dy < 0 ? -dy : dy);
  if (steps == 0) return;
  const KInt32 slope = 100 * (isFlat ? dy : dx) / steps, step = (isFlat ? dx : dy) < 0 ? -1 : 1;
  KFPixel at = from;
  KInt32 &major = isFlat ? at.x : at.y, &minor = isFlat ? at.y : at.x;
  for (KInt32 i = 0, carry = 0; i < steps; i++) {
    visit(at);
    major += step;
    carry += slope;
    if (carry >= 50) {
      minor++;
      carry -= 100;
    } else if (carry <= -50) {
      minor--;
      carry += 100;
    }
  }
}
