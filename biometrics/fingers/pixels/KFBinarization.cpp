#include "biometrics/fingers/pixels/KFBinarization.h"

#include <algorithm>
#include <array>
#include <numeric>

#include "core/base/KVectorised.h"

namespace {

KInt32 SumAround(const KUInt8* above, const KUInt8* row, const KUInt8* below, KInt32 x) {  // 3 x 3 pixels
  return above[x - 1] + above[x] + above[x + 1] + row[x - 1] + row[x] + row[x + 1] + below[x - 1] + below[x] +
         below[x + 1];
}

K_VECTORISED void TakeMajority(const KUInt8* above, const KUInt8* row, const KUInt8* below, KFColumns columns,
                               KUInt8* result) {
  for (KInt32 x = columns.first; x < columns.end; x++)
    result[x] = SumAround(above, row, below, x) >= 1152 ? kfNoRidge : kfRidge;
}

K_VECTORISED void MarkForeground(const KUInt8* orientation, KFColumns columns, KUInt8* marks) {
  for (KInt32 x = columns.first; x < columns.end; x++) marks[x] = !(orientation[x] & kfBackground);
}

K_VECTORISED void MarkEdges(const KUInt8* above, const KUInt8* row, const KUInt8* below,
                            const KUInt8* orientation, KInt32 width, KUInt8* marks) {
  for (KInt32 x = 1; x < width - 1; x++) {
    const KInt32 sum = SumAround(above, row, below, x);  // of both colours, where there is an edge
    marks[x] = !(orientation[x] & kfBackground) & (sum >= 9) & (sum <= 9 * 254);
  }
}

// A one for each pixel of a row that lies in the foreground, or at a ridge's edge in it.
class Marks {
 public:
  Marks(KFConstPart binary, KFConstPart directions, KFRim rimKind = KFRim::Skipped)
      : image(binary), orientation(directions), rim(rimKind == KFRim::Skipped) {}

  const KUInt8* Foreground(KInt32 y) {
    if (y < rim || y >= image.Height() - rim) return nothing;
    MarkForeground(orientation[y], {rim, image.Width() - rim}, foreground);
    return foreground;
  }
  const KUInt8* Edges(KInt32 y) {
    if (y == 0 || y == image.Height() - 1) return nothing;
    MarkEdges(image[y - 1], image[y], image[y + 1], orientation[y], image.Width(), edges);
    return edges;
  }

 private:
  const KFConstPart image, orientation;
  const KInt32 rim;
  KUInt8 nothing[kfMaxWorkLength] = {}, foreground[kfMaxWorkLength] = {}, edges[kfMaxWorkLength] = {};
};

// An edge runs through more pixels when it is oblique: in percent, for each orientation.
constexpr auto densityFactors = [] {
  constexpr KUInt8 upTo45Degrees[] = {100, 100, 100, 100, 99, 99, 98, 98, 97, 96, 95, 94, 93, 92, 91, 90, 89,
                                      88,  87,  86,  85,  84, 83, 82, 81, 80, 80, 79, 79, 78, 78, 78, 78};
  std::array<KUInt8, 256> factors{};
  for (KInt32 i = 0; i < 256; i++) factors[i] = upTo45Degrees[std::min(i % 64, 64 - i % 64)];
  return factors;
}();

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
    const KUInt8 mean = density[x] >= windows.highDensity  ? small
                        : density[x] >= windows.lowDensity ? medium
                                                           : large;
    values[x] = values[x] >= mean ? kfNoRidge : kfRidge;
  }
}

// Of the pixels around which there are others of the area.
template <class ColumnsAt>
KUInt8 FindEdgeShare(const KFWorkImage& image, const KFWorkImage& orientation, KFColumns rows,
                     ColumnsAt columnsAt) {
  Marks marks(image, orientation);
  KInt64 pixels = 0, atEdge = 0;
  for (KInt32 y = rows.first + 1; y < rows.end - 1; y++) {
    const KFColumns columns = columnsAt(y);
    if (columns.end - columns.first < 3) continue;
    const auto count = [=](const KUInt8* row) {
      return std::accumulate(row + columns.first + 1, row + columns.end - 1, 0);
    };
    pixels += count(marks.Foreground(y));
    atEdge += count(marks.Edges(y));
  }
  return pixels ? KUInt8(atEdge * 255 / pixels) : 0;
}

template <class ColumnsAt>
KResult TakeMajorities(KFWorkImage& image, KFColumns rows, ColumnsAt columnsAt) {
  KListOf<KUInt8> above, row;  // as they were
  for (KListOf<KUInt8>* values : {&above, &row}) K_TRY(values->SetCount(image.Width()));
  for (KInt32 y = rows.first; y < rows.end; y++) {
    const KFColumns columns = columnsAt(y);
    std::copy_n(image[y], image.Width(), row.begin());
    std::fill(image[y] + columns.first, image[y] + std::max(columns.first, columns.end), kfNoRidge);
    if (y > rows.first && y < rows.end - 1)
      TakeMajority(above.begin(), row.begin(), image[y + 1], {columns.first + 1, columns.end - 1}, image[y]);
    std::swap(above, row);
  }
  return 0;
}

}  // namespace

KResult KFBinarizeTwoMeans(const KFWorkImage& image, KInt32 radius1, KInt32 radius2, KFWorkImage& result) {
  KFWindowRows rows1, rows2;
  K_TRY(rows1.Init(image, radius1));
  K_TRY(rows2.Init(image, radius2));
  const auto rowAt = [&](KInt32 y) { return image[y]; };
  for (KInt32 y = 0; y < image.Height(); y++) {
    const KUInt8 *value = image[y], *mean1 = rows1.NextMeans(rowAt), *mean2 = rows2.NextMeans(rowAt);
    KUInt8* binary = result[y];
    for (KInt32 x = 0; x < image.Width(); x++)
      binary[x] = value[x] >= (mean1[x] + mean2[x]) >> 1 ? kfNoRidge : kfRidge;
  }
  return 0;
}

KResult KFEdgeDensity(KFPart image, KFConstPart orientation, KInt32 radius, KFRim rim) {
  Marks marks(image, orientation, rim);
  KFWindowRows foregroundRows, edgeRows;
  K_TRY(foregroundRows.Init(image, radius));
  K_TRY(edgeRows.Init(image, radius));
  const auto foregroundAt = [&](KInt32 y) { return marks.Foreground(y); };
  const auto edgesAt = [&](KInt32 y) { return marks.Edges(y); };
  for (KInt32 y = 0; y < image.Height(); y++) {
    KUInt8* density = image[y];
    FindShares(edgeRows.NextSums(edgesAt), foregroundRows.NextSums(foregroundAt), image.Width(), density);
    for (KInt32 x = 0; x < image.Width(); x++)
      density[x] = KUInt8(density[x] * densityFactors[orientation[y][x]] / 100);
  }
  return 0;
}

KUInt8 KFRidgeEdgeShare(const KFWorkImage& image, const KFWorkImage& orientation) {
  return FindEdgeShare(image, orientation, {0, image.Height()}, [&](KInt32) {
    return KFColumns{0, image.Width()};
  });
}

KUInt8 KRowImageEdgeShare(const KFWorkImage& image, const KFWorkImage& direction, const KRowImageArea& area) {
  return FindEdgeShare(image, direction, {area.band.first, area.band.end},
                       [&](KInt32 y) { return area.band.columns[y]; });
}

KResult KFBinarize(KFPart image, KInt32 radius, KFMeans means) {
  KFWindowRows rows;
  K_TRY(rows.Init(image, radius, means));
  const auto rowAt = [&](KInt32 y) { return image[y]; };
  for (KInt32 y = 0; y < image.Height(); y++) {
    const KUInt8* mean = rows.NextMeans(rowAt);
    KUInt8* value = image[y];
    for (KInt32 x = 0; x < image.Width(); x++) value[x] = value[x] >= mean[x] ? kfNoRidge : kfRidge;
  }
  return 0;
}

KResult KFBinarizeAdaptive(KFPart image, KFConstPart density, const KFAdaptiveWindows& windows,
                           KFMeans means) {
  KFWindowRows smallRows, mediumRows, largeRows;
  K_TRY(smallRows.Init(image, windows.smallRadius, means));
  K_TRY(mediumRows.Init(image, windows.mediumRadius, means));
  K_TRY(largeRows.Init(image, windows.largeRadius, means));
  const auto rowAt = [&](KInt32 y) { return image[y]; };
  for (KInt32 y = 0; y < image.Height(); y++)
    Binarize({smallRows.NextMeans(rowAt), mediumRows.NextMeans(rowAt), largeRows.NextMeans(rowAt)},
             density[y], windows, image.Width(), image[y]);
  return 0;
}

KResult KFMajority3x3(KFWorkImage& image) {
  return TakeMajorities(image, {0, image.Height()}, [&](KInt32) { return KFColumns{0, image.Width()}; });
}

KResult KRowImageMajority3x3(KFWorkImage& image, const KRowImageArea& area) {
  return TakeMajorities(image, {area.band.first, area.band.end},
                        [&](KInt32 y) { return area.band.columns[y]; });
}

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
      target[y][x] = near + (diagonal >> 2) >= 1152 ? kfNoRidge : kfRidge;
    }
    decideAtRim(0, y);
    decideAtRim(width - 1, y);
  }
}
