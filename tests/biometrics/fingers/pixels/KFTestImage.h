// Small images for the stages of extraction, made by formulas, drawn or taken from drawn prints, and their
// comparison with what a formula gives for each pixel.

#pragma once

#include <initializer_list>
#include <string_view>

#include "biometrics/fingers/pixels/KFPixel.h"
#include "biometrics/fingers/pixels/KFWorkImage.h"
#include "examples/prints/KDrawnPrint.h"
#include "tests/KTest.h"

inline KFWorkImage KFTestImageOf(KInt32 width, KInt32 height, KUInt8 value) {
  KFWorkImage image;
  EXPECT_EQ(KFWorkImageCreate(width, height, &image), 0);
  std::fill(image.begin(), image.end(), value);
  return image;
}

// The copy has no bounds check: the plane must not hold more pixels than a drawn print.
inline KFWorkImage KFTestImageOf(const std::vector<KUInt8>& pixels) {  // a plane of a drawn print
  KFWorkImage image = KFTestImageOf(KDrawnPrint::width, KDrawnPrint::height, 0);
  std::copy(pixels.begin(), pixels.end(), image.begin());
  return image;
}

// The end is set by itself, so it is drawn whether or not the walk visits it, and a line from a
// pixel to itself still leaves one.
inline void KFTestDrawLine(KFWorkImage& image, KFPixel from, KFPixel to) {
  KFWalkLine(from, to, [&](KFPixel p) { image[p.y][p.x] = kfRidge; });
  image[to.y][to.x] = kfRidge;
}

// Goes row by row from left to right, an order that formulas with a state, such as the noise,
// depend on. Values are cut to their low 8 bits: 300 becomes 44.
template <class F>
KFWorkImage KFTestImage(KInt32 width, KInt32 height, F valueAt) {
  KFWorkImage image;
  EXPECT_EQ(KFWorkImageCreate(width, height, &image), 0);
  for (KInt32 y = 0; y < height; y++)
    for (KInt32 x = 0; x < width; x++) image[y][x] = KUInt8(valueAt(x, y));
  return image;
}

// The filters work in place, so tests change a copy and compute what they expect from the
// untouched source.
inline KFWorkImage KFTestCopy(const KFWorkImage& image) {
  return KFTestImage(image.Width(), image.Height(), [&](KInt32 x, KInt32 y) { return image[y][x]; });
}

// The first call draws it, and later calls return the same object.
inline const KDrawnPrint& KFTestPrint() {  // a loop, drawn once
  static const KDrawnPrint print = KDrawPrint(KDrawFinger(5, KDrawnPattern::LeftLoop), 1);
  return print;
}

// A part wider than what is left of the row would run on into the next row, as the index isn't
// checked.
inline KFWorkImage KFTestCrop(const std::vector<KUInt8>& plane, KInt32 left, KInt32 top, KInt32 width,
                              KInt32 height) {
  return KFTestImage(width, height,
                     [&](KInt32 x, KInt32 y) { return plane[(top + y) * KDrawnPrint::width + left + x]; });
}

// The state starts at 1 in each call, so the same size always gives the same image, beginning with
// 60. The unsigned product wraps, and the top 8 bits are taken because the low ones repeat after
// short periods.
inline KFWorkImage KFTestNoise(KInt32 width, KInt32 height) {
  KUInt32 state = 1;
  return KFTestImage(width, height,
                     [&](KInt32, KInt32) { return (state = state * 1664525 + 1013904223) >> 24; });
}

// Stops at the first difference. When all pixels match, `expectedAt` has run once for each, which
// lets tests count inside it.
template <class F>
testing::AssertionResult KFTestEquals(const KFWorkImage& image, F expectedAt) {
  for (KInt32 y = 0; y < image.Height(); y++)
    for (KInt32 x = 0; x < image.Width(); x++)
      if (const KInt32 expected = expectedAt(x, y); image[y][x] != expected)
        return testing::AssertionFailure()
               << "(" << x << ", " << y << ") is " << int(image[y][x]) << ", expected " << expected;
  return testing::AssertionSuccess();
}

// Calls for each pixel of the window around one, clipped to the image; tells how many there are.
template <class F>
KInt32 KFTestWindow(const KFWorkImage& image, KInt32 x, KInt32 y, KInt32 radius, F use) {
  // At a corner a window of radius 1 has 4 pixels, not 9.
  KInt32 count = 0;
  for (KInt32 row = std::max(0, y - radius); row <= std::min(image.Height() - 1, y + radius); row++)
    for (KInt32 column = std::max(0, x - radius); column <= std::min(image.Width() - 1, x + radius);
         column++) {
      use(column, row);
      count++;
    }
  return count;
}

// The quotient is cut, not rounded.
inline KInt32 KFTestMean(const KFWorkImage& image, KInt32 x, KInt32 y, KInt32 radius) {
  KInt32 sum = 0;
  const KInt32 count = KFTestWindow(image, x, y, radius, [&](KInt32 i, KInt32 j) { sum += image[j][i]; });
  return sum / count;
}
