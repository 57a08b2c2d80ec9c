/*
 * Finds the direction of the ridges from the grey gradients, in 128 steps for half a turn, and how
 * clearly they share it. Products of the gradients are averaged over a neighbourhood, so that
 * opposite gradients on the two sides of a ridge support each other; a table then turns the means
 * into a direction. KFBlockOrientation averages over blocks, while the functions for pixels slide
 * a window with ProductRows. Coherence has to be measured before Orient, which destroys the mixed
 * products.
 */
#include "biometrics/fingers/KFOrientation.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "biometrics/fingers/KFWindowRows.h"

namespace {

// Points into rows that the caller owns, one for each component.
struct Gradient {  // one row; the outermost pixels of an image have none
  KInt16 *x, *y;
};

void FindGradients(const KFWorkImage& image, KInt32 row, Gradient gradient) {
  const KInt32 width = image.Width();
  if (row == 0 || row == image.Height() - 1 || width < 3) {
    std::fill_n(gradient.x, width, 0);
    std::fill_n(gradient.y, width, 0);
    return;
  }
  const KUInt8 *above = image[row - 1], *middle = image[row], *below = image[row + 1];
  for (KInt32 x = 1; x < width - 1; x++) {
    // The two diagonals enter both components, which gives each side the weights 1, 4 and 1. A
    // component is at most 6 * 255 = 1530, well within 16 bits.
    const KInt32 falling = below[x + 1] - above[x - 1], rising = above[x + 1] - below[x - 1];
    gradient.x[x] = KInt16(4 * (middle[x + 1] - middle[x - 1]) + falling + rising);
    gradient.y[x] = KInt16(4 * (below[x] - above[x]) + falling - rising);
  }
  gradient.x[0] = gradient.y[0] = gradient.x[width - 1] = gradient.y[width - 1] = 0;
}

struct Products {  // of gradients, a row of means over windows
  KInt32 *xx, *yy, *xy;
};

// The direction of the ridges, which run across the gradient, for products scaled to less than 64; the signs
// choose the quarter.
constexpr KInt32 quarterSize = 64 * 64;
using Directions = std::array<KUInt8, 4 * quarterSize>;

// Built once, at the first call, and shared afterwards. The index holds the quarter, then the size
// of xx - yy, then that of 2 * xy, each size from 0 to 63.
const Directions& GetDirections() {
  static const Directions directions = [] {
    Directions result;
    for (KInt32 i = 0; i < quarterSize; i++) {
      // The ratio gives twice the gradient's angle, so 64 steps for pi already halve it. Without
      // any gradient there is no angle, and 32 is taken.
      const KInt32 angle = i ? KInt32(std::lround(std::atan2(i % 64, i / 64) * 64 / M_PI)) : 32;
      result[i] = KUInt8((128 + angle) & 127);
      result[quarterSize + i] = KUInt8((128 - angle) & 127);
      result[2 * quarterSize + i] = KUInt8((64 + angle) & 127);
      result[3 * quarterSize + i] = KUInt8((192 - angle) & 127);
    }
    return result;
  }();
  return directions;
}

// For means xx = 100, yy = 0 and xy = 0 the position is 63 * 64 in quarter 2, which gives
// direction 64: upright ridges across a level gradient.
void Orient(Products means, KInt32 count, KUInt8* orientation) {
  const Directions& directions = GetDirections();
  // The keys are written over the xy means to save a buffer, so those are lost after this call.
  KInt32* key = means.xy;
  for (KInt32 i = 0; i < count; i++) {
    const KInt32 difference = means.xx[i] - means.yy[i], twice = 2 * means.xy[i];
    const KInt32 along = std::abs(difference), across = std::abs(twice);
    const KInt32 longer = std::max(along, across), shorter = std::min(along, across);
    // Only the ratio matters, so the longer side shrinks to 63 and the shorter along with it,
    // rounded: 200 and 100 become 63 and 32. Smaller values are used as they are.
    const KInt32 scaled =
        longer < 64 ? shorter : KInt32((126 * shorter + longer) / (2.0 * std::max(longer, 1)));
    const KInt32 full = std::min(longer, 63);
    const KInt32 position = along >= across ? full * 64 + scaled : scaled * 64 + full;
    const KInt32 quarter = difference > 0 ? 2 + (twice < 0) : twice > 0;
    key[i] = quarter * quarterSize + position;
  }
  for (KInt32 i = 0; i < count; i++) orientation[i] = directions[key[i]];
}

// Gives 255 where all gradients are parallel and 0 where they have no common direction or are too
// weak. For x = 8000, y = 4000 and no xy, along is 1000, sum 3000, energy 138 and share 7246, so
// the result is 85, a third of 255.
void MeasureCoherence(Products means, KInt32 count, KInt32 energyThreshold, KUInt8* coherence) {
  for (KInt32 i = 0; i < count; i++) {
    // The gradient weights add up to 6, so 36 takes them out of the products. The shifts below
    // then keep the squares within 32 bits.
    const KInt32 x = means.xx[i] / 36, y = means.yy[i] / 36;
    const KInt32 along = (x >> 2) - (y >> 2), across = 2 * ((means.xy[i] / 36) >> 2);
    const KInt32 sum = (x >> 2) + (y >> 2), energy = sum * sum / 65025;
    const KInt32 share = KInt32(double(across * across + along * along) / std::max(energy, 1));
    // The rounded-down energy can push the share above 65025, hence the limit, which keeps the
    // root within a byte.
    const KInt32 root = KInt32(std::sqrt(float(std::min(share, 65025))) + 0.5f);
    coherence[i] = energy && x + y >= energyThreshold * energyThreshold ? KUInt8(root) : 0;
  }
}

// The mean products over the window around each pixel, row by row. A row may change once it was passed.
class ProductRows {
 public:
  // Enters the rows above the first window's last one, which Next adds itself. The source must
  // outlive this object.
  KResult Init(const KFWorkImage& source, KInt32 windowRadius) {
    image = &source;
    radius = windowRadius;
    for (auto& column : columns) K_TRY(column.Init(image->Width(), radius));
    for (auto& row : means) K_TRY(row.SetCount(image->Width()));
    K_TRY(gradients.SetCount(2 * (2 * radius + 1) * image->Width()));
    for (KInt32 y = 0; y < std::min(radius, image->Height()); y++) Enter(y);
    return 0;
  }

  Products Next() {
    // The old row must leave first, because the new one takes its slot: at radius 6 there are 13
    // slots, and row 13 replaces row 0.
    if (next > radius) Leave(next - radius - 1);
    if (next + radius < image->Height()) Enter(next + radius);
    next++;
    // Windows cut off at the rim are divided by the full size too, so their energy comes out
    // lower. Up to radius 14 the sums fit 32 bits whatever the image holds.
    const KInt32 pixels = (2 * radius + 1) * (2 * radius + 1), half = pixels / 2;  // clipped or not
    for (int i = 0; i < 3; i++) {
      KInt32* mean = means[i].begin();
      columns[i].Sum(image->Width(), mean);
      for (KInt32 x = 0; x < image->Width(); x++) mean[x] = KInt32((mean[x] + half) / double(pixels));
    }
    return {means[0].begin(), means[1].begin(), means[2].begin()};
  }

 private:
  // The rows in the window share a ring of slots, each with the x components followed by the y
  // components.
  Gradient At(KInt32 row) {
    KInt16* start = &gradients[row % (2 * radius + 1) * 2 * image->Width()];
    return {start, start + image->Width()};
  }
  void Enter(KInt32 row) {
    FindGradients(*image, row, At(row));
    Add(At(row), 1);
  }
  // Takes away the stored gradients instead of computing them again, since the caller may have
  // overwritten those image rows by now. That needs a radius of at least 1.
  void Leave(KInt32 row) { Add(At(row), -1); }
  void Add(Gradient gradient, KInt32 sign) {
    KInt32 *xx = columns[0].begin(), *yy = columns[1].begin(), *xy = columns[2].begin();
    for (KInt32 x = 0; x < image->Width(); x++) {
      xx[x] += sign * gradient.x[x] * gradient.x[x];
      yy[x] += sign * gradient.y[x] * gradient.y[x];
      xy[x] += sign * gradient.x[x] * gradient.y[x];
    }
  }

  const KFWorkImage* image = nullptr;
  KInt32 radius = 0, next = 0;
  KFWindowColumns<KInt32> columns[3];
  KListOf<KInt32> means[3];
  KListOf<KInt16> gradients;  // of the rows in the window
};

}  // namespace

// The size of the orientation image sets the grid, and the source must cover all its blocks. Sums
// are gathered for single blocks first, then averaged over 3 x 3 of them.
KResult KFBlockOrientation(const KFWorkImage& image, KInt32 energyThreshold, KFWorkImage& orientation,
                           KFWorkImage& coherence) {
  const KInt32 columns = orientation.Width(), rows = orientation.Height();
  struct Sums {
    KInt64 xx, yy, xy;
  };
  KListOf<Sums> blocks;
  KListOf<KInt16> gradients;
  KListOf<KInt32> means;
  K_TRY(blocks.SetCount(columns * rows));
  K_TRY(gradients.SetCount(2 * image.Width()));
  K_TRY(means.SetCount(3 * columns));

  const Gradient gradient{gradients.begin(), gradients.begin() + image.Width()};
  for (KInt32 y = 0; y < rows * kfBlockSize; y++) {
    FindGradients(image, y, gradient);
    for (KInt32 x = 0; x < columns * kfBlockSize; x++) {
      Sums& block = blocks[y / kfBlockSize * columns + x / kfBlockSize];
      block.xx += gradient.x[x] * gradient.x[x];
      block.yy += gradient.y[x] * gradient.y[x];
      block.xy += gradient.x[x] * gradient.y[x];
    }
  }

  constexpr KInt32 pixels = 9 * kfBlockSize * kfBlockSize;  // at the rim too
  const Products mean{means.begin(), means.begin() + columns, means.begin() + 2 * columns};
  for (KInt32 row = 0; row < rows; row++) {
    for (KInt32 column = 0; column < columns; column++) {
      // Starting at half the divisor rounds the means.
      Sums sum{pixels / 2, pixels / 2, pixels / 2};
      for (KInt32 y = std::max(0, row - 1); y <= std::min(rows - 1, row + 1); y++)
        for (KInt32 x = std::max(0, column - 1); x <= std::min(columns - 1, column + 1); x++) {
          const Sums& block = blocks[y * columns + x];
          sum = {sum.xx + block.xx, sum.yy + block.yy, sum.xy + block.xy};
        }
      mean.xx[column] = KInt32(sum.xx / pixels);
      mean.yy[column] = KInt32(sum.yy / pixels);
      mean.xy[column] = KInt32(sum.xy / pixels);
    }
    MeasureCoherence(mean, columns, energyThreshold, coherence[row]);
    Orient(mean, columns, orientation[row]);
  }
  return 0;
}

void KFMarkWeakBlocks(KFWorkImage& orientation, const KFWorkImage& coherence, KInt32 coherenceThreshold) {
  const KInt32 columns = orientation.Width(), rows = orientation.Height();
  for (KInt32 row = 0; row < rows; row++)
    for (KInt32 column = 0; column < columns; column++) {
      KInt32 clear = 0;
      for (KInt32 y = std::max(0, row - 1); y <= std::min(rows - 1, row + 1); y++)
        for (KInt32 x = std::max(0, column - 1); x <= std::min(columns - 1, column + 1); x++)
          clear += coherence[y][x] > coherenceThreshold;
      // At least five clear blocks are needed of the nine. A corner has only four in reach and is
      // always marked; a side has six.
      if (clear <= 4) orientation[row][column] |= kfBackground;
    }
}

// Overwrites the image with the coherence, row by row. This works because ProductRows has already
// taken what it needs from a row when its means are returned.
KResult KFPixelOrientation(KFWorkImage& image, KInt32 radius, KInt32 energyThreshold,
                           KFWorkImage& orientation) {
  ProductRows rows;
  K_TRY(rows.Init(image, radius));
  for (KInt32 y = 0; y < image.Height(); y++) {
    const Products means = rows.Next();
    MeasureCoherence(means, image.Width(), energyThreshold, image[y]);
    Orient(means, image.Width(), orientation[y]);
  }
  return 0;
}

// Leaves the image as it is and sets no background flags.
KResult KFOrientationOnly(const KFWorkImage& image, KInt32 radius, KFWorkImage& orientation) {
  ProductRows rows;
  K_TRY(rows.Init(image, radius));
  for (KInt32 y = 0; y < image.Height(); y++) Orient(rows.Next(), image.Width(), orientation[y]);
  return 0;
}

KResult KFRefineOrientation(const KFWorkImage& image, const KFSingularPoints& points, const KFRefinement& r,
                            KFWorkImage& orientation, KFWorkImage& density) {
  KUInt8 counts[256];
  const KInt32 range = r.ceiling - r.floor;
  for (KInt32 clarity = 0; clarity < 256; clarity++) {
    // The count rises from base at the ceiling to base + steps at the floor and below. With floor
    // 50, ceiling 150, base 1 and 4 steps, a clarity of 100 gives 1 + 250 / 100 = 3. An empty
    // range gives base everywhere.
    const KInt32 missing = std::max(0, r.ceiling - std::max(clarity, r.floor));
    counts[clarity] = KUInt8(range ? r.base + (missing * r.steps + range / 2) / range : r.base);
  }
  ProductRows rows;
  K_TRY(rows.Init(image, r.radius));
  KListOf<KUInt8> refined, clarity;
  K_TRY(refined.SetCount(image.Width()));
  K_TRY(clarity.SetCount(image.Width()));
  for (KInt32 y = 0; y < image.Height(); y++) {
    const Products means = rows.Next();
    MeasureCoherence(means, image.Width(), 0, clarity.begin());
    Orient(means, image.Width(), refined.begin());
    for (KInt32 x = 0; x < image.Width(); x++) {
      const KUInt8 background = orientation[y][x] & kfBackground;
      // Only the direction is renewed; what was background before stays background.
      orientation[y][x] = background | refined[x];
      KUInt8 count = counts[clarity[x]] & kfSmoothingCount;
      // Background and the surroundings of singular points, where directions change quickly, get
      // no further smoothing.
      if (count && (background || points.AreNear({x, y}, r.margin))) count = 0;
      // The other bits keep the density, so the caller must have filled this image beforehand.
      density[y][x] = (density[y][x] & ~kfSmoothingCount) | count;
    }
  }
  return 0;
}
