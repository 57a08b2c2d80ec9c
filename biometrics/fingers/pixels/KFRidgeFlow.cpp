#include "biometrics/fingers/pixels/KFRidgeFlow.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>

#include "biometrics/fingers/pixels/KFWindowRows.h"
#include "core/base/KVectorised.h"

namespace {

struct Gradient {  // one row; the outermost pixels of an image have none
  KInt16 *x, *y;
};

K_VECTORISED void FindGradients(KFConstPart image, KInt32 row, Gradient gradient) {
  const KInt32 width = image.Width();
  if (row == 0 || row == image.Height() - 1 || width < 3) {
    std::fill_n(gradient.x, width, 0);
    std::fill_n(gradient.y, width, 0);
    return;
  }
  const KUInt8 *above = image[row - 1], *middle = image[row], *below = image[row + 1];
  for (KInt32 x = 1; x < width - 1; x++) {
    const KInt32 falling = below[x + 1] - above[x - 1], rising = above[x + 1] - below[x - 1];
    gradient.x[x] = KInt16(4 * (middle[x + 1] - middle[x - 1]) + falling + rising);
    gradient.y[x] = KInt16(4 * (below[x] - above[x]) + falling - rising);
  }
  gradient.x[0] = gradient.y[0] = gradient.x[width - 1] = gradient.y[width - 1] = 0;
}

void RepeatEnds(Gradient gradient, KInt32 width) {
  if (width < 3) return;
  for (KInt16* row : {gradient.x, gradient.y}) {
    row[0] = row[1];
    row[width - 1] = row[width - 2];
  }
}

struct Products {  // of gradients: sums or means, one for each pixel or block of a row
  KInt32 *xx, *yy, *xy;
};

K_VECTORISED void AddProducts(Gradient gradient, KInt32 count, KInt32 sign, Products sums) {
  for (KInt32 i = 0; i < count; i++) {
    const KInt32 x = gradient.x[i], y = gradient.y[i];
    sums.xx[i] += sign * x * x;
    sums.yy[i] += sign * y * y;
    sums.xy[i] += sign * x * y;
  }
}

K_VECTORISED void Divide(KInt32* sums, KInt32 count, KInt32 pixels) {  // rounded, then towards zero
  const KInt32 half = pixels / 2;
  const double share = 1.0 / pixels;
  for (KInt32 i = 0; i < count; i++) {
    const double sum = sums[i] + half;
    // Half a unit away from zero stays clear of whole numbers, so that an inexact share does no harm.
    sums[i] = KInt32((sum + std::copysign(0.5, sum)) * share);
  }
}

// Of positive numbers. A small quotient of floats is at most one off.
[[gnu::always_inline]] inline KInt32 Quotient(KInt32 dividend, KInt32 divisor) {
  const KInt32 quotient = KInt32(float(dividend) / float(divisor)), rest = dividend - quotient * divisor;
  return quotient + (rest >= divisor) - (rest < 0);
}

// The direction of the ridges, which run across the gradient, for products scaled to less than 64; the signs
// choose the quarter.
constexpr KInt32 quarterSize = 64 * 64;
using Directions = std::array<KUInt8, 4 * quarterSize>;

const Directions& GetDirections() {
  static const Directions directions = [] {
    Directions result;
    for (KInt32 i = 0; i < quarterSize; i++) {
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

// Finds the places of the directions in their table; they replace `means.xy`.
K_VECTORISED void FindKeys(Products means, KInt32 count) {
  for (KInt32 i = 0; i < count; i++) {
    const KInt32 difference = means.xx[i] - means.yy[i], twice = 2 * means.xy[i];
    const KInt32 along = std::abs(difference), across = std::abs(twice);
    const KInt32 longer = std::max(along, across), shorter = std::min(along, across);
    const KInt32 scaled = Quotient(126 * shorter + longer, 2 * std::max(longer, 1));
    const KInt32 fullest = std::min(longer, 63), other = longer < 64 ? shorter : scaled;
    const KInt32 position = along >= across ? fullest * 64 + other : other * 64 + fullest;
    const KInt32 quarter = difference > 0 ? 2 + (twice < 0) : twice > 0;
    means.xy[i] = quarter * quarterSize + position;
  }
}

void Orient(Products means, KInt32 count, KUInt8* orientation) {
  FindKeys(means, count);
  const Directions& directions = GetDirections();
  for (KInt32 i = 0; i < count; i++) orientation[i] = directions[means.xy[i]];
}

K_VECTORISED void MeasureCoherence(Products means, KInt32 count, KInt32 energyThreshold, KUInt8* coherence) {
  const KInt32 least = energyThreshold * energyThreshold;
  for (KInt32 i = 0; i < count; i++) {
    const KInt32 x = means.xx[i] / 36, y = means.yy[i] / 36;
    const KInt32 along = (x >> 2) - (y >> 2), across = 2 * ((means.xy[i] / 36) >> 2);
    const KInt32 sum = (x >> 2) + (y >> 2), energy = sum * sum / 65025;
    const KInt32 share = KInt32(double(across * across + along * along) / std::max(energy, 1));
    const KInt32 root = KInt32(std::sqrt(float(std::min(share, 65025))) + 0.5f);
    coherence[i] = KUInt8((energy > 0) & (x + y >= least) ? root : 0);
  }
}

enum class Rim { None, Repeated };                   // gradients of the outermost pixels
enum class Rounding { Down, AfterHalfTowardsZero };  // of means, which are negative at times

// The mean products over the window around each pixel, row by row. A row may change once it was passed.
class ProductRows {
 public:
  KResult Init(KFConstPart source, KInt32 windowRadius, Rim rimKind = Rim::None,
               Rounding roundingKind = Rounding::AfterHalfTowardsZero) {
    image.emplace(source);
    radius = windowRadius;
    rim = rimKind;
    rounding = roundingKind;
    for (auto& column : columns) K_TRY(column.Init(image->Width(), radius));
    for (auto& row : means) K_TRY(row.SetCount(image->Width()));
    K_TRY(gradients.SetCount(2 * (2 * radius + 1) * image->Width()));
    for (KInt32 y = 0; y < std::min(radius, image->Height()); y++) Enter(y);
    return 0;
  }

  Products Next() {
    if (next > radius) Add(next - radius - 1, -1);
    if (next + radius < image->Height()) Enter(next + radius);
    next++;
    const KInt32 pixels = (2 * radius + 1) * (2 * radius + 1);  // clipped or not
    for (int i = 0; i < 3; i++) {
      KInt32* mean = means[i].begin();
      if (rounding == Rounding::Down) {
        columns[i].Mean(image->Width(), pixels, mean);
        continue;
      }
      columns[i].Sum(image->Width(), mean);
      Divide(mean, image->Width(), pixels);
    }
    return {means[0].begin(), means[1].begin(), means[2].begin()};
  }

 private:
  Gradient At(KInt32 row) {
    KInt16* start = &gradients[row % (2 * radius + 1) * 2 * image->Width()];
    return {start, start + image->Width()};
  }
  void Enter(KInt32 row) {
    const KInt32 last = image->Height() - 1;
    FindGradients(*image, rim == Rim::Repeated ? std::max(std::min(row, last - 1), std::min(1, last)) : row,
                  At(row));
    if (rim == Rim::Repeated) RepeatEnds(At(row), image->Width());
    Add(row, 1);
  }
  void Add(KInt32 row, KInt32 sign) {
    AddProducts(At(row), image->Width(), sign, {columns[0].begin(), columns[1].begin(), columns[2].begin()});
  }

  std::optional<KFConstPart> image;
  Rim rim = Rim::None;
  Rounding rounding = Rounding::Down;
  KInt32 radius = 0, next = 0;
  KFWindowColumns<KInt32> columns[3];
  KListOf<KInt32> means[3];
  KListOf<KInt16> gradients;  // of the rows in the window
};

void TakeDirections(const KUInt8* found, KInt32 count, KUInt8* directions) {  // background stays so
  for (KInt32 x = 0; x < count; x++) directions[x] = (directions[x] & kfBackground) | found[x];
}

}  // namespace

KResult KFBlockOrientation(const KFWorkImage& image, KInt32 energyThreshold, KFWorkImage& orientation,
                           KFWorkImage& coherence) {
  const KInt32 columns = orientation.Width(), rows = orientation.Height(), width = columns * kfBlockSize;
  KListOf<KInt16> gradients;
  KListOf<KInt32> sums, blocks, means;
  K_TRY(gradients.SetCount(2 * image.Width()));
  K_TRY(sums.SetCount(3 * width));
  K_TRY(blocks.SetCount(3 * columns * rows));
  K_TRY(means.SetCount(3 * columns));

  const Gradient gradient{gradients.begin(), gradients.begin() + image.Width()};
  const Products columnSums{sums.begin(), sums.begin() + width, sums.begin() + 2 * width};
  for (KInt32 row = 0; row < rows; row++) {
    std::fill(sums.begin(), sums.end(), 0);
    for (KInt32 y = row * kfBlockSize; y < (row + 1) * kfBlockSize; y++) {
      FindGradients(image, y, gradient);
      AddProducts(gradient, width, 1, columnSums);
    }
    for (KInt32 i = 0; i < 3 * width; i++) blocks[row * 3 * columns + i / kfBlockSize] += sums[i];
  }

  constexpr KInt32 pixels = 9 * kfBlockSize * kfBlockSize;  // at the rim too
  for (KInt32 row = 0; row < rows; row++) {
    for (KInt32 i = 0; i < 3 * columns; i++) {
      KInt64 sum = pixels / 2;
      const KInt32 column = i % columns, first = -std::min(column, 1),
                   last = std::min(columns - 1 - column, 1);
      for (KInt32 y = std::max(0, row - 1); y <= std::min(rows - 1, row + 1); y++)
        for (KInt32 x = first; x <= last; x++) sum += blocks[y * 3 * columns + i + x];
      means[i] = KInt32(sum / pixels);
    }
    const Products mean{means.begin(), means.begin() + columns, means.begin() + 2 * columns};
    MeasureCoherence(mean, columns, energyThreshold, coherence[row]);
    Orient(mean, columns, orientation[row]);
  }
  return 0;
}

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

KResult KFOrientationOnly(const KFWorkImage& image, KInt32 radius, KFWorkImage& orientation) {
  ProductRows rows;
  K_TRY(rows.Init(image, radius));
  for (KInt32 y = 0; y < image.Height(); y++) Orient(rows.Next(), image.Width(), orientation[y]);
  return 0;
}

KResult KRowImageOrientation(const KFWorkImage& image, KInt32 radius, const KRowImageArea& area,
                             KFWorkImage& direction) {
  const KFPart directions = area.Of(direction);
  const KInt32 width = directions.Width();
  ProductRows rows;
  KListOf<KUInt8> found;
  K_TRY(rows.Init(area.Of(image), radius, Rim::None, Rounding::Down));
  K_TRY(found.SetCount(width));
  for (KInt32 y = 0; y < directions.Height(); y++) {
    Orient(rows.Next(), width, found.begin());
    TakeDirections(found.begin(), width, directions[y]);
  }
  return 0;
}

KResult KRowImageOrientationTwoWindows(KFWorkImage& image, const KFWorkImage& guide, KInt32 smallRadius,
                                       KInt32 largeRadius, KInt32 minEnergy, const KRowImageArea& area,
                                       KFWorkImage& direction) {
  const KFPart part = area.Of(image), directions = area.Of(direction);
  const KFConstPart guides = area.Of(guide);
  const KInt32 width = part.Width();
  ProductRows smallRows, largeRows;
  KListOf<KUInt8> nearby, wide;
  K_TRY(smallRows.Init(part, smallRadius, Rim::Repeated));
  K_TRY(largeRows.Init(part, largeRadius, Rim::Repeated, Rounding::Down));
  K_TRY(nearby.SetCount(width));
  K_TRY(wide.SetCount(width));
  for (KInt32 y = 0; y < part.Height(); y++) {
    const Products means = smallRows.Next();
    Orient(largeRows.Next(), width, wide.begin());
    MeasureCoherence(means, width, minEnergy & 255, part[y]);
    Orient(means, width, nearby.begin());
    constexpr KUInt8 strong = 150;
    for (KInt32 x = 0; x < width; x++)
      if (guides[y][x] >= strong) wide[x] = nearby[x];
    TakeDirections(wide.begin(), width, directions[y]);
  }
  return 0;
}
