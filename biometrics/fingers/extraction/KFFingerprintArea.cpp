#include "biometrics/fingers/extraction/KFFingerprintArea.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace {

// Whether the variance of `count` pixels, each `step` bytes after the last, passes the threshold.
bool HasTexture(const KUInt8* pixels, KSizeType step, KInt32 count, KInt32 threshold) {
  KInt64 sum = 0, squares = 0;
  for (KInt32 i = 0; i < count; i++, pixels += step) {
    sum += *pixels;
    squares += *pixels * *pixels;
  }
  const KInt64 mean = (count / 2 + sum) / count;
  return (count / 2 + squares - 2 * mean * sum + count * mean * mean) / count > threshold;
}

KInt32 Round(double value) { return KInt32(std::min(value, double(K_INT_MAX)) + 0.5); }

// How much the brightness changes between neighbouring spots.
KResult MeasureActivity(const KFSourceImage& image, KInt32 columns, KInt32 rows, KListOf<KInt32>* pCells) {
  K_TRY(pCells->SetCount(columns * rows));
  for (KInt32 y = 7, row = 1; y < image.height - 13; y += 3, row++) {
    const KUInt8 *above = image[y] + 5, *below = image[y + 6] + 5;
    KInt32 *cells = &(*pCells)[row * columns], *cellsAbove = cells - columns;
    for (KInt32 i = 0; i < columns - 1; i++, above += 2, below += 2) {
      cells[i] += std::abs(above[0] - below[0]);
      cells[i + 1] += std::abs(above[0] - below[4]) + std::abs(above[4] - below[0]);
      cellsAbove[i + 1] += std::abs(above[4] - above[0]);
    }
  }
  return 0;
}

void Halve(const KFSourceImage& region, KFWorkImage& image) {
  for (KInt32 y = 0; y < image.Height(); y++) {
    const KUInt8 *above = region[2 * y], *below = region[2 * y + 1];
    for (KInt32 x = 0; x < image.Width(); x++, above += 2, below += 2)
      image[y][x] = KUInt8((above[0] + above[1] + below[0] + below[1] + 2) >> 2);
  }
}

// Each pixel becomes four, which lie towards its upper left: the image moves by a pixel.
void Double(const KFSourceImage& region, KFWorkImage& image) {
  for (KInt32 y = 0; y < region.height; y++)
    for (KInt32 x = 0; x < region.width; x++) {
      const bool isAtRim = x == 0 || y == 0 || x == region.width - 1 || y == region.height - 1;
      const KInt32 d = region[y][x], a = isAtRim ? d : region[y - 1][x - 1];
      const KInt32 b = isAtRim ? d : region[y - 1][x], c = isAtRim ? d : region[y][x - 1];
      KUInt8 *upper = image[2 * y] + 2 * x, *lower = image[2 * y + 1] + 2 * x;
      upper[0] = KUInt8((9 * a + 3 * b + 3 * c + d + 8) >> 4);
      upper[1] = KUInt8((9 * b + 3 * a + 3 * d + c + 8) >> 4);
      lower[0] = KUInt8((9 * c + 3 * a + 3 * d + b + 8) >> 4);
      lower[1] = KUInt8((9 * d + 3 * b + 3 * c + a + 8) >> 4);
    }
}

struct Between {  // two pixels of the source and their weights, in hundredths
  KInt32 first, second, firstWeight, secondWeight;

  Between(KInt32 position, KInt32 sourceLength, KInt32 length) {
    const KInt64 place = KInt64(position) * sourceLength * 100 / length;
    first = KInt32(place / 100);
    second = std::min(first + 1, sourceLength - 1);
    secondWeight = KInt32(place % 100);
    if (secondWeight == 0 && sourceLength != length) secondWeight = 50;
    firstWeight = 100 - secondWeight;
  }
};

KResult Interpolate(const KFSourceImage& region, KFWorkImage& image) {
  KListOf<KInt32> mixed;  // a row between two of the source
  K_TRY(mixed.SetCount(region.width));
  KListOf<Between> columns;
  for (KInt32 x = 0; x < image.Width(); x++) K_TRY(columns.Add(Between(x, region.width, image.Width())));
  for (KInt32 y = 0; y < image.Height(); y++) {
    const Between rows(y, region.height, image.Height());
    const KUInt8 *first = region[rows.first], *second = region[rows.second];
    for (KInt32 x = 0; x < region.width; x++)
      mixed[x] = rows.firstWeight * first[x] + rows.secondWeight * second[x];
    for (KInt32 x = 0; x < image.Width(); x++) {
      const Between& c = columns[x];
      image[y][x] =
          KUInt8((c.firstWeight * mixed[c.first] + c.secondWeight * mixed[c.second] + 5000) / 10000);
    }
  }
  return 0;
}

KInt32 ToRecord(KInt32 start, KInt32 position, KInt32 resolution) {
  return ((start + position) * 1000 + resolution) / (2 * resolution);
}

}  // namespace

KRect KFLocateFingerprintArea(const KFSourceImage& image, KInt32 threshold) {
  KInt32 left = 0, top = 0, right = image.width - 1, bottom = image.height - 1;
  const auto columnHasTexture = [&](KInt32 x) {
    return HasTexture(image[top] + x, image.stride, bottom - top + 1, threshold);
  };
  const auto rowHasTexture = [&](KInt32 y) {
    return HasTexture(image[y] + left, 1, right - left + 1, threshold);
  };
  for (KRect last = {-1, 0, 0, 0}, area; left <= right && top <= bottom; last = area) {
    area = {left, top, right - left + 1, bottom - top + 1};
    if (area == last) return area;
    while (left <= right && !columnHasTexture(left)) left++;
    while (left <= right && !columnHasTexture(right)) right--;
    if (left > right) break;
    while (top <= bottom && !rowHasTexture(top)) top++;
    while (top <= bottom && !rowHasTexture(bottom)) bottom--;
  }
  return {};
}

KResult KFLimitArea(const KFSourceImage& image, KInt32 maxWidth, KInt32 maxHeight, KRect* pArea) {
  *pArea = {};
  if (std::min({image.width, image.height, maxWidth, maxHeight}) <= 0) return 0;
  const double maxPixels = double(maxWidth) * maxHeight;
  KInt32 width = maxWidth, height = maxHeight;
  if (image.width < maxWidth) {
    width = image.width;
    height = Round(maxPixels / width);
  }
  if (height > image.height) {
    height = image.height;
    width = Round(std::min(double(image.width), maxPixels / height));
  }
  *pArea = {(image.width - width) / 2, (image.height - height) / 2, width, height};
  if (width + 20 >= image.width && height + 20 >= image.height) return 0;

  const KInt32 gridColumns = (image.width - 10) / 2, gridRows = (image.height - 14) / 3;
  if (gridColumns <= 0 || gridRows <= 0) return 0;
  KListOf<KInt32> cells;
  K_TRY(MeasureActivity(image, gridColumns, gridRows, &cells));
  const double quarterOctave = std::sqrt(M_SQRT2);
  KInt32 columns = Round((width + 1) / 2 * M_SQRT2), rows = Round((height + 1) / 3 / M_SQRT2);
  KInt64 best = 0;
  for (int shape = 0; shape < 5; shape++) {
    KInt64 sum = 0;
    KInt32 column, row;
    if (columns <= gridColumns && rows <= gridRows)
      K_TRY(KFFindBestWindow({gridColumns, gridRows, cells.begin()}, columns, rows, &sum, &column, &row));
    if (sum > best) {
      best = sum;
      *pArea = {2 * column + 5, 3 * row + 7, std::min(2 * columns, image.width),
                std::min(3 * rows, image.height)};
    }
    columns = Round(columns / quarterOctave);
    rows = Round(rows * quarterOctave);
  }
  return 0;
}

KResult KFFindBestWindow(const KFGrid& grid, KInt32 columns, KInt32 rows, KInt64* pSum, KInt32* pColumn,
                         KInt32* pRow) {
  KListOf<KInt64> sums;  // of each column, over the rows of the window
  K_TRY(sums.SetCount(grid.columns));
  const auto add = [&](KInt32 row, KInt32 sign) {
    for (KInt32 i = 0; i < grid.columns; i++) sums[i] += sign * grid.cells[row * grid.columns + i];
  };
  for (KInt32 row = 0; row < rows; row++) add(row, 1);
  *pSum = *pColumn = *pRow = 0;
  for (KInt32 top = 0; top < grid.rows - rows; top++) {
    KInt64 sum = 0;
    for (KInt32 i = 0; i < grid.columns; i++) {  // the window ends before column i
      if (sum > *pSum) {
        *pSum = sum;
        *pColumn = std::max(0, i - columns);
        *pRow = top;
      }
      sum += sums[i] - (i >= columns ? sums[i - columns] : 0);
    }
    add(top + rows, 1);
    add(top, -1);
  }
  return 0;
}

KRect KFScaleRegion(const KRect& region, KInt32 horzResolution, KInt32 vertResolution,
                    KInt32 targetHorzResolution, KInt32 targetVertResolution) {
  const auto scale = [](KInt64 value, KInt32 resolution, KInt32 target) {
    return KInt32((2 * value * target + resolution) / (2 * resolution));
  };
  return {scale(region.x, horzResolution, targetHorzResolution),
          scale(region.y, vertResolution, targetVertResolution),
          scale(region.width, horzResolution, targetHorzResolution),
          scale(region.height, vertResolution, targetVertResolution)};
}

KResult KFCopyRegionToWorkImage(const KFSourceImage& region, KFWorkImage& image) {
  const KInt32 width = image.Width(), height = image.Height();
  if (region.width == width && region.height == height) {
    for (KInt32 y = 0; y < height; y++) std::memcpy(image[y], region[y], width);
    return 0;
  }
  if (region.width == 2 * width && region.height == 2 * height) {
    Halve(region, image);
    return 0;
  }
  if (2 * region.width == width && 2 * region.height == height) {
    Double(region, image);
    return 0;
  }
  return Interpolate(region, image);
}

void KFWriteBackWorkImage(const KFWorkImage& image, const KRect& region, const KFSourceImage& target,
                          KUInt8 fillValue) {
  for (KInt32 y = 0; y < target.height; y++) {
    std::memset(target[y], fillValue, target.width);
    if (y < region.y || y >= region.y + region.height) continue;
    const KUInt8* row = image[KInt32(KInt64(y - region.y) * image.Height() / region.height)];
    for (KInt32 x = 0; x < region.width; x++)
      target[y][region.x + x] = row[KInt64(x) * image.Width() / region.width];
  }
}

KResult KFWorkToRecordCoordinates(HKFRecord hRecord, const KFWorkPlace& full, const KFWorkPlace& half) {
  for (const KRef<KFSubRecord>& hSubRecord : hRecord->subRecords) K_NOT_NULL(hSubRecord);
  const auto convert = [](auto& points, const KFWorkPlace& place) {
    for (auto& point : points) {
      point.x = ToRecord(place.left, point.x, place.horzResolution);
      point.y = ToRecord(place.top, point.y, place.vertResolution);
    }
  };
  for (KInt32 i = 0; i < KFRecord::subRecordCount; i++)
    convert(hRecord->subRecords[i]->minutiae, i < 4 ? full : half);
  convert(hRecord->cores, full);
  convert(hRecord->deltas, full);
  convert(hRecord->doubleCores, full);
  return 0;
}
