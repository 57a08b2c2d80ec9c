#include "biometrics/irises/extraction/KEIrisInterlace.h"

#include <cmath>

#include "biometrics/fingers/pixels/KFWindowRows.h"
#include "biometrics/irises/extraction/KEIrisImageQuality.h"

namespace {

struct Field {  // every second row
  KInt32 width, height;
  KListOf<KInt32> greys;

  KInt32* Row(KInt32 y) const { return greys.begin() + y * width; }

  KResult Init(HKImage hImage, KUInt32 firstRow) {
    constexpr KInt32 radius = 2, windowSize = (2 * radius + 1) * (2 * radius + 1);
    width = KInt32(hImage->width);
    height = KInt32(hImage->height / 2);
    KListOf<KInt32> sums;
    K_TRY(greys.SetCount(width * height));
    K_TRY(sums.SetCount(greys.count));
    for (KInt32 y = 0; y < height; y++) std::copy_n(hImage->Row(2 * KUInt32(y) + firstRow), width, Row(y));
    for (KInt32 i = 0; i < 3; i++) {
      K_TRY(KBoxSum(width, height, greys.begin(), sums.begin(), radius));
      std::ranges::transform(sums, greys.begin(), [](KInt32 sum) { return sum / windowSize; });
    }
    return 0;
  }
};

constexpr KInt32 margin = 7;  // what three windows reach, and the row beside

KSingle Compare(const Field& even, const Field& odd) {
  KDouble slopes = 0, errors = 0;
  for (KInt32 y = margin; y < even.height - margin; y++)
    for (KInt32 x = margin; x < even.width - margin; x++) {
      const KInt32* const row = even.Row(y);
      const KInt32 down = even.Row(y + 1)[x] - even.Row(y - 1)[x], right = row[x + 1] - row[x - 1];
      const KInt32 error = 4 * (odd.Row(y)[x] - row[x]) - down;  // odd rows are a quarter of that way further
      slopes += 16 * (down * down + right * right);
      errors += error * error;
    }
  return slopes < 1 ? 1 : KSingle(2 * std::sqrt(errors / slopes) - 0.5);
}

}  // namespace

KResult KEIrisDeinterlaceScore(HKImage hImage, KUInt8* pScore) {
  K_PIXEL_FORMAT(hImage, kpfGrayscale8U);
  K_NOT_NULL(pScore);
  *pScore = 0;
  if (hImage->height / 2 <= 2 * margin) return 0;  // too low to tell
  Field even, odd;
  K_TRY(even.Init(hImage, 0));
  K_TRY(odd.Init(hImage, 1));
  *pScore = KQualityByte((1 - Compare(even, odd)) * 100, 0, 100);
  return 0;
}

KResult KImageDeinterlace(HKImage hImage, KInt32 startOnScanLine) {
  K_PIXEL_FORMAT(hImage, kpfGrayscale8U);
  K_IN_RANGE(startOnScanLine, 0, 1);
  for (KUInt32 y = KUInt32(startOnScanLine) + 2; y < hImage->height; y += 2) {
    const KUInt8 *const above = hImage->Row(y - 2), *const below = hImage->Row(y);
    for (KUInt32 x = 0; x < hImage->width; x++) hImage->Row(y - 1)[x] = KUInt8((above[x] + below[x] + 1) / 2);
  }
  return 0;
}

KResult KBoxSum(KInt32 width, KInt32 height, const KInt32* pSrc, KInt32* pDst, KInt32 radius) {
  K_NOT_NEGATIVE(width);
  K_NOT_NEGATIVE(height);
  K_NOT_NULL(pSrc);
  K_NOT_NULL(pDst);
  K_NOT_NEGATIVE(radius);
  KFWindowColumns<KInt32> columns;
  K_TRY(columns.Init(width, radius));
  const auto enter = [&](KInt32 y, KInt32 sign) {
    if (y < 0 || y >= height) return;
    for (KInt32 x = 0; x < width; x++) columns.begin()[x] += sign * pSrc[y * width + x];
  };
  const auto countIn = [=](KInt32 at, KInt32 length) {
    return std::min(at + radius, length - 1) - std::max(at - radius, 0) + 1;
  };
  const KInt64 area = KInt64(2 * radius + 1) * (2 * radius + 1);
  for (KInt32 y = 0; y < radius; y++) enter(y, 1);
  for (KInt32 y = 0; y < height; y++) {
    enter(y + radius, 1);
    enter(y - radius - 1, -1);
    KInt32* const row = pDst + y * width;
    columns.Sum(width, row);
    for (KInt32 x = 0; x < width; x++)
      if (const KInt64 count = KInt64(countIn(x, width)) * countIn(y, height); count < area)
        row[x] = KInt32((row[x] * area + count / 2) / count);
  }
  return 0;
}
