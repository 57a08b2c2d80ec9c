// Eyes that belong to nobody, as a camera in infrared light sees them, for tests, examples and benchmarks.

#pragma once

#include <array>
#include <vector>

#include "examples/prints/KDrawnPoint.h"

struct KEyeLook {                           // how an eye is seen, with sizes in pixels
  KUInt64 seed = 0;                         // of all that is not said here
  double x = 320, y = 240, radius = 110;    // of the iris
  double pupil = 0.4;                       // its part of the iris' radius
  double turns = 0;                         // by which the head leans
  double upperLid = 0.85, lowerLid = 1.05;  // how far they are from the middle, in radii
  KInt32 blur = 2;                          // times that the picture is smoothed
  double noise = 5;                         // of each pixel to both sides
};
KEyeLook KChooseEyeLook(KUInt64 eyeSeed, KUInt64 pictureSeed);  // as various as in life

struct KDrawnEye {  // 8-bit planes without padding
  static constexpr KInt32 width = 640, height = 480, pointCount = 32;
  using Edge = std::array<KDrawnPoint, pointCount>;  // from the right over the top, as seen

  std::vector<KUInt8> pixels;
  std::vector<KUInt8> covered;  // 255 where a lid is before the eye
  Edge inner, outer;            // of the iris
};

KDrawnEye KDrawEye(KUInt64 eyeSeed, const KEyeLook& look);
KDrawnEye KDrawEye(KUInt64 eyeSeed, KUInt64 pictureSeed);  // with a look of its own
KDrawnEye KMirrorEye(const KDrawnEye& eye);
