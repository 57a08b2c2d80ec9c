// Eyes that belong to nobody, as a camera in infrared light sees them, for tests, examples, benchmarks and
// the training of networks.

#pragma once

#include <array>
#include <vector>

#include "examples/eyes/KEyeShape.h"

struct KDrawnEye {  // 8-bit planes without padding
  static constexpr KInt32 pointCount = 32;
  using Edge = std::array<KDrawnPoint, pointCount>;  // from the right over the top, as seen

  KInt32 width, height;
  std::vector<KUInt8> pixels;
  std::vector<KUInt8> covered;  // 255 where a lid is before the eye
  Edge inner, outer;            // of the iris
};

KDrawnEye KDrawEye(KUInt64 eyeSeed, const KEyeLook& look);
KDrawnEye KDrawEye(KUInt64 eyeSeed, KUInt64 pictureSeed);  // with a look of its own
KDrawnEye KMirrorEye(const KDrawnEye& eye);
