#include "biometrics/fingers/pixels/KFLineWeights.h"

#include <algorithm>
#include <cmath>
#include <span>
#include <utility>

namespace {

constexpr KInt32 reach = KFLineWeights::reach, tileSize = KFLineWeights::tileSize;

struct Weight {
  KInt32 dy, dx, weight;
};
struct Shape {
  double length, width;
  KInt32 total, tileCount;
  std::span<const Weight> at16, at32;  // given lines: the middle, then one pixel of each pair
};

constexpr Weight long16[] = {{0, 0, 9523},   {-3, -5, 64},  {-2, -5, 5968}, {-2, -4, 7120}, {-2, -3, 2896},
                             {-2, -2, 72},   {-1, -5, 386}, {-1, -4, 3923}, {-1, -3, 8144}, {-1, -2, 8800},
                             {-1, -1, 4645}, {-1, 0, 759},  {0, -2, 2171},  {0, -1, 6396}};
constexpr Weight long32[] = {{0, 0, 9343},   {-4, -4, 3106}, {-4, -3, 2550}, {-3, -4, 2550}, {-3, -3, 9242},
                             {-3, -2, 2550}, {-2, -3, 2550}, {-2, -2, 9343}, {-2, -1, 2550}, {-1, -2, 2550},
                             {-1, -1, 9343}, {-1, 0, 2550},  {0, -1, 2550}};
constexpr Weight short16[] = {{0, 0, 5577}, {-1, -2, 4230}, {-1, -1, 1917}, {0, -2, 284}, {0, -1, 3658}};
constexpr Weight short32[] = {{0, 0, 5993},   {-2, -2, 1288}, {-2, -1, 650}, {-1, -2, 650},
                              {-1, -1, 5993}, {-1, 0, 650},   {0, -1, 650}};

constexpr Shape longShape{11, 1, 112211, 4, long16, long32}, shortShape{5, 0.5, 25755, 2, short16, short32};

using Grid = KInt32[2 * reach + 1][2 * reach + 1];  // around the middle

// How many of the 101 x 101 points of a pixel lie inside the rectangle.
KInt32 CountPoints(const Shape& shape, KInt32 dx, KInt32 dy, double cosine, double sine) {
  constexpr KInt32 points = 101;
  KInt32 count = 0;
  for (KInt32 row = 0; row < points; row++) {
    const double y = dy + (row - points / 2) / double(points);
    double low = dx - 0.5, high = dx + 0.5;  // of the points within the rectangle's sides
    const auto keepWithin = [&](double slope, double offset, double reachOfSide) {
      if (std::fabs(slope) < 1e-9) {
        if (std::fabs(offset) > reachOfSide) high = low - 1;
        return;
      }
      const double a = (-reachOfSide - offset) / slope, b = (reachOfSide - offset) / slope;
      low = std::max(low, std::min(a, b));
      high = std::min(high, std::max(a, b));
    };
    keepWithin(cosine, y * sine, shape.length / 2);
    keepWithin(-sine, y * cosine, shape.width / 2);
    const double first = std::ceil((low - dx) * points + points / 2),
                 last = (high - dx) * points + points / 2;
    if (first <= last) count += KInt32(std::floor(last) - first) + 1;
  }
  return count;
}

// Lines up to 45 degrees; those beyond are their mirror images.
void Draw(const Shape& shape, KInt32 direction, Grid& weights) {
  std::fill_n(&weights[0][0], sizeof weights / sizeof(KInt32), 0);
  if (direction == 16 || direction == 32) {
    for (const Weight& w : direction == 16 ? shape.at16 : shape.at32)
      weights[reach + w.dy][reach + w.dx] = weights[reach - w.dy][reach - w.dx] = w.weight;
    return;
  }
  const double cosine = std::cos(direction * M_PI / 128), sine = std::sin(direction * M_PI / 128);
  KInt32 points = 0, rest = shape.total;
  for (KInt32 y = -reach; y <= reach; y++)
    for (KInt32 x = -reach; x <= reach; x++)
      points += weights[reach + y][reach + x] = CountPoints(shape, x, y, cosine, sine);
  for (auto& row : weights)
    for (KInt32& weight : row) rest -= weight = KInt32((KInt64(weight) * shape.total + points / 2) / points);
  weights[reach][reach] += rest;
}

// Moves the weights from the grid into `count` tiles. False, with the grid as it was: they don't fit. A tile
// begins with the highest row that is left; in which column, is tried out.
bool CutIntoTiles(Grid& grid, KInt32 count, KFLineWeights::Line& line) {
  const KInt32* const first =
      std::find_if(&grid[0][0], std::end(grid[2 * reach]), [](KInt32 w) { return w; });
  if (first == std::end(grid[2 * reach])) return true;
  if (count == 0) return false;
  constexpr KInt32 width = 2 * reach + 1, last = width - tileSize;
  const KInt32 position = KInt32(first - &grid[0][0]), top = std::min(position / width, last);
  KInt16* weights = line.weights[count - 1];
  for (KInt32 i = 0; i < tileSize; i++) {
    const KInt32 left = std::clamp(position % width - i, 0, last);
    const auto exchange = [&] {
      for (KInt32 k = 0; k < tileSize * tileSize; k++) {
        KInt32& weight = grid[top + k % tileSize][left + k / tileSize];
        weight = std::exchange(weights[k], KInt16(weight));
      }
    };
    exchange();
    line.tiles[count - 1] = {left - reach, top - reach};
    if (CutIntoTiles(grid, count - 1, line)) return true;
    exchange();
  }
  return false;
}

KFLineWeights Draw(const Shape& shape) {
  KFLineWeights result{.total = shape.total, .tileCount = shape.tileCount, .lines = {}};
  for (KInt32 direction = 0; direction <= 32; direction++) {
    Grid weights;
    Draw(shape, direction, weights);
    const auto put = [&](KInt32 to, auto weightAt) {
      KFLineWeights::Line& line = result.lines[to & 127];
      Grid turned;
      for (KInt32 y = -reach; y <= reach; y++)
        for (KInt32 x = -reach; x <= reach; x++) turned[reach + y][reach + x] = weightAt(x, y);
      line = {};
      (void)CutIntoTiles(turned, shape.tileCount, line);
    };
    const auto at = [&](KInt32 x, KInt32 y) { return weights[reach + y][reach + x]; };
    put(direction, at);
    put(64 - direction, [&](KInt32 x, KInt32 y) { return at(y, x); });
    put(64 + direction, [&](KInt32 x, KInt32 y) { return at(y, -x); });
    put(128 - direction, [&](KInt32 x, KInt32 y) { return at(x, -y); });
  }
  return result;
}

}  // namespace

const KFLineWeights& KFLongLineWeights() {
  static const KFLineWeights weights = Draw(longShape);
  return weights;
}

const KFLineWeights& KFShortLineWeights() {
  static const KFLineWeights weights = Draw(shortShape);
  return weights;
}
