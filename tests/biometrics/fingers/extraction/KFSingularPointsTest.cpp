/*
 * Looks for cores and deltas in the true directions of drawn fingers and compares them with the
 * drawn positions. The search runs in two steps: blocks with a turn in them are found in a coarse
 * image, then points are located in the full one. Results are counted over twelve fingers, since
 * single points may be missed.
 */
#include "biometrics/fingers/extraction/KFSingularPoints.h"

#include <cmath>

#include "tests/biometrics/fingers/pixels/KFTestImage.h"

namespace {

KFWorkImage BlocksOf(const KFWorkImage& orientation) {  // the orientation at the middle of each block
  // Integer division drops incomplete blocks at the right and bottom, so the sample at a block's
  // middle stays inside the image.
  KFWorkImage blocks =
      KFTestImageOf(orientation.Width() / kfBlockSize, orientation.Height() / kfBlockSize, 0);
  for (KInt32 y = 0; y < blocks.Height(); y++)
    for (KInt32 x = 0; x < blocks.Width(); x++)
      blocks[y][x] = orientation[y * kfBlockSize + kfBlockSize / 2][x * kfBlockSize + kfBlockSize / 2];
  return blocks;
}

template <class Points>
double DistanceToNearest(const Points& points, const KDrawnPoint& truth) {
  // Without points the result stays at 1e9, which no tolerance reaches.
  double nearest = 1e9;
  for (const auto& p : points) nearest = std::min(nearest, std::hypot(p.x - truth.x, p.y - truth.y));
  return nearest;
}

}  // namespace

TEST(KFSingularPointsTest, FindsCoresAndDeltasOfDrawnFingers) {
  KInt32 expected = 0, found = 0, invented = 0;
  for (KUInt64 seed = 1; seed <= 12; seed++) {
    const KDrawnPrint print = KDrawPrint(KDrawFinger(seed), 1);
    const KFWorkImage orientation = KFTestImageOf(print.orientation);
    KListOf<KFSingularBlock> blocks;
    KFSingularPoints points;
    K_OK(KFFindSingularBlocks(BlocksOf(orientation), &blocks));
    K_OK(KFLocateSingularPoints(orientation, blocks, K_INT_MAX, K_INT_MAX, &points));
    constexpr double tolerance = 12;
    KInt32 foundHere = 0;
    for (const KDrawnPoint& core : print.cores) {
      const bool isFound = DistanceToNearest(points.cores, core) < tolerance ||
                           DistanceToNearest(points.doubleCores, core) < 2 * tolerance;
      foundHere += isFound;
      expected++;
    }
    for (const KDrawnPoint& delta : print.deltas) {
      foundHere += DistanceToNearest(points.deltas, delta) < tolerance;
      expected++;
    }
    found += foundHere;
    // Double cores can raise foundHere but are not in this sum, which may therefore fall below
    // zero.
    invented += std::max(0, points.cores.count + points.deltas.count - foundHere);
  }
  EXPECT_GE(found * 10, expected * 7) << found << " of " << expected;  // some lie at the edge of the contact
  EXPECT_LE(invented, 2);
}

TEST(KFSingularPointsTest, CountsTurnsAroundARing) {
  const auto index = [](KInt32 halfTurns) {
    KUInt8 ring[8];
    // Half a turn is 128 steps, spread over 8 places. For one half turn the ring runs 0, 16, up to
    // 112 and closes at 128, which is 0 again.
    for (KInt32 i = 0; i < 8; i++) ring[i] = KUInt8((halfTurns * 16 * i) & 0x7F);
    return KFPoincareIndex(ring, 8);
  };
  EXPECT_EQ(index(0), 0);
  EXPECT_EQ(index(1), 1);
  EXPECT_EQ(index(2), 2);
  EXPECT_EQ(index(-1), -1);
}
