#include "examples/prints/KDrawnPrint.h"

#include <cmath>

#include "examples/prints/KDrawing.h"
#include "tests/KTest.h"

namespace {

constexpr KInt32 width = KDrawnPrint::width, height = KDrawnPrint::height;

template <class T>
void Hash(KUInt64& hash, const std::vector<T>& values) {
  for (const T value : values) hash = (hash ^ KUInt64(value)) * 0x100000001B3;
}

// From -64 to 63: how far the orientation `to` is turned against `from`.
KInt32 Turned(KUInt8 from, KUInt8 to) { return (to - from + 192) % 128 - 64; }

// Half turns that the orientation makes on a walk around a point.
KInt32 TurnsAround(const KDrawnPrint& print, const KDrawnPoint& point) {
  constexpr KInt32 radius = 7;
  std::vector<KUInt8> ring;
  const auto see = [&](KInt32 dx, KInt32 dy) {
    ring.push_back(print.orientation.at((KInt32(point.y) + dy) * width + KInt32(point.x) + dx) & 127);
  };
  for (KInt32 i = -radius; i < radius; i++) see(i, -radius);
  for (KInt32 i = -radius; i < radius; i++) see(radius, i);
  for (KInt32 i = -radius; i < radius; i++) see(-i, radius);
  for (KInt32 i = -radius; i < radius; i++) see(-radius, -i);
  KInt32 sum = 0;
  for (KSizeType i = 0; i < ring.size(); i++) sum += Turned(ring[i], ring[(i + 1) % ring.size()]);
  return sum / 128;
}

}  // namespace

// Tests everywhere rely on the same prints. Whoever changes the drawing puts the new sums here.
TEST(KDrawnPrintTest, ASeedGivesTheSameBytesInEveryBuild) {
  const struct {
    KDrawnPattern pattern;
    KUInt64 finger, print;
  } cases[] = {
      {KDrawnPattern::Arch, 0x69cc9a47ab1ae62c, 0xa662bd069ca1a79b},
      {KDrawnPattern::LeftLoop, 0x94c1df2cf7a2fdb3, 0xf8bdb306b6e4b597},
      {KDrawnPattern::DoubleLoop, 0x34790dc1e72f046f, 0xa552578f21ff33bc},
  };
  for (const auto& c : cases) {
    const KDrawnFinger finger = KDrawFinger(7, c.pattern);
    const KDrawnPrint print = KDrawPrint(finger, 3);
    KUInt64 ofFinger = 0, ofPrint = 0;
    Hash(ofFinger, finger.relief);
    Hash(ofFinger, finger.orientation);
    for (const auto* plane : {&print.pixels, &print.ridges, &print.orientation}) Hash(ofPrint, *plane);
    EXPECT_EQ(ofFinger, c.finger) << std::hex << ofFinger;
    EXPECT_EQ(ofPrint, c.print) << std::hex << ofPrint;
  }
}

TEST(KDrawnPrintTest, NeighbouringFingersWearDifferently) {
  KDrawingRandom random(7, 3), neighbour(8, 3);
  (void)random.Bits();
  EXPECT_NE(random.Bits(), neighbour.Bits());
}

TEST(KDrawnPrintTest, OrientationFollowsTheRidgesAndTurnsAtCoresAndDeltas) {
  KSizeType cores = 0, deltas = 0;
  for (KUInt64 seed = 1; seed <= 6; seed++) {
    const KDrawnPrint print = KDrawPrint(KDrawFinger(seed, KDrawnPattern(seed % 6)), seed);
    for (const KDrawnPoint& core : print.cores) EXPECT_EQ(TurnsAround(print, core), 1) << seed;
    for (const KDrawnPoint& delta : print.deltas) EXPECT_EQ(TurnsAround(print, delta), -1) << seed;
    cores += print.cores.size();
    deltas += print.deltas.size();

    // Steps along the orientation rarely change between ridge and valley, steps across it often do.
    KInt32 along = 0, across = 0;
    for (KInt32 i = 0; i < width * height; i++) {
      if (print.orientation[i] & 128) continue;
      const double angle = print.orientation[i] * 3.14159265 / 128;
      const KInt32 dx = KInt32(std::lround(4 * std::cos(angle))),
                   dy = KInt32(std::lround(4 * std::sin(angle)));
      const auto differs = [&](KInt32 step) {
        const KInt32 at = i + step;
        return at >= 0 && at < width * height && print.ridges[at] != print.ridges[i];
      };
      along += differs(dy * width + dx);
      across += differs(dx * width - dy);
    }
    EXPECT_GT(across, 6 * along) << seed;
  }
  EXPECT_GE(cores, 6u);
  EXPECT_GE(deltas, 2u);
}
