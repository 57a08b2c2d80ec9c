#include "biometrics/fingers/pixels/KFLineWeights.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <utility>

namespace {

constexpr KInt32 reach = KFLineWeights::reach, tileSize = KFLineWeights::tileSize;

struct Shape {
  KInt32 length, width;  // in points: each pixel has 101 x 101 of them
  KInt32 tileCount;
};
constexpr Shape longShape{1111, 101, 4}, shortShape{505, 51, 2};

using Grid = KInt32[2 * reach + 1][2 * reach + 1];  // around the middle

// The weight of a pixel is the number of the rectangle's points that fall into it.
void Draw(const Shape& shape, KInt32 direction, Grid& weights) {
  constexpr double pixelLength = 101, middle = reach + 0.5;
  const double angle = direction * M_PI / 128, dx = std::cos(angle) / pixelLength,
               dy = std::sin(angle) / pixelLength;
  std::fill_n(&weights[0][0], sizeof weights / sizeof(KInt32), 0);
  for (KInt32 along = -(shape.length / 2); along <= shape.length / 2; along++)
    for (KInt32 across = -(shape.width / 2); across <= shape.width / 2; across++)
      weights[KInt32(middle + along * dy + across * dx)][KInt32(middle + along * dx - across * dy)]++;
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
  KFLineWeights result{.total = shape.length * shape.width, .tileCount = shape.tileCount, .lines = {}};
  for (KInt32 direction = 0; direction <= 32; direction++) {
    Grid weights;  // lines beyond 45 degrees are mirror images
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
