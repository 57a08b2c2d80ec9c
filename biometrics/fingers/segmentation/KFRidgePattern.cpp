#include "biometrics/fingers/segmentation/KFRidgePattern.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "biometrics/fingers/pixels/KFPixel.h"
#include "core/base/KVectorised.h"

namespace {

constexpr KSingle nothing = std::numeric_limits<KSingle>::epsilon();

// The square and the product of the gradient, which are the same for opposite directions.
void DoubleAngles(const KFFloatMap& map, KFOrientationField& field) {
  for (KInt32 y = 0; y < map.height; y++) {
    const KSingle *row = map[y], *above = map[std::max(0, y - 1)],
                  *below = map[std::min(map.height - 1, y + 1)];
    for (KInt32 x = 0; x < map.width; x++) {
      const KSingle gx = row[std::min(map.width - 1, x + 1)] - row[std::max(0, x - 1)],
                    gy = below[x] - above[x];
      const KSingle energy = gx * gx + gy * gy + nothing;
      field.cosines[y][x] = (gx * gx - gy * gy) / energy;
      field.sines[y][x] = 2 * gx * gy / energy;
    }
  }
}

void HalveAngles(KFOrientationField& field) {
  const KInt32 last = field.cosines.height - 1;
  for (KInt32 y = 0; y <= last; y++)
    for (KInt32 x = 0; x < field.cosines.width; x++) {
      KSingle &cosine = field.cosines[y][x], &sine = field.sines[y][x];
      const KSingle squared = cosine * cosine + sine * sine;
      if (y == 0 || y == last || squared < 1e-12f) {
        cosine = sine = 0;
        continue;
      }
      const KSingle length = std::sqrt(squared), along = cosine / length;
      cosine = std::copysign(std::sqrt(std::max(0.f, (1 + along) / 2)), sine);
      sine = std::sqrt(std::max(0.f, (1 - along) / 2));
    }
}

// Adds to each pixel's balance 1 for a darker neighbour and takes off 1 for a brighter one.
K_VECTORISED void CompareRows(const KSingle* values, const KSingle* neighbors, KInt32 count, KInt32* balance,
                              KInt32* neighborCounts) {
  for (KInt32 x = 0; x < count; x++) {
    balance[x] += (values[x] - nothing > neighbors[x]) - (values[x] + nothing < neighbors[x]);
    neighborCounts[x]++;
  }
}

struct Quarters {  // the ranks up to `low`, and those beyond `high`
  KInt32 low = 0, high = 255;

  explicit Quarters(const KFWorkImage& ranks) {
    KInt64 counts[256] = {}, reached = 0;
    for (const KUInt8 rank : ranks) counts[rank]++;
    const KInt64 all = KInt64(ranks.Size());
    for (reached = counts[0]; low < 255 && 4 * reached < all;) reached += counts[++low];
    for (reached = all; high > low + 1 && 4 * reached >= 3 * all;) reached -= counts[high--];
  }
};

// What is measured across the ridges at one pixel: dark -1, bright 1.
struct Profile {
  static constexpr KInt32 capacity = 64;

  KInt32 reach, halfLength;
  KInt32 samples[2 * capacity + 1];

  KInt32 At(KInt32 k) const { return samples[reach + k]; }
  KInt32 CountAround(KInt32 middle) const {
    KInt32 count = 0;
    for (KInt32 k = middle - halfLength; k <= middle + halfLength; k++) count += At(k) != 0;
    return count;
  }

  // The likeness to itself at a distance, 1 at most.
  double Correlate(KInt32 distance, KInt32 ownCount) const {
    KInt32 sum = 0;
    for (KInt32 k = -halfLength; k <= halfLength; k++) sum += At(k) * At(k + distance);
    return double(sum) / (std::max(ownCount, CountAround(distance)) + 1);
  }

  // High where dark follows bright and bright follows dark.
  double FindRegularity() const {
    const KInt32 count = CountAround(0);
    if (5 * count < halfLength) return 0;
    double least = 1;
    for (KInt32 distance = 1; distance < halfLength; distance++)
      least = std::min(least, std::max(Correlate(-distance, count), Correlate(distance, count)));
    return std::max(0.0, -least);
  }
};

}  // namespace

KResult KFSegmentComputeOrientations(const KFFloatMap& map, HKSmoothExpo hSmoothExpo,
                                     KFOrientationField* pField) {
  K_NOT_NULL(hSmoothExpo);
  K_NOT_NULL(pField);
  for (KFFloatMap* part : {&pField->cosines, &pField->sines}) K_TRY(part->Init(map.width, map.height));
  DoubleAngles(map, *pField);
  for (KFFloatMap* part : {&pField->cosines, &pField->sines}) K_TRY(part->Smooth(hSmoothExpo));
  HalveAngles(*pField);
  return 0;
}

KResult KFSegmentComputeRanks(const KFFloatMap& map, KInt32 radius, KFWorkImage* pRanks) {
  K_TRY(KFWorkImageCreate(map.width, map.height, pRanks));
  KListOf<KFPixel> offsets;
  for (KInt32 y = -radius; y <= radius; y++)
    for (KInt32 x = -radius; x <= radius; x++)
      if (x * x + y * y <= radius * (radius + 1)) K_TRY(offsets.Add({x, y}));
  const KInt32 all = offsets.count - 1;
  KListOf<KInt32> balance, inside;
  for (KInt32 y = 0; y < map.height; y++) {
    for (KListOf<KInt32>* row : {&balance, &inside}) {
      K_TRY(row->Clear());
      K_TRY(row->SetCount(map.width));
    }
    for (const KFPixel offset : offsets) {
      const KInt32 first = std::max(0, -offset.x), count = map.width - std::abs(offset.x);
      if (y + offset.y >= 0 && y + offset.y < map.height && count > 0)
        CompareRows(map[y] + first, map[y + offset.y] + first + offset.x, count, &balance[first],
                    &inside[first]);
    }
    for (KInt32 x = 0; x < map.width; x++) {  // at the rim, as if all neighbours lay in the image
      const KInt32 half = balance[x] < 0 ? -(inside[x] / 2) : inside[x] / 2;
      const KInt32 whole = inside[x] < all ? (balance[x] * all + half) / inside[x] : balance[x];
      (*pRanks)[y][x] = KUInt8(127.99 / all * (all + whole));
    }
  }
  const Quarters quarters(*pRanks);
  for (KInt32 y = 0; y < map.height; y++)
    for (KInt32 x = 0; x < map.width; x++) {
      const bool isAtRim = x == 0 || y == 0 || x == map.width - 1 || y == map.height - 1;
      KUInt8& rank = (*pRanks)[y][x];
      rank = isAtRim ? 0 : rank <= quarters.low ? kfDarkRank : rank > quarters.high ? kfBrightRank : 0;
    }
  return 0;
}

KResult KFSegmentComputeRegularity(const KFOrientationField& field, const KFWorkImage& ranks, KInt32 step,
                                   KInt32 halfLength, KFWorkImage* pRegularity) {
  const KInt32 width = ranks.Width(), height = ranks.Height(), reach = 2 * halfLength;
  K_IN_RANGE(halfLength, 1, Profile::capacity / 2);
  K_TRY(KFWorkImageCreate(width, height, pRegularity));
  std::fill(pRegularity->begin(), pRegularity->end(), 0);
  Profile profile{reach, halfLength, {}};
  for (KInt32 y = step / 2; y < height; y += step)
    for (KInt32 x = step / 2; x < width; x += step) {
      const KSingle cosine = field.cosines[y][x], sine = field.sines[y][x];
      if (cosine == 0 && sine == 0) continue;
      const bool isAtRim = x < reach || y < reach || x >= width - reach || y >= height - reach;
      for (KInt32 k = -reach; k <= reach; k++) {
        KInt32 column = KInt32(x + k * cosine + 0.5f), row = KInt32(y + k * sine + 0.5f);
        if (isAtRim) {
          column = std::max(1, std::min(width - 2, column));
          row = std::max(1, std::min(height - 2, row));
        }
        profile.samples[reach + k] = KInt8(ranks[row][column]);
      }
      const KUInt8 regularity = KUInt8(profile.FindRegularity() * 255.99);
      for (KInt32 j = y - step / 2; j < std::min(height, y - step / 2 + step); j++)
        for (KInt32 i = x - step / 2; i < std::min(width, x - step / 2 + step); i++)
          (*pRegularity)[j][i] = regularity;
    }
  return 0;
}

KResult KFSegmentIsodataThreshold(const KFFloatMap& map, KSingle* pThreshold) {
  K_NOT_NULL(pThreshold);
  *pThreshold = 0;
  if (map.values.count == 0) return 0;
  const auto [lowest, highest] = std::minmax_element(map.values.begin(), map.values.end());
  const double low = *lowest, range = double(*highest) - low;
  *pThreshold = KSingle(low + range / 2);
  if (range < nothing) return 0;

  constexpr KInt32 last = 100;
  const auto valueOf = [=](KInt32 bin) { return bin * range / last + low; };
  KInt64 counts[last + 1] = {}, counted[last + 2] = {};  // in a bin, and in all before it
  double sums[last + 2] = {};
  for (const KSingle value : map.values) counts[KInt32((value - low) * last / range + 0.5)]++;
  for (KInt32 bin = 0; bin <= last; bin++) {
    counted[bin + 1] = counted[bin] + counts[bin];
    sums[bin + 1] = sums[bin] + double(counts[bin]) * valueOf(bin);
  }
  double nearest = std::numeric_limits<double>::infinity();
  for (KInt32 bin = last - 1; bin >= 2; bin--) {  // which belongs to both sides
    const KInt64 below = counted[bin + 1], above = counted[last + 1] - counted[bin];
    if (counts[bin] < 2 || below < 2 || above < 2) continue;
    const double middle = (sums[bin + 1] / double(below) + (sums[last + 1] - sums[bin]) / double(above)) / 2;
    const double distance = std::fabs(middle - valueOf(bin));
    if (distance >= nearest) continue;
    nearest = distance;
    *pThreshold = KSingle(valueOf(bin));
  }
  return 0;
}
