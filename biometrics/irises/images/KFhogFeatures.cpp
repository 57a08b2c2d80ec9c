#include "biometrics/irises/images/KFhogFeatures.h"

#include <cmath>
#include <numbers>

namespace {

constexpr KInt32 cells = KFhog::cellCount, directions = KFhog::directionCount, axes = KFhog::axisCount;

using Histograms = KSingle[cells][cells][directions];

constexpr KSizeType IndexOf(KInt32 plane, KInt32 x, KInt32 y) {
  return KSizeType((plane * cells + y) * cells + x);
}

struct Share {  // of a pixel in a cell and in the next one
  KInt32 cell;
  KSingle part;

  explicit Share(KInt32 pixel) {
    const KSingle place = (KSingle(pixel) + 0.5f) / KFhog::cellSize - 0.5f, whole = std::floor(place);
    cell = KInt32(whole);
    part = place - whole;
  }
};

void AddPixel(KInt32 x, KInt32 y, KSingle dx, KSingle dy, Histograms& histograms) {
  KInt32 direction = 0;
  KSingle longest = 0;
  for (KInt32 k = 0; k < axes; k++) {
    const KSingle angle = KSingle(k) * std::numbers::pi_v<KSingle> / axes;
    const KSingle length = dx * std::sin(angle) + dy * std::cos(angle);
    if (std::abs(length) <= longest) continue;
    longest = std::abs(length);
    direction = length >= 0 ? k : k + axes;
  }
  const KSingle magnitude = std::sqrt(dx * dx + dy * dy);
  const Share across(x), down(y);
  for (KInt32 i = 0; i < 4; i++) {
    const KInt32 cellX = across.cell + i % 2, cellY = down.cell + i / 2;
    if (cellX < 0 || cellY < 0 || cellX >= cells || cellY >= cells) continue;
    const KSingle weight = (i % 2 ? across.part : 1 - across.part) * (i / 2 ? down.part : 1 - down.part);
    histograms[cellY][cellX][direction] += magnitude * weight;
  }
}

}  // namespace

void KFhogFeatures(const KFloatImage& patch, KFhogVector* pFeatures) {
  Histograms histograms = {};
  for (KInt32 y = 1; y < KFhog::patchSize - 1; y++)
    for (KInt32 x = 1; x < KFhog::patchSize - 1; x++)
      AddPixel(x, y, patch.Row(y)[x + 1] - patch.Row(y)[x - 1], patch.Row(y + 1)[x] - patch.Row(y - 1)[x],
               histograms);

  const auto alongAxis = [&](KInt32 x, KInt32 y, KInt32 k) {
    return histograms[y][x][k] + histograms[y][x][k + axes];
  };
  KSingle energies[cells][cells] = {};
  for (KInt32 y = 0; y < cells; y++)
    for (KInt32 x = 0; x < cells; x++)
      for (KInt32 k = 0; k < axes; k++) energies[y][x] += alongAxis(x, y, k) * alongAxis(x, y, k);

  constexpr KInt32 blocks[][2] = {{-1, -1}, {-1, 1}, {1, -1}, {1, 1}};  // a cell with those on two sides
  const auto clipped = [](KSingle value) { return std::min(value, KSingle(0.2)); };
  for (KInt32 y = 0; y < cells; y++)
    for (KInt32 x = 0; x < cells; x++)
      for (KInt32 block = 0; block < KFhog::textureCount; block++) {
        const KInt32 besideX = std::clamp(x + blocks[block][0], 0, cells - 1),
                     besideY = std::clamp(y + blocks[block][1], 0, cells - 1);
        const KSingle norm = 1 / std::sqrt(energies[y][x] + energies[y][besideX] + energies[besideY][x] +
                                           energies[besideY][besideX] + 0.0001f);
        for (KInt32 k = 0; k < directions; k++)
          (*pFeatures)[IndexOf(k, x, y)] += 0.5f * clipped(histograms[y][x][k] * norm);
        for (KInt32 k = 0; k < axes; k++) {
          const KSingle value = clipped(alongAxis(x, y, k) * norm);
          (*pFeatures)[IndexOf(directions + k, x, y)] += 0.5f * value;
          (*pFeatures)[IndexOf(directions + axes + block, x, y)] += value / std::sqrt(KSingle(18));
        }
      }
}

KFhogVector KFhogTurn(const KFhogVector& features) {
  constexpr KInt32 textures[] = {2, 0, 3, 1};
  KFhogVector turned;
  for (KInt32 y = 0; y < cells; y++)
    for (KInt32 x = 0; x < cells; x++) {
      const auto take = [&](KInt32 plane, KInt32 from) {
        turned[IndexOf(plane, x, y)] = features[IndexOf(from, cells - 1 - y, x)];
      };
      for (KInt32 k = 0; k < directions; k++) take(k, (k + directions - 3) % directions);
      for (KInt32 k = 0; k < axes; k++) take(directions + k, directions + (k + 3) % axes);
      for (KInt32 k = 0; k < KFhog::textureCount; k++)
        take(directions + axes + k, directions + axes + textures[k]);
    }
  return turned;
}
