#include "biometrics/fingers/pixels/KFContrast.h"

#include <algorithm>

#include "core/base/KVectorised.h"

K_VECTORISED static void FindDeviations(const KUInt8* values, const KUInt8* means, KInt32 width,
                                        KUInt8* deviations) {
  for (KInt32 x = 0; x < width; x++) deviations[x] = KUInt8(std::abs(values[x] - means[x]));
}

K_VECTORISED static void Stretch(const KUInt8* values, const KUInt8* deviations, KInt32 width,
                                 KUInt8* means) {
  for (KInt32 x = 0; x < width; x++) {
    const KInt32 low = std::max(0, means[x] - deviations[x]), high = std::min(255, means[x] + deviations[x]);
    const KInt32 above = std::clamp<KInt32>(values[x], low, high) - low;
    const float stretched = (above * 255 + 0.5f) / std::max(1, high - low);  // exact once rounded down
    means[x] = low == high ? values[x] : KUInt8(KInt32(stretched));
  }
}

KResult KFBoxMean(KFPart image, KInt32 radius, KFMeans means) {
  KFWindowRows rows;
  K_TRY(rows.Init(image, radius, means));
  const auto rowAt = [&](KInt32 y) { return image[y]; };
  for (KInt32 y = 0; y < image.Height(); y++) std::copy_n(rows.NextMeans(rowAt), image.Width(), image[y]);
  return 0;
}

KResult KFMean3x3(KFPart image) { return KFBoxMean(image, 1); }

KResult KFNormalizeContrast(KFConstPart image, KFPart mean, KInt32 radius, KFMeans means) {
  KFWindowRows rows;
  KListOf<KUInt8> deviations;
  K_TRY(rows.Init(image, radius, means));
  K_TRY(deviations.SetCount(image.Width()));
  const auto deviationsAt = [&](KInt32 y) {
    FindDeviations(image[y], mean[y], image.Width(), deviations.begin());
    return deviations.begin();
  };
  for (KInt32 y = 0; y < image.Height(); y++)
    Stretch(image[y], rows.NextMeans(deviationsAt), image.Width(), mean[y]);
  return 0;
}

void KFWeightedSmooth3x3(const KFWorkImage& source, KFWorkImage& target) {
  const KInt32 width = source.Width(), height = source.Height();
  const auto smoothAtRim = [&](KInt32 x, KInt32 y) {
    KInt32 sum = 3 * source[y][x], weight = 3;
    for (KInt32 row = std::max(0, y - 1); row <= std::min(height - 1, y + 1); row++)
      for (KInt32 column = std::max(0, x - 1); column <= std::min(width - 1, x + 1); column++, weight++)
        sum += source[row][column];
    target[y][x] = KUInt8(sum / weight);
  };
  for (KInt32 y = 0; y < height; y++) {
    if (y == 0 || y == height - 1) {
      for (KInt32 x = 0; x < width; x++) smoothAtRim(x, y);
      continue;
    }
    const KUInt8 *above = source[y - 1], *row = source[y], *below = source[y + 1];
    for (KInt32 x = 1; x < width - 1; x++)
      target[y][x] = KUInt8((72 * row[x] + 7 * (above[x] + below[x] + row[x - 1] + row[x + 1]) +
                             5 * (above[x - 1] + above[x + 1] + below[x - 1] + below[x + 1])) /
                            120);
    smoothAtRim(0, y);
    smoothAtRim(width - 1, y);
  }
}
