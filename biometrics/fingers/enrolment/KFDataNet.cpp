/*
 * Runs a neural network on a fingerprint image to get a black and white picture of it and, on
 * request, its cores and deltas. The image is first brought to resolution 500, and Run fills one
 * map for each output. FindPoints reads candidates from the maps, FindClusters merges those that
 * lie close together, and AddPoints writes what remains to the record. MakeBinary turns the pixel
 * map into the picture, which is finally scaled back to the size of the source.
 */
#include "biometrics/fingers/enrolment/KFDataNet.h"

#include <algorithm>
#include <cmath>
#include <tuple>

#include "biometrics/fingers/identification/KfmRelation.h"
#include "biometrics/fingers/pixels/KFPrintImage.h"
#include "biometrics/fingers/segmentation/KFModel.h"
#include "biometrics/model/KFVector.h"
#include "knet/KBlobImages.h"
#include "knet/KClassScore.h"
#include "media/image/KImageCopy.h"
#include "media/image/KImageResample.h"

namespace {

// The pixel map has a cell for 8 x 8 pixels, the point maps one for 32 x 32.
constexpr KInt32 cellSize = 8, pointCellSize = 32, smallestSide = 32;
constexpr KInt32 squaredRadius = 18 * 18, squaredCoreRadius = 25 * 25;  // within which points are one
// Of 256 steps to a full turn, so 45 degrees.
constexpr KUInt8 coreAngleTolerance = 32;

// The values are indexes into the five class scores; the other three classes yield no point.
enum PointClass : KInt32 { core = 1, delta = 2 };

// Serves as a single find and as a cluster of them. The score is in thousandths, and a core uses
// only the first angle.
struct Point {
  KInt32 x, y, pointClass, score, index;
  KUInt8 angles[3];
  KInt32 memberCount = 1;

  KInt32 SquaredDistance(const Point& other) const {
    return (x - other.x) * (x - other.x) + (y - other.y) * (y - other.y);
  }
};

// The order of the network's outputs; channelCounts in Run has to follow it. The three delta
// directions take the last places, which makes 7 maps.
enum { pixels, offsets, classes, coreDirection, deltaDirections, mapCount = deltaDirections + 3 };

KUInt8 AngleAt(const KFNetMap& map, KInt32 row, KInt32 column) {
  const KDouble turns = map(0, row, column);
  // Only the fraction of a turn counts: -0.25 becomes 0.75 and so 192. A tiny negative value can
  // round to a full 256, which the step over KInt32 lets wrap to 0.
  return std::isfinite(turns) ? KUInt8(KInt32((turns - std::floor(turns)) * 256)) : KUInt8(0);
}

KResult Run(HKNet hNet, HKImage hImage, KFNetMap (&maps)[mapCount]) {
  static constexpr KInt32 channelCounts[mapCount] = {cellSize * cellSize, 2, 5, 1, 1, 1, 1};
  // What the length lacks to a multiple of 8, by unsigned wraparound: 500 gives 4, for 504.
  const auto missing = [](KUInt32 length) { return KInt32(-length % KUInt32(cellSize)); };
  const KNetPadding padding{.right = missing(hImage->width), .bottom = missing(hImage->height)};
  KRef<KBlob> input;
  K_TRY(KImageToNetInput(hImage, padding, 255, 0, input.Out()));
  K_TRY(KFRunModel(hNet, input, channelCounts, maps));
  // The pixel map is left out because its grid is finer. FindPoints reads all the others at the
  // same row and column.
  K_TRY(KFCheckGrids(std::span(maps).subspan(offsets)));
  // MakeBinary looks up every pixel in this map without a check of its own, so the map has to span
  // the padded input.
  const bool coversImage = maps[pixels].Height() * cellSize == input->shape[2] &&
                           maps[pixels].Width() * cellSize == input->shape[3];
  return coversImage ? KResult(0) : KErrorReportW(keFailed, u"The model gives other outputs than expected");
}

KResult FindPoints(const KFNetMap (&maps)[mapCount], const KImage& image, KListOf<Point>* pPoints) {
  constexpr KDouble leastProbability = 0.9;
  for (KInt32 row = 0; row < maps[classes].Height(); row++)
    for (KInt32 column = 0; column < maps[classes].Width(); column++) {
      KSingle scores[5];
      for (KInt32 i = 0; i < 5; i++) scores[i] = maps[classes](i, row, column);
      const KClassScore found = KSoftmax(scores);
      if (found.index != core && found.index != delta) continue;
      // Written as a negation so that NaN is refused too, as in the range check below.
      if (!(KSingle(found.probability) > KSingle(leastProbability))) continue;
      // Offsets count in tens of pixels from the corner of the cell: column 2 with 0.73 gives 64 +
      // 7.3, rounded to 71.
      const KDouble x = std::trunc(pointCellSize * column + 10 * maps[offsets].Cut(0, row, column) + 0.5),
                    y = std::trunc(pointCellSize * row + 10 * maps[offsets].Cut(1, row, column) + 0.5);
      // Checked before the conversion to integers, which must not see values out of range. It also
      // drops points in the padding.
      if (!(x >= 0 && x < image.width && y >= 0 && y < image.height)) continue;
      Point point{KInt32(x), KInt32(y), found.index, KInt32(found.probability * 1000), pPoints->count, {}};
      point.angles[0] = AngleAt(maps[coreDirection], row, column);
      if (found.index == delta) {
        for (KInt32 i = 0; i < 3; i++) point.angles[i] = AngleAt(maps[deltaDirections + i], row, column);
        // The three directions of a delta have no first one, so sorting gives them a fixed order.
        std::ranges::sort(point.angles);
      }
      K_TRY(pPoints->Add(point));
    }
  // The best come first, as they become the seeds of the clusters. The index settles the last
  // ties, which makes the order unambiguous.
  std::ranges::sort(*pPoints, {}, [](const Point& p) { return std::tuple(-p.score, -p.y, p.x, p.index); });
  return 0;
}

// Each stands for all points around it: in their middle, with the directions of the one that lies nearest.
KResult FindClusters(const KListOf<Point>& points, KListOf<Point>* pClusters) {
  KListOf<bool> areTaken;
  K_TRY(areTaken.SetCount(points.count));
  for (KInt32 i = 0; i < points.count; i++) {
    if (areTaken[i]) continue;
    Point cluster = points[i];
    KInt32 x = cluster.x, y = cluster.y;
    for (KInt32 j = i + 1; j < points.count; j++) {
      // Distance is measured from the seed and not from the moving middle, so a cluster can't
      // creep along a chain of points.
      const bool isMember = !areTaken[j] && points[j].pointClass == points[i].pointClass &&
                            points[j].SquaredDistance(points[i]) < squaredRadius;
      if (!isMember) continue;
      areTaken[j] = true;
      x += points[j].x;
      y += points[j].y;
      cluster.memberCount++;
    }
    cluster.x = x / cluster.memberCount;
    cluster.y = y / cluster.memberCount;
    // The search covers all points of the class, even those of other clusters. Angles are taken
    // over from one point rather than averaged; at equal distance the better score wins.
    const Point& nearest = *std::ranges::min_element(points, {}, [&](const Point& p) {
      return p.pointClass == cluster.pointClass ? p.SquaredDistance(cluster) : K_INT_MAX;
    });
    std::ranges::copy(nearest.angles, cluster.angles);
    K_TRY(pClusters->Add(cluster));
  }
  // Large clusters go first because AddPoints prefers earlier ones. Being stable, the sort leaves
  // clusters of equal size in order of score.
  std::ranges::stable_sort(*pClusters, std::greater(), &Point::memberCount);
  return 0;
}

bool AreOne(const Point& a, const Point& b) {
  if (a.pointClass != b.pointClass) return false;
  const KInt32 distance = a.SquaredDistance(b);
  // Cores get a wider radius if they point the same way: at distance 20, angles 40 and 60 make
  // them one, 40 and 90 don't.
  return distance < squaredRadius || (a.pointClass == core && distance < squaredCoreRadius &&
                                      KFCircularDistance(a.angles[0], b.angles[0]) <= coreAngleTolerance);
}

KResult AddPoints(const KListOf<Point>& clusters, KInt32 offsetX, KInt32 offsetY, KFRecord& record) {
  KListOf<Point> taken;
  for (const Point& cluster : clusters) {
    if (std::ranges::any_of(taken, [&](const Point& p) { return AreOne(p, cluster); })) continue;
    // Noted before the checks below, so a cluster that the record can't hold still suppresses its
    // neighbours.
    K_TRY(taken.Add(cluster));
    const KInt32 x = cluster.x + offsetX, y = cluster.y + offsetY, maxCount = record.MaxPointCount();
    if (!record.HoldsPoint(x, y)) continue;
    if (cluster.pointClass == core) {
      if (record.cores.count < maxCount) K_TRY(record.cores.Add({KUInt16(x), KUInt16(y), cluster.angles[0]}));
    } else if (record.deltas.count < maxCount) {
      K_TRY(record.deltas.Add(
          {KUInt16(x), KUInt16(y), cluster.angles[0], cluster.angles[1], cluster.angles[2]}));
    }
  }
  return 0;
}

KResult MakeBinary(const KFNetMap& map, HKImage hImage, HKImage* phImage) {
  KRef<KImage> result;
  K_TRY(KImageCreateLike(hImage, hImage->width, hImage->height, result.Out()));
  for (KInt32 y = 0; y < KInt32(hImage->height); y++)
    for (KInt32 x = 0; x < KInt32(hImage->width); x++)
      result->Row(KUInt32(y))[x] =
          map(y % cellSize * cellSize + x % cellSize, y / cellSize, x / cellSize) >= 0 ? 255 : 0;
  *phImage = result.Detach();
  return 0;
}

}  // namespace

KResult KFExtractDataNet(HKImage hImage, HKImage* phBinarizedImage, HKFRecord hRecord, bool singularPoints,
                         KInt32 cropX, KInt32 cropY) {
  K_PIXEL_FORMAT(hImage, kpfGrayscale8U);
  K_NOT_NULL(phBinarizedImage);
  K_NOT_NULL(hRecord);
  KRef<KNet> net;
  KRef<KImage> image, binary;
  K_TRY(KFLoadModel(u"fingers/extract/data", 0x200, u"Fingers model file is missing", net.Out()));
  K_TRY(KFImageAtResolution(hImage, 500, image.Out()));
  // Too small for the network: the caller gets the whole image back as it is, and no points.
  if (std::min(image->width, image->height) < KUInt32(smallestSide))
    return KImageCrop(hImage, 0, 0, hImage->width, hImage->height, phBinarizedImage);

  KFNetMap maps[mapCount];
  K_TRY(Run(net, image, maps));
  if (singularPoints) {
    KListOf<Point> points, clusters;
    K_TRY(FindPoints(maps, *image, &points));
    K_TRY(FindClusters(points, &clusters));
    // The crop offset is in pixels of the source, while points are at resolution 500: at 250, an
    // offset of 30 becomes 60.
    K_TRY(AddPoints(clusters, KInt32(500 / hImage->horzResolution * KSingle(cropX)),
                    KInt32(500 / hImage->vertResolution * KSingle(cropY)), *hRecord));
  }
  K_TRY(MakeBinary(maps[pixels], image, binary.Out()));
  // The same handle means that nothing was scaled, so the picture already has the right size.
  if (HKImage(image) == hImage) return KCopyOut(binary, phBinarizedImage);
  // Nearest neighbour keeps the picture to 0 and 255, where interpolation would bring in greys.
  K_TRY(KImageResample(binary, 0, 0, KInt32(binary->width), KInt32(binary->height), KInt32(hImage->width),
                       KInt32(hImage->height), KInterpolationMode::NearestNeighbor, phBinarizedImage));
  return KImageCopyProperties(hImage, *phBinarizedImage);
}
