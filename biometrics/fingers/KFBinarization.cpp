/*
 * Turns grey ridge images into binary ones and measures how closely the ridge edges lie, by
 * comparing pixels with sums or means over windows. The rough image from two means feeds
 * KFEdgeDensity, and the density then tells KFBinarizeAdaptive which of three windows to use at
 * each pixel. The majority filters clear up stray pixels afterwards. Functions that rewrite their
 * image in place work from a copy or finish reading it first.
 */
#include "biometrics/fingers/KFBinarization.h"

#include <algorithm>
#include <numeric>

#include "biometrics/fingers/KFWindowRows.h"
#include "core/base/KVectorised.h"

namespace {

KInt32 SumAround(const KUInt8* above, const KUInt8* row, const KUInt8* below, KInt32 x) {  // 3 x 3 pixels
  return above[x - 1] + above[x] + above[x + 1] + row[x - 1] + row[x] + row[x + 1] + below[x - 1] + below[x] +
         below[x + 1];
}

// Five of the nine pixels decide: if the values are 0 and 255, five light ones give 1275 and reach
// 1152, while four give 1020 and do not. The first and last columns stay as the caller filled
// them.
K_VECTORISED void TakeMajority(const KUInt8* above, const KUInt8* row, const KUInt8* below, KInt32 width,
                               KUInt8* result) {
  for (KInt32 x = 1; x < width - 1; x++)
    result[x] = SumAround(above, row, below, x) >= 1152 ? kfNoRidge : kfRidge;
}

// Marks the inner pixels of the foreground, and those of them that have both colours around them.
K_VECTORISED void MarkEdges(const KFWorkImage& image, KInt32 y, const KUInt8* orientation, KUInt8* foreground,
                            KUInt8* edges) {
  const KUInt8 *above = image[y - 1], *row = image[y], *below = image[y + 1];
  const KInt32 width = image.Width();
  // The outermost columns are not written, so callers must hand in rows that are zero there.
  for (KInt32 x = 1; x < width - 1; x++) {
    const KInt32 sum = SumAround(above, row, below, x);
    foreground[x] = !(orientation[x] & kfBackground);
    // With values 0 and 255, a single differing pixel gives 255 or 2040, within the limits 9 and
    // 2286, while a uniform area gives 0 or 2295. An edge pixel is also a foreground pixel, which
    // keeps the share of the two at 255 or less.
    edges[x] = foreground[x] & (sum >= 9) & (sum <= 9 * 254);
  }
}

// An edge runs through more pixels when it is oblique: in percent, for 0 to 45 degrees.
constexpr KUInt8 densityFactors[] = {100, 100, 100, 100, 99, 99, 98, 98, 97, 96, 95, 94, 93, 92, 91, 90, 89,
                                     88,  87,  86,  85,  84, 83, 82, 81, 80, 80, 79, 79, 78, 78, 78, 78};
// Directions a quarter turn (64 steps) apart have the same factor, and the table is mirrored at 45
// degrees. For 100 the angle is 36, its mirror 28 and the factor 79.
constexpr KInt32 DensityFactor(KUInt8 orientation) {
  const KInt32 angle = orientation & 63;
  return densityFactors[std::min(angle, 64 - angle)];
}

// A window without foreground has no edges either, and the divisor 1 then gives a share of 0. For
// 3 edge pixels among 10, 765.5 / 10 gives 76.
K_VECTORISED void FindShares(const KInt32* parts, const KInt32* pixels, KInt32 width, KUInt8* shares) {
  for (KInt32 x = 0; x < width; x++)
    shares[x] = KUInt8(KInt32((parts[x] * 255 + 0.5f) / std::max(1, pixels[x])));  // exact once rounded down
}

struct Means {
  const KUInt8 *inSmall, *inMedium, *inLarge;
};
K_VECTORISED void Binarize(Means means, const KUInt8* density, const KFAdaptiveWindows windows, KInt32 width,
                           KUInt8* values) {
  for (KInt32 x = 0; x < width; x++) {
    const KUInt8 small = means.inSmall[x], medium = means.inMedium[x], large = means.inLarge[x];
    // The higher limit has to be tested first, or the small window would not be reached. Denser
    // ridges get a smaller window.
    const KUInt8 mean = density[x] >= windows.highDensity  ? small
                        : density[x] >= windows.lowDensity ? medium
                                                           : large;
    values[x] = values[x] >= mean ? kfNoRidge : kfRidge;
  }
}

}  // namespace

KResult KFBinarizeTwoMeans(const KFWorkImage& image, KInt32 radius1, KInt32 radius2, KFWorkImage& result) {
  KFWindowRows rows1, rows2;
  K_TRY(rows1.Init(image, radius1));
  K_TRY(rows2.Init(image, radius2));
  for (KInt32 y = 0; y < image.Height(); y++) {
    const KUInt8 *value = image[y], *mean1 = rows1.NextMeans(), *mean2 = rows2.NextMeans();
    KUInt8* binary = result[y];
    // Means of 100 and 103 give 101, and a pixel of 101 already counts as no ridge.
    for (KInt32 x = 0; x < image.Width(); x++)
      binary[x] = value[x] >= (mean1[x] + mean2[x]) >> 1 ? kfNoRidge : kfRidge;
  }
  return 0;
}

KResult KFEdgeDensity(KFWorkImage& image, const KFWorkImage& orientation, KInt32 radius) {
  KFWorkImage foreground, edges;
  for (KFWorkImage* flags : {&foreground, &edges}) {
    K_TRY(KFWorkImageCreate(image.Width(), image.Height(), flags));
    KFWorkImageFill(*flags, 0);
  }
  // Both flag images must be complete before the first density row is written, because the
  // densities replace the very pixels that MarkEdges reads.
  for (KInt32 y = 1; y < image.Height() - 1; y++)
    MarkEdges(image, y, orientation[y], foreground[y], edges[y]);
  KFWindowRows foregroundRows, edgeRows;
  K_TRY(foregroundRows.Init(foreground, radius));
  K_TRY(edgeRows.Init(edges, radius));
  for (KInt32 y = 0; y < image.Height(); y++) {
    KUInt8* density = image[y];
    FindShares(edgeRows.NextSums(), foregroundRows.NextSums(), image.Width(), density);
    // Oblique ridges are scaled down to compare with upright ones: a share of 200 at 45 degrees
    // becomes 156.
    for (KInt32 x = 0; x < image.Width(); x++)
      density[x] = KUInt8(density[x] * DensityFactor(orientation[y][x]) / 100);
  }
  return 0;
}

KUInt8 KFRidgeEdgeShare(const KFWorkImage& image, const KFWorkImage& orientation) {
  // MarkEdges skips the outermost columns but the sums include them, hence the zeros. The image
  // may be at most kfMaxWorkLength wide.
  KUInt8 foreground[kfMaxWorkLength] = {}, edges[kfMaxWorkLength] = {};
  KInt64 pixels = 0, atEdge = 0;
  for (KInt32 y = 1; y < image.Height() - 1; y++) {
    MarkEdges(image, y, orientation[y], foreground, edges);
    pixels += std::accumulate(foreground, foreground + image.Width(), 0);
    atEdge += std::accumulate(edges, edges + image.Width(), 0);
  }
  return pixels ? KUInt8(atEdge * 255 / pixels) : 0;
}

KResult KFBinarizeAdaptive(KFWorkImage& image, const KFWorkImage& density, const KFAdaptiveWindows& windows) {
  KFWorkImage source;
  K_TRY(KFWorkImageCreate(image.Width(), image.Height(), &source));
  // The windows need the grey values of rows that Binarize has already overwritten, so they read a
  // copy.
  KFWorkImageCopy(source, image);
  KFWindowRows smallRows, mediumRows, largeRows;
  K_TRY(smallRows.Init(source, windows.smallRadius));
  K_TRY(mediumRows.Init(source, windows.mediumRadius));
  K_TRY(largeRows.Init(source, windows.largeRadius));
  for (KInt32 y = 0; y < image.Height(); y++)
    Binarize({smallRows.NextMeans(), mediumRows.NextMeans(), largeRows.NextMeans()}, density[y], windows,
             image.Width(), image[y]);
  return 0;
}

KResult KFMajority3x3(KFWorkImage& image) {
  KFWorkImage source;
  K_TRY(KFWorkImageCreate(image.Width(), image.Height(), &source));
  KFWorkImageCopy(source, image);
  // The rim has no full neighbourhood and stays without ridges.
  KFWorkImageFill(image, kfNoRidge);
  for (KInt32 y = 1; y < image.Height() - 1; y++)
    TakeMajority(source[y - 1], source[y], source[y + 1], image.Width(), image[y]);
  return 0;
}

// The target must be another image, since pixels that were already decided are read again for
// their neighbours.
void KFWeightedMajority3x3(const KFWorkImage& source, KFWorkImage& target) {
  const KInt32 width = source.Width(), height = source.Height();
  // The scales make up for the neighbours that are missing at a side and in a corner.
  const auto decideAtRim = [&](KInt32 x, KInt32 y) {
    const auto at = [&](KInt32 dx, KInt32 dy) -> KInt32 {
      const KInt32 column = x + dx, row = y + dy;
      return column >= 0 && row >= 0 && column < width && row < height ? source[row][column] : 0;
    };
    const KInt32 near = 4 * at(0, 0) + at(0, -1) + at(0, 1) + at(-1, 0) + at(1, 0);
    const KInt32 diagonal = at(-1, -1) + at(1, -1) + at(-1, 1) + at(1, 1);
    const bool isCorner = (x == 0 || x == width - 1) && (y == 0 || y == height - 1);
    // The weights add up to 25 in a corner and 15 at a side, and the limits are 128 times that, as
    // 1152 is for the weight of 9 inside.
    const bool isWhite = isCorner ? diagonal + 4 * near >= 3200 : (diagonal >> 1) + 2 * near >= 1920;
    target[y][x] = isWhite ? kfNoRidge : kfRidge;
  };
  for (KInt32 y = 0; y < height; y++) {
    if (y == 0 || y == height - 1) {
      for (KInt32 x = 0; x < width; x++) decideAtRim(x, y);
      continue;
    }
    const KUInt8 *above = source[y - 1], *row = source[y], *below = source[y + 1];
    for (KInt32 x = 1; x < width - 1; x++) {
      const KInt32 near = 4 * row[x] + above[x] + below[x] + row[x - 1] + row[x + 1];
      const KInt32 diagonal = above[x - 1] + above[x + 1] + below[x - 1] + below[x + 1];
      // If the values are 0 and 255, a light pixel alone gives 1020 and becomes a ridge, but one
      // light neighbour beside it gives 1275 and keeps it.
      target[y][x] = near + (diagonal >> 2) >= 1152 ? kfNoRidge : kfRidge;
    }
    decideAtRim(0, y);
    decideAtRim(width - 1, y);
  }
}
