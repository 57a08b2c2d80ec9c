// Follows the lines of a skeleton.

#pragma once

#include "biometrics/fingers/extraction/KFSkeleton.h"

class KFTrail {  // pixels that are erased until the end of the block
 public:
  explicit KFTrail(KFSkeleton& image) : skeleton(image) {}
  ~KFTrail() {
    while (count > 0) skeleton.Draw(erased[--count]);
  }
  KFTrail(const KFTrail&) = delete;
  KFTrail& operator=(const KFTrail&) = delete;

  void Erase(KFPixel p) { Erase(skeleton.PlaceOf(p)); }
  void Erase(KFSkeleton::Place place) {
    if (count == capacity || !skeleton.IsRidge(place)) return;
    skeleton.Erase(place);
    erased[count++] = place;
  }

 private:
  static constexpr KInt32 capacity = 4096;

  KFSkeleton& skeleton;
  KInt32 count = 0;
  KFSkeleton::Place erased[capacity];
};

enum class KFBranchEnd { Limit, RidgeEnd, Fork, Junction, Border };

struct KFBranch {  // a line away from a pixel, which is not part of it
  static constexpr KInt32 capacity = 64;

  KFPixel pixels[capacity];
  KInt32 length = 0;
  KFBranchEnd end = KFBranchEnd::Limit;

  KFPixel Last() const { return pixels[length - 1]; }
};

struct KFTraceLimits {
  KInt32 length;         // of a branch, at most its capacity
  KFBox box;             // which it doesn't leave
  KInt32 freeSteps = 0;  // near the start, where lines lie close, forks don't end a branch
};

inline constexpr KInt32 kfMaxBranches = 4;

// Follows the lines that leave a pixel, clockwise from the top. The skeleton is as it was afterwards.
KInt32 KFTraceBranches(KFSkeleton& skeleton, KFPixel from, const KFTraceLimits& limits, KFBranch* branches);

// Erases a pixel and the lines that leave it, up to the next junctions.
void KFEraseLines(KFSkeleton& skeleton, KFPixel from, KInt32 maxCount, const KFBox& box);
