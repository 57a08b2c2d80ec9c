/*
 * Checks the smoothing of pixels along their ridge direction. The weights of the lines are tested
 * first, by total, symmetry and position; then the fast passes are compared with a weighted mean
 * computed pixel by pixel. A pass has to behave as if it read an untouched copy of the image,
 * although it works in place.
 */
#include "biometrics/fingers/extraction/KFRidgeSmoothing.h"

#include <cmath>

#include "biometrics/fingers/extraction/KFOrientation.h"
#include "tests/biometrics/fingers/pixels/KFTestImage.h"

namespace {

constexpr KInt32 reach = KFLineWeights::reach;

KInt32 WeightAt(const KFLineWeights& weights, KInt32 direction, KInt32 dx, KInt32 dy) {
  const KFLineWeights::Line& line = weights.lines[direction];
  KInt32 weight = 0;
  for (KInt32 k = 0; k < weights.tileCount; k++) {
    // Tiles are 4 by 4 and store their weights column by column: for a tile at (-2, -1), the
    // offset (0, 1) is column 2, row 2, index 10. Weights of tiles that share an offset add up.
    const KInt32 column = dx - line.tiles[k].x, row = dy - line.tiles[k].y;
    if (column >= 0 && column < 4 && row >= 0 && row < 4) weight += line.weights[k][4 * column + row];
  }
  return weight;
}

KInt32 SmoothedAt(const KFWorkImage& image, const KFLineWeights& weights, KInt32 direction, KInt32 x,
                  KInt32 y) {
  KInt32 sum = 0, total = 0;
  KFTestWindow(image, x, y, reach, [&](KInt32 i, KInt32 j) {
    const KInt32 weight = WeightAt(weights, direction, i - x, j - y);
    sum += weight * image[j][i];
    total += weight;
  });
  // Only pixels inside the image count in total, so a line cut off at the border is still a proper
  // mean. The division rounds down.
  return sum / total;
}

}  // namespace

TEST(KFRidgeSmoothingTest, LinesHaveTheirTotalAndLieInTheirDirection) {
  for (const KFLineWeights* weights : {&KFLongLineWeights(), &KFShortLineWeights()})
    for (KInt32 direction = 0; direction < 128; direction++) {
      KInt32 total = 0, across = 0;
      const double angle = direction * M_PI / 128;
      for (KInt32 y = -reach; y <= reach; y++)
        for (KInt32 x = -reach; x <= reach; x++) {
          const KInt32 weight = WeightAt(*weights, direction, x, y);
          EXPECT_EQ(weight, WeightAt(*weights, direction, -x, -y));
          total += weight;
          // This is the distance from the ideal line through the center, in pixels. No weight may
          // lie further off than 1.21.
          if (std::fabs(y * std::cos(angle) - x * std::sin(angle)) > 1.21) across += weight;
        }
      EXPECT_EQ(total, weights->total) << direction;
      EXPECT_EQ(across, 0) << direction;
    }
  EXPECT_EQ(WeightAt(KFLongLineWeights(), 0, -5, 0), 10201);
  EXPECT_EQ(WeightAt(KFLongLineWeights(), 64, 0, 5), 10201);
  // Direction 8 is 11.25 degrees, so five columns to the left the line is 5 * 0.199, about one
  // row, higher up. Direction 112 mirrors 16, hence the equal weights below.
  EXPECT_EQ(WeightAt(KFLongLineWeights(), 8, -5, -1), 8857);
  EXPECT_EQ(WeightAt(KFLongLineWeights(), 16, -5, -2), 5968);
  EXPECT_EQ(WeightAt(KFLongLineWeights(), 112, -5, 2), 5968);
  EXPECT_EQ(WeightAt(KFShortLineWeights(), 16, 0, 0), 5577);
}

TEST(KFRidgeSmoothingTest, ReadsWhatWasThereBeforeThePass) {
  // The size of 3 by 5 is smaller than the window, so lines are cut off on both sides at once.
  for (const KFPixel size : {KFPixel{41, 30}, {12, 40}, {3, 5}})
    for (const KFLineWeights* weights : {&KFLongLineWeights(), &KFShortLineWeights()}) {
      const KFWorkImage source = KFTestNoise(size.x, size.y);
      const KFWorkImage orientation = KFTestImage(
          size.x, size.y, [](KInt32 x, KInt32 y) { return (x * 37 + y * 11) & 255; });  // background too
      KFWorkImage image = KFTestCopy(source);
      K_OK(KFSmoothAlongRidges(image, orientation, *weights));
      EXPECT_TRUE(KFTestEquals(image, [&](KInt32 x, KInt32 y) {
        return SmoothedAt(source, *weights, orientation[y][x] & 127, x, y);
      }));
    }

  // Resmoothing is the same with the image's own directions.
  const KFWorkImage source = KFTestNoise(40, 30);
  KFWorkImage image = KFTestCopy(source), expected = KFTestCopy(source), own = KFTestCopy(source);
  K_OK(KFResmoothBinary(image, 6, 2, KFLongLineWeights()));
  // Directions are found anew before both passes, from the image as the previous pass left it.
  for (int pass = 0; pass < 2; pass++) {
    K_OK(KFOrientationOnly(expected, 6, own));
    K_OK(KFSmoothAlongRidges(expected, own, KFLongLineWeights()));
  }
  EXPECT_TRUE(KFTestEquals(image, [&](KInt32 x, KInt32 y) { return expected[y][x]; }));
}

TEST(KFRidgeSmoothingTest, SmoothsEachPixelAsOftenAsItsCodeSays) {
  const KFWorkImage source = KFTestNoise(30, 30);
  const KFWorkImage orientation = KFTestImage(30, 30, [](KInt32, KInt32) { return 20; });
  KFWorkImage image = KFTestCopy(source), expected = KFTestCopy(source);
  // The low three bits hold the number of passes, 0 to 4; the 0x50 above them must come through
  // unchanged.
  KFWorkImage density = KFTestImage(30, 30, [](KInt32 x, KInt32 y) { return 0x50 | (x + y) % 5; });
  K_OK(KFSmoothByCode(image, orientation, density));
  for (int pass = 0; pass < 4; pass++) {
    const KFWorkImage before = KFTestCopy(expected);
    for (KInt32 y = 0; y < 30; y++)
      for (KInt32 x = 0; x < 30; x++)
        if ((x + y) % 5 > pass) expected[y][x] = KUInt8(SmoothedAt(before, KFLongLineWeights(), 20, x, y));
  }
  EXPECT_TRUE(KFTestEquals(image, [&](KInt32 x, KInt32 y) { return expected[y][x]; }));
  EXPECT_TRUE(KFTestEquals(density, [](KInt32, KInt32) { return 0x50; }));
}
