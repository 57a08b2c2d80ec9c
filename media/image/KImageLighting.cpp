#include "media/image/KImageLighting.h"

#include <algorithm>
#include <cmath>

#include "core/services/lists/KList.h"
#include "media/image/KImageCopy.h"

namespace {

constexpr KInt32 levelCount = 256;

struct Histogram {
  KUInt32 levels[levelCount] = {};
  KUInt32 groups[16] = {};  // of 16 levels each, so that a rank takes few steps

  void Change(KUInt8 level, KInt32 count) {
    levels[level] += KUInt32(count);
    groups[level / 16] += KUInt32(count);
  }
  void ChangeAll(const KUInt8* pPixels, KInt32 pixelCount, KInt32 count) {
    for (KInt32 i = 0; i < pixelCount; i++) Change(pPixels[i], count);
  }

  // The place in the order of all, from 0 to 255; equal pixels share the middle of theirs.
  KUInt8 GetRank(KUInt8 level, KUInt64 pixelCount) const {
    if (pixelCount == 1) return 128;
    KUInt64 lowerCount = 0;
    for (KInt32 i = 0; i < level / 16; i++) lowerCount += groups[i];
    for (KInt32 i = level / 16 * 16; i < level; i++) lowerCount += levels[i];
    return KUInt8(((2 * lowerCount + levels[level] - 1) * 255 + pixelCount - 1) / (2 * (pixelCount - 1)));
  }
};

Histogram GetHistogram(HKImage hImage) {
  Histogram histogram;
  for (KUInt32 y = 0; y < hImage->height; y++) histogram.ChangeAll(hImage->Row(y), KInt32(hImage->width), 1);
  return histogram;
}

struct Sums {
  KInt64 count = 0, values = 0, squares = 0;

  void Change(KUInt8 value, KInt32 sign) {
    count += sign;
    values += sign * value;
    squares += sign * value * value;
  }
  void Change(const Sums& other, KInt32 sign) {
    count += sign * other.count;
    values += sign * other.values;
    squares += sign * other.squares;
  }
  double Mean() const { return double(values) / double(count); }
  double Deviation() const {
    return std::sqrt(std::max(double(squares) / double(count) - Mean() * Mean(), 0.0));
  }
};

// Calls act(x, y, sums of the window) for each pixel. Columns and rows enter and leave the sums once.
template <class Act>
KResult WalkWindows(HKImage hImage, KInt32 window, Act act) {
  const KInt32 width = KInt32(hImage->width), height = KInt32(hImage->height);
  KListOf<Sums> columns;
  K_TRY(columns.SetCount(width));
  const auto changeRow = [&](KInt32 y, KInt32 sign) {
    if (y < 0 || y >= height) return;
    for (KInt32 x = 0; x < width; x++) columns[x].Change(hImage->Row(KUInt32(y))[x], sign);
  };
  for (KInt32 y = 0; y < window; y++) changeRow(y, 1);
  for (KInt32 y = 0; y < height; y++) {
    changeRow(y + window, 1);
    changeRow(y - window - 1, -1);
    Sums sums;
    for (KInt32 x = 0; x < std::min(window, width); x++) sums.Change(columns[x], 1);
    for (KInt32 x = 0; x < width; x++) {
      if (x + window < width) sums.Change(columns[x + window], 1);
      if (x > window) sums.Change(columns[x - window - 1], -1);
      act(KUInt32(x), KUInt32(y), sums);
    }
  }
  return 0;
}

KUInt8 ToLevel(double value) { return value > 0 ? value < 255 ? KUInt8(value + 0.5) : 255 : 0; }

KResult CheckPair(HKImage hSrcImage, HKImage hDstImage) {
  K_PIXEL_FORMAT(hSrcImage, kpfGrayscale8U);
  K_PIXEL_FORMAT(hDstImage, kpfGrayscale8U);
  if (hSrcImage->width != hDstImage->width || hSrcImage->height != hDstImage->height)
    return KErrorReportW(keArgument, u"Images specified by hSrcImage and hDstImage are not similar");
  return 0;
}

KResult CheckWindow(KInt32 window, HKImage hImage) {
  K_IN_RANGE(window, 1, KInt32(std::max(hImage->width, hImage->height)));
  return 0;
}

void ChangeLevels(HKImage hImage, HKImage hDstImage, const KUInt8* arNewLevels) {
  for (KUInt32 y = 0; y < hImage->height; y++)
    std::transform(hImage->Row(y), hImage->Row(y) + hImage->width, hDstImage->Row(y),
                   [&](KUInt8 level) { return arNewLevels[level]; });
}

}  // namespace

KResult KImageStretchContrast(HKImage hImage, HKImage hDstImage, KInt32 percent) {
  K_TRY(CheckPair(hImage, hDstImage));
  K_NOT_NEGATIVE(percent);
  K_ARGUMENT(percent <= 100, percent, keArgumentOutOfRange, "is greater than 100");
  const Histogram histogram = GetHistogram(hImage);
  const KUInt64 cutCount = KUInt64(hImage->width) * hImage->height * KUInt64(percent) / 100;
  const auto skip = [&](KInt32 level, KInt32 step) {
    for (KUInt64 count = 0; level >= 0 && level < levelCount; level += step)
      if ((count += histogram.levels[level]) > cutCount) break;
    return level;
  };
  const KInt32 low = skip(0, 1), high = skip(levelCount - 1, -1);
  KUInt8 newLevels[levelCount];
  for (KInt32 i = 0; i < levelCount; i++)
    newLevels[i] = low < high ? ToLevel((i - low) * 255.0 / (high - low)) : 128;
  KRef<KImage> source(hImage);
  if (hImage != hDstImage && KImagesOverlap(*hImage, *hDstImage))
    K_TRY(KImageCrop(hImage, 0, 0, hImage->width, hImage->height, source.Out()));
  ChangeLevels(source, hDstImage, newLevels);
  return 0;
}

KResult KImageStretchHistogram(HKImage hImage, KInt32 highPercent) {
  K_PIXEL_FORMAT(hImage, kpfGrayscale8U);
  K_IN_RANGE(highPercent, 0, 100);
  const Histogram histogram = GetHistogram(hImage);
  const KUInt64 pixelCount = KUInt64(hImage->width) * hImage->height;
  constexpr KInt32 last = levelCount - 1;
  // The last level that at most so many pixels reach, counted from one end.
  const auto skip = [&](KInt32 start, KInt32 step, KUInt64 percent) {
    KUInt64 count = 0;
    KInt32 skipped = -1;
    while (skipped < last - 1 &&
           (count += histogram.levels[start + step * (skipped + 1)]) <= (pixelCount * percent + 50) / 100)
      skipped++;
    return start + step * std::max(skipped, 0);
  };
  const KInt32 low = skip(0, 1, 1), high = skip(last, -1, KUInt64(highPercent)), range = high - low;
  if (range <= 0 || range == last) return 0;
  KUInt8 newLevels[levelCount];
  for (KInt32 i = 0; i < levelCount; i++)
    newLevels[i] = KUInt8(std::clamp(((i - low) * last + range / 2) / range, 0, last));
  ChangeLevels(hImage, hImage, newLevels);
  return 0;
}

KResult KImageLocalEqualize(HKImage hSrcImage, HKImage hDstImage, KInt32 window) {
  K_TRY(CheckPair(hSrcImage, hDstImage));
  K_TRY(CheckWindow(window, hSrcImage));
  KRef<KImage> source;
  K_TRY(KImageCrop(hSrcImage, 0, 0, hSrcImage->width, hSrcImage->height, source.Out()));
  const KInt32 width = KInt32(source->width), height = KInt32(source->height);
  for (KInt32 y = 0; y < height; y++) {
    const KInt32 top = std::max(y - window, 0), bottom = std::min(y + window + 1, height);
    Histogram histogram;
    const auto changeColumn = [&](KInt32 x, KInt32 count) {
      for (KInt32 row = top; row < bottom; row++) histogram.Change(source->Row(KUInt32(row))[x], count);
    };
    for (KInt32 x = 0; x < std::min(window, width); x++) changeColumn(x, 1);
    for (KInt32 x = 0; x < width; x++) {
      if (x + window < width) changeColumn(x + window, 1);
      if (x > window) changeColumn(x - window - 1, -1);
      const KInt32 columnCount = std::min(x + window + 1, width) - std::max(x - window, 0);
      hDstImage->Row(KUInt32(y))[x] =
          histogram.GetRank(source->Row(KUInt32(y))[x], KUInt64(columnCount) * KUInt64(bottom - top));
    }
  }
  return 0;
}

KResult KImageLocalNormalize(HKImage hImage, KInt32 window, KDouble mean, KDouble deviation,
                             HKImage* phResultImage) {
  K_PIXEL_FORMAT(hImage, kpfGrayscale8U);
  K_TRY(CheckWindow(window, hImage));
  K_NOT_NULL(phResultImage);
  KRef<KImage> result;
  K_TRY(KImageCreateLike(hImage, hImage->width, hImage->height, result.Out()));
  K_TRY(WalkWindows(hImage, window, [&](KUInt32 x, KUInt32 y, const Sums& sums) {
    const double found = sums.Deviation(), scale = found > 0 ? deviation / found : 0;
    result->Row(y)[x] = ToLevel(mean + (hImage->Row(y)[x] - sums.Mean()) * scale);
  }));
  *phResultImage = result.Detach();
  return 0;
}

KResult KImageSelfQuotient(HKImage hSrcImage, HKImage hDstImage, KInt32 window) {
  K_TRY(CheckPair(hSrcImage, hDstImage));
  K_TRY(CheckWindow(window, hSrcImage));
  KRef<KImage> source;
  K_TRY(KImageCrop(hSrcImage, 0, 0, hSrcImage->width, hSrcImage->height, source.Out()));
  const auto getQuotient = [&](KUInt32 x, KUInt32 y, const Sums& sums) {
    return sums.values ? source->Row(y)[x] / sums.Mean() : 1;
  };
  double least = std::numeric_limits<double>::max(), greatest = 0;
  K_TRY(WalkWindows(source, window, [&](KUInt32 x, KUInt32 y, const Sums& sums) {
    least = std::min(least, getQuotient(x, y, sums));
    greatest = std::max(greatest, getQuotient(x, y, sums));
  }));
  const double scale = greatest > least ? 255 / (greatest - least) : 0;
  K_TRY(WalkWindows(source, window, [&](KUInt32 x, KUInt32 y, const Sums& sums) {
    hDstImage->Row(y)[x] = ToLevel((getQuotient(x, y, sums) - least) * scale);
  }));
  const Histogram histogram = GetHistogram(hDstImage);
  KUInt8 ranks[levelCount];
  for (KInt32 i = 0; i < levelCount; i++)
    ranks[i] =
        histogram.levels[i] ? histogram.GetRank(KUInt8(i), KUInt64(source->width) * source->height) : 0;
  ChangeLevels(hDstImage, hDstImage, ranks);
  return 0;
}
