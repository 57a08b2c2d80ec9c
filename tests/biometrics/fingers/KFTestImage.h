// Small images for the stages of extraction, drawn with characters or taken from drawn prints.

#pragma once

#include <initializer_list>
#include <string_view>

#include "biometrics/fingers/KFSkeleton.h"
#include "examples/prints/KDrawnPrint.h"
#include "tests/KTest.h"

inline KFWorkImage KFTestImageOf(KInt32 width, KInt32 height, KUInt8 value) {
  KFWorkImage image;
  EXPECT_EQ(KFWorkImageCreate(width, height, &image), 0);
  KFWorkImageFill(image, value);
  return image;
}

inline KFWorkImage KFTestImageOf(const std::vector<KUInt8>& pixels) {  // a plane of a drawn print
  KFWorkImage image = KFTestImageOf(KDrawnPrint::width, KDrawnPrint::height, 0);
  std::copy(pixels.begin(), pixels.end(), image.begin());
  return image;
}

inline void KFTestDrawLine(KFWorkImage& image, KFPixel from, KFPixel to) {
  KFWalkLine(from, to, [&](KFPixel p) { image[p.y][p.x] = kfRidge; });
  image[to.y][to.x] = kfRidge;
}
