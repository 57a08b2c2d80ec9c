#include "examples/eyes/KDrawnEye.h"

#include <cmath>

#include "tests/KTest.h"

namespace {

constexpr KInt32 width = KDrawnEye::width;

KUInt64 Hash(const std::vector<KUInt8>& values) {
  KUInt64 hash = 0;
  for (const KUInt8 value : values) hash = (hash ^ value) * 0x100000001B3;
  return hash;
}

KInt32 GreyNear(const KDrawnEye& eye, const KDrawnPoint& point, double outwards) {
  const double x = eye.inner[0].x - eye.inner[16].x, middleX = eye.inner[16].x + x / 2,
               middleY = (eye.inner[8].y + eye.inner[24].y) / 2;
  const double dx = point.x - middleX, dy = point.y - middleY, length = std::sqrt(dx * dx + dy * dy);
  return eye.pixels.at(KSizeType(point.y + dy / length * outwards) * width +
                       KSizeType(point.x + dx / length * outwards));
}

}  // namespace

// Tests everywhere rely on the same eyes. Whoever changes the drawing puts the new sums here.
TEST(KDrawnEyeTest, ASeedGivesTheSameBytesInEveryBuild) {
  const KDrawnEye eye = KDrawEye(7, 3);
  EXPECT_EQ(Hash(eye.pixels), 0x7b5f86930668cfe) << std::hex << Hash(eye.pixels);
  EXPECT_EQ(Hash(eye.covered), 0xfa893221639ee442) << std::hex << Hash(eye.covered);
}

TEST(KDrawnEyeTest, PointsLieOnTheEdgesThatAreSeen) {
  for (KUInt64 seed = 0; seed < 4; seed++)
    for (const KDrawnEye& eye : {KDrawEye(seed, 1), KMirrorEye(KDrawEye(seed, 1))})
      for (const KDrawnEye::Edge& edge : {eye.inner, eye.outer}) {
        EXPECT_GT(edge[0].x, edge[16].x);
        EXPECT_LT(edge[8].y, edge[24].y);
        for (const KDrawnPoint& point : edge) {
          const KSizeType at = KSizeType(point.y) * width + KSizeType(point.x);
          if (eye.covered.at(at - 8 * width) || eye.covered.at(at + 8 * width)) continue;
          EXPECT_GT(GreyNear(eye, point, 7), GreyNear(eye, point, -7)) << seed << ' ' << point.x;
        }
      }
}
