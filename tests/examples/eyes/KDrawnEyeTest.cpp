#include "examples/eyes/KDrawnEye.h"

#include <cmath>

#include "tests/KTest.h"

namespace {

constexpr KInt32 width = kEyeWidth;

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
  EXPECT_EQ(Hash(eye.pixels), 0x425a1987fb89fd5f) << std::hex << Hash(eye.pixels);
  EXPECT_EQ(Hash(eye.covered), 0x1cfffe4868fbbe4a) << std::hex << Hash(eye.covered);
}

TEST(KDrawnEyeTest, PointsLieOnTheEdgesThatAreSeen) {
  for (KUInt64 seed = 0; seed < 4; seed++)
    for (const KDrawnEye& eye : {KDrawEye(seed, 1), KMirrorEye(KDrawEye(seed, 1))})
      for (const KDrawnEye::Edge& edge : {eye.inner, eye.outer}) {
        EXPECT_GT(edge[0].x, edge[16].x);
        EXPECT_LT(edge[8].y, edge[24].y);
        int seen = 0, lighterOutside = 0;
        for (const KDrawnPoint& point : edge) {
          const KSizeType at = KSizeType(point.y) * width + KSizeType(point.x);
          if (eye.covered.at(at - 8 * width) || eye.covered.at(at + 8 * width)) continue;
          seen++;
          lighterOutside += GreyNear(eye, point, 7) > GreyNear(eye, point, -7);
        }
        EXPECT_GT(lighterOutside, 0.8 * seen) << seed;  // but for lamps and lashes
        EXPECT_GT(seen, 8) << seed;
      }
}
