#include "biometrics/faces/enrolment/KleLinkage.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>
#include <numeric>

#include "core/object/KError.h"

namespace {

using enum KleLinkageMethod;

constexpr KSingle infinity = std::numeric_limits<KSingle>::infinity();

struct Pair {
  KSingle distance;
  KInt32 i, j;  // positions; the first is the smaller one

  bool Has(KInt32 position) const { return i == position || j == position; }
};

struct Cluster {
  KInt32 id, size;
};

// Clusters stand at positions, and those from `first` on are left. A new one stands where its second part
// was, and then the one that stood first moves to the place of the other part.
struct Clustering {
  KleLinkageMethod method;
  std::span<KSingle> distances;
  KInt32 count;
  KInt32 first = 0;
  KListOf<Cluster> clusters;
  KListOf<Pair> nearest;  // the first ones by distance: few steps look at all pairs
  KInt32 maxNearestCount = 0;
  KSingle lowestNew = infinity;  // distance since then

  KResult Init();
  KResult Merge(KleMerge* pMerge);

 private:
  bool IsSquared() const { return method >= Centroid; }
  KSingle& Distance(KInt32 i, KInt32 j) const { return distances[KlePairIndex(count, i, j)]; }
  KResult FindNearest();
  KResult KeepNearest(const Pair& merged);
  KSingle Combine(KSingle a, KSingle b, const Pair& merged, KInt32 size) const;
  void Join(const Pair& merged);
};

KResult Clustering::Init() {
  if (IsSquared())
    for (KSingle& distance : distances) distance *= distance;
  K_TRY(clusters.SetCount(count));
  for (KInt32 i = 0; i < count; i++) clusters[i] = {i, 1};
  maxNearestCount = KInt32(std::bit_floor(KUInt32(std::clamp(count, 32, 1024)))) / 2;
  if (method == Single) maxNearestCount /= 4;
  return 0;
}

KResult Clustering::FindNearest() {
  for (KInt32 i = first; i < count; i++)
    for (KInt32 j = i + 1; j < count; j++) {
      const KSingle distance = Distance(i, j);
      const bool isFull = nearest.count == maxNearestCount;
      if (std::isnan(distance) || (isFull && distance > nearest[nearest.count - 1].distance)) continue;
      if (isFull) K_TRY(nearest.SetCount(nearest.count - 1));
      const Pair* const pNext = std::ranges::lower_bound(nearest, distance, {}, &Pair::distance);
      K_TRY(nearest.Insert(KInt32(pNext - nearest.begin()), {distance, i, j}));  // the last of equals leads
    }
  return 0;
}

KResult Clustering::KeepNearest(const Pair& merged) {
  KInt32 keptCount = 0;
  for (const Pair& pair : nearest) {
    if (pair.Has(merged.i) || pair.Has(merged.j)) continue;
    const auto [i, j] = std::minmax({pair.i == first ? merged.i : pair.i, pair.j});
    nearest[keptCount++] = {pair.distance, i, j};
  }
  return nearest.SetCount(keptCount);
}

// The distance of a cluster from both parts of a new one becomes that from the new one.
KSingle Clustering::Combine(KSingle a, KSingle b, const Pair& merged, KInt32 size) const {
  const KSingle sizeA = KSingle(clusters[merged.i].size), sizeB = KSingle(clusters[merged.j].size),
                both = sizeA + sizeB, other = KSingle(size), d = merged.distance;
  switch (method) {
    case Single:
      return a < b || std::isnan(b) ? a : b;
    case Complete:
      return a > b || std::isnan(b) ? a : b;
    case Average:
      return sizeB / both * b + sizeA / both * a;
    case Weighted:
      return 0.5f * (a + b);
    case Centroid:
      return sizeA / both * a + sizeB / both * b - d * sizeA * sizeB / (both * both);
    case Median:
      return 0.5f * (a + b) - d * 0.25f;
    case Ward:
      return ((other + sizeA) * a + (other + sizeB) * b - other * d) / (other + both);
  }
  return 0;
}

void Clustering::Join(const Pair& merged) {
  lowestNew = infinity;
  for (KInt32 k = first; k < count; k++) {
    if (merged.Has(k)) continue;
    KSingle& distance = Distance(merged.j, k);
    distance = Combine(Distance(merged.i, k), distance, merged, clusters[k].size);
    if (distance < lowestNew) lowestNew = distance;
  }
  clusters[merged.j] = {count + first, clusters[merged.i].size + clusters[merged.j].size};
  if (merged.i != first) {
    clusters[merged.i] = clusters[first];
    for (KInt32 k = first + 1; k < count; k++)
      if (k != merged.i) Distance(merged.i, k) = Distance(first, k);
  }
  first++;
}

KResult Clustering::Merge(KleMerge* pMerge) {
  const Pair* const pEnd = std::ranges::lower_bound(nearest, lowestNew, {}, &Pair::distance);
  K_TRY(nearest.SetCount(KInt32(pEnd - nearest.begin())));
  if (nearest.count == 0) K_TRY(FindNearest());
  const Pair merged =
      nearest.count > 0 ? nearest[0] : Pair{std::numeric_limits<KSingle>::quiet_NaN(), first, first + 1};
  const auto [id1, id2] = std::minmax({clusters[merged.i].id, clusters[merged.j].id});
  *pMerge = {id1, id2, IsSquared() ? std::sqrt(merged.distance) : merged.distance};
  K_TRY(KeepNearest(merged));
  Join(merged);
  return 0;
}

}  // namespace

KResult KleLinkage(KleLinkageMethod method, std::span<KSingle> distances, KListOf<KleMerge>* pMerges) {
  K_IN_RANGE(method, Single, Ward);
  K_NOT_NULL(pMerges);
  const KSizeType count = KSizeType(std::ceil(std::sqrt(2 * double(distances.size()))));
  K_VALID(count * (count - 1) / 2 == distances.size() && count <= K_INT_MAX / 2, distances);
  Clustering clustering{method, distances, KInt32(count)};
  K_TRY(clustering.Init());
  K_TRY(pMerges->SetCount(std::max(clustering.count - 1, 0)));
  for (KleMerge& merge : *pMerges) K_TRY(clustering.Merge(&merge));
  return 0;
}

KResult KleCutTree(std::span<const KleMerge> merges, KInt32 clusterCount, std::span<KInt32> labels) {
  K_ARGUMENT(clusterCount > 0, clusterCount, keArgumentOutOfRange, "is out of range");
  K_VALID(labels.size() == merges.size() + 1, labels);
  const KInt32 count = KInt32(labels.size()), keptMergeCount = count - clusterCount;
  if (keptMergeCount <= 0) {
    std::iota(labels.begin(), labels.end(), 1);
    return 0;
  }
  KListOf<KInt32> labelsById;  // of items and clusters
  K_TRY(labelsById.SetCount(2 * count - 1));
  KInt32 label = 1;
  if (clusterCount == 1) labelsById[2 * count - 2] = label;
  for (const KleMerge& undone : merges.subspan(KSizeType(keptMergeCount)))
    for (const KInt32 part : {undone.first, undone.second})
      if (part < count + keptMergeCount) labelsById[part] = label++;
  for (KInt32 i = keptMergeCount - 1; i >= 0; i--) {
    const KleMerge& merge = merges[KSizeType(i)];
    labelsById[merge.first] = labelsById[merge.second] = labelsById[count + i];
  }
  std::copy_n(labelsById.begin(), count, labels.begin());
  return 0;
}
