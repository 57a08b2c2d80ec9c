#include "biometrics/fingers/extraction/KFSingularPoints.h"

#include <algorithm>
#include <cstdlib>

#include "biometrics/model/KFVector.h"

namespace {

constexpr KInt32 dispersionRadius = 2, searchRadius = 16, directionRadius = 40;

constexpr KFPixel innerRing[] = {{-1, -1}, {0, -1}, {1, -1}, {1, 0}, {1, 1}, {0, 1}, {-1, 1}, {-1, 0}};
constexpr KFPixel outerRing[] = {{-1, -2}, {0, -2}, {1, -2}, {2, -1}, {2, 0},  {2, 1},
                                 {1, 2},   {0, 2},  {-1, 2}, {-2, 1}, {-2, 0}, {-2, -1}};

KInt32 OrientationDistance(KInt32 a, KInt32 b) {
  const KInt32 distance = std::abs(a - b);
  return std::min(distance, 128 - distance);
}

// False when a block of the ring has no orientation.
template <KSizeType count>
bool IndexOfRing(const KFWorkImage& blocks, KInt32 x, KInt32 y, const KFPixel (&offsets)[count],
                 KInt32* pIndex) {
  KUInt8 ring[count];
  for (KSizeType i = 0; i < count; i++) {
    ring[i] = blocks[y + offsets[i].y][x + offsets[i].x];
    if (ring[i] & kfBackground) return false;
  }
  *pIndex = KFPoincareIndex(ring, count);
  return true;
}

KFSingularBlock::Type TypeOf(KInt32 index) {
  return index == 1    ? KFSingularBlock::Core
         : index == 2  ? KFSingularBlock::DoubleCore
         : index == -1 ? KFSingularBlock::Delta
                       : KFSingularBlock::None;
}

class Search {  // for the pixel with the most varied surroundings; the first of equals wins
 public:
  explicit Search(const KFWorkImage& image)
      : orientation(image),
        inner{dispersionRadius, dispersionRadius, image.Width() - 1 - dispersionRadius,
              image.Height() - 1 - dispersionRadius} {}

  void Look(KInt32 left, KInt32 top, KInt32 size) {
    for (KInt32 y = top; y < top + size; y++)
      for (KInt32 x = left; x < left + size; x++) {
        if (!inner.Holds({x, y})) continue;
        const KInt32 dispersion = DispersionAt(x, y);
        if (dispersion <= most) continue;
        most = dispersion;
        best = {x, y};
      }
  }
  KFPixel Best() const { return best; }

 private:
  KInt32 DispersionAt(KInt32 x, KInt32 y) const {
    const KInt32 center = orientation[y][x] & 0x7F;
    KInt32 sum = 0;
    for (KInt32 j = y - dispersionRadius; j <= y + dispersionRadius; j++)
      for (KInt32 i = x - dispersionRadius; i <= x + dispersionRadius; i++)
        sum += OrientationDistance(orientation[j][i] & 0x7F, center);
    return sum;
  }

  const KFWorkImage& orientation;
  const KFBox inner;
  KInt32 most = -1;
  KFPixel best{};
};

// Of the rays from a core the one that the ridges follow best.
KInt32 CoreDirection(const KFWorkImage& orientation, KFPixel core) {
  const KFBox image{0, 0, orientation.Width() - 1, orientation.Height() - 1};
  KInt32 least = 128, direction = 0;
  for (KInt32 dy = -directionRadius; dy <= directionRadius; dy++)
    for (KInt32 dx = -directionRadius; dx <= directionRadius; dx++) {
      if (std::abs(dx * dx + dy * dy - directionRadius * directionRadius) >= directionRadius) continue;
      const KFPixel rim{core.x + dx, core.y + dy};
      const KInt32 ray = KFStrokeDirection(core, rim);
      KInt32 sum = 0, count = 0;
      KFWalkLine(rim, core, [&](KFPixel p) {
        if (!image.Holds(p)) return;
        sum += OrientationDistance(orientation[p.y][p.x] & 0x7F, ray & 0x7F);
        count++;
      });
      const KInt32 deviation = count ? sum / count : 64;
      if (deviation >= least) continue;
      least = deviation;
      direction = ray;
    }
  return direction;
}

// Blocks that lie together stand for one point, if they agree on its type.
struct Cluster {
  KListOf<KFSingularBlock> blocks;

  KResult Take(KListOf<KFSingularBlock>* pRest) {
    K_TRY(blocks.Clear());
    for (bool isGrowing = true; isGrowing;) {
      isGrowing = false;
      for (KInt32 i = 0; i < pRest->count;) {
        const KFSingularBlock block = (*pRest)[i];
        if (!IsBeside(block)) {
          i++;
          continue;
        }
        K_TRY(blocks.Add(block));
        K_TRY(pRest->RemoveAt(i));
        isGrowing = true;
      }
    }
    return 0;
  }
  bool IsBeside(const KFSingularBlock& block) const {
    return blocks.count == 0 || std::any_of(blocks.begin(), blocks.end(), [&](const KFSingularBlock& member) {
             const KInt32 dx = member.x - block.x, dy = member.y - block.y;
             return dx * dx + dy * dy < 4;
           });
  }
  KFSingularBlock::Type Type() const {
    const auto type = blocks[0].type;
    const bool isOne = std::all_of(blocks.begin(), blocks.end(),
                                   [=](const KFSingularBlock& member) { return member.type == type; });
    return isOne ? type : KFSingularBlock::None;
  }
};

}  // namespace

KInt32 KFPoincareIndex(const KUInt8* ring, KInt32 count) {
  KInt32 sum = 0, previous = ring[count - 1];
  for (KInt32 i = 0; i < count; i++) {
    const KInt32 one = ring[i], other = (one + 128) & 0xFF;  // an orientation is two directions
    const KInt32 toOne = KFCircularDistance(one, previous), toOther = KFCircularDistance(other, previous);
    if (toOne == toOther) return 0;
    const KInt32 next = toOne < toOther ? one : other;
    sum += KInt8(next - previous);
    previous = next;
  }
  return sum / 128;
}

KResult KFFindSingularBlocks(const KFWorkImage& blockOrientation, KListOf<KFSingularBlock>* pBlocks) {
  K_TRY(pBlocks->Clear());
  for (KInt32 y = 2; y < blockOrientation.Height() - 2; y++)
    for (KInt32 x = 2; x < blockOrientation.Width() - 2; x++) {
      KInt32 inner, outer;
      if (!IndexOfRing(blockOrientation, x, y, innerRing, &inner) ||
          !IndexOfRing(blockOrientation, x, y, outerRing, &outer))
        continue;
      if (outer != 0 && (inner == outer || inner * outer > 0)) K_TRY(pBlocks->Add({x, y, TypeOf(outer)}));
    }
  return 0;
}

KResult KFLocateSingularPoints(const KFWorkImage& orientation, const KListOf<KFSingularBlock>& blocks,
                               KInt32 maxX, KInt32 maxY, KFSingularPoints* pPoints) {
  KListOf<KFSingularBlock> rest;
  K_TRY(rest.CopyFrom(blocks));
  for (Cluster cluster; rest.count > 0;) {
    K_TRY(cluster.Take(&rest));
    const KFSingularBlock::Type type = cluster.Type();
    if (type == KFSingularBlock::None) continue;
    Search search(orientation);
    for (const KFSingularBlock& block : cluster.blocks)
      search.Look(block.x * kfBlockSize, block.y * kfBlockSize, kfBlockSize);
    const KFPixel center = search.Best();
    search.Look(center.x - searchRadius, center.y - searchRadius, 2 * searchRadius + 1);
    const KFPixel point = search.Best();
    if (point.x > maxX || point.y > maxY) continue;
    const KUInt16 x = KUInt16(point.x), y = KUInt16(point.y);
    if (type == KFSingularBlock::Core)
      K_TRY(pPoints->cores.Add({x, y, CoreDirection(orientation, point)}));
    else if (type == KFSingularBlock::DoubleCore)
      K_TRY(pPoints->doubleCores.Add({x, y}));
    else
      K_TRY(pPoints->deltas.Add({x, y}));
  }
  return 0;
}
