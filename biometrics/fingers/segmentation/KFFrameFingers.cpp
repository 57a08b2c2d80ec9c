#include "biometrics/fingers/segmentation/KFFrameFingers.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <functional>
#include <numeric>

#include "biometrics/fingers/pixels/KFWorkImage.h"

namespace {

using Histogram = std::array<KInt64, 256>;
using Profile = KListOf<KInt64>;

Histogram HistogramOf(const KFWorkImage& map) {
  Histogram counts{};
  for (const KUInt8 value : map) counts[value]++;
  return counts;
}

KInt32 SumDifferences(const KUInt8* block, KSizeType stride) {
  constexpr KInt32 length = 4;
  KInt32 sum = 0;
  for (KInt32 y = 0; y < length; y++, block += stride)
    for (KInt32 x = 0; x < length; x++) {
      if (x > 0) sum += std::abs(block[x] - block[x - 1]);
      if (y > 0) sum += std::abs(block[x] - (block - stride)[x]);
    }
  return sum;
}

// Ridges change from pixel to pixel, the empty platen doesn't.
KResult MapActivity(HKImage hImage, KFWorkImage* pMap) {
  constexpr KUInt32 leastLength = 64;
  K_PIXEL_FORMAT(hImage, kpfGrayscale8U);
  if (std::min(hImage->width, hImage->height) < leastLength)
    return KErrorReportW(keArgument, u"Image is too small");
  K_TRY(KFWorkImageCreate(KInt32(hImage->width / 4), KInt32(hImage->height / 4), pMap));
  for (KInt32 y = 0; y < pMap->Height(); y++)
    for (KInt32 x = 0; x < pMap->Width(); x++)
      (*pMap)[y][x] =
          KUInt8(std::min(SumDifferences(hImage->Row(KUInt32(4 * y)) + 4 * x, hImage->stride) / 32, 255));
  return 0;
}

void StretchContrast(KFWorkImage& map, KInt32 highCutPercent) {
  constexpr KInt32 lowCutPercent = 10, leastRange = 8;  // faint prints of dry fingers have no more
  const Histogram counts = HistogramOf(map);
  const KInt64 size = KInt64(map.Size());
  KInt64 count = 0;
  KInt32 low = -1, high = -1;
  for (KInt32 level = 0; level < 256; level++) {
    count += counts[KSizeType(level)];
    if (low < 0 && count * 100 >= size * lowCutPercent) low = level;
    const bool isWithin = highCutPercent == 0 ? counts[KSizeType(level)] > 0
                                              : count * 100 <= size * (100 - KInt64(highCutPercent));
    if (isWithin) high = level;
  }
  const KInt32 range = high - low;
  const auto stretch = [=](KUInt8 value) {
    return range < leastRange ? KUInt8(0) : KUInt8(std::clamp((value - low) * 256 / range, 0, 255));
  };
  std::ranges::transform(map, map.begin(), stretch);
}

// Otsu's: the classes below it and from it on differ most.
KInt32 FindThreshold(const KFWorkImage& map) {
  const Histogram counts = HistogramOf(map);
  const KDouble size = KDouble(map.Size()), sum = std::accumulate(map.begin(), map.end(), KDouble(0));
  KDouble lowerSize = 0, lowerSum = 0, greatest = 0;
  KInt32 threshold = 1;
  for (KInt32 level = 1; level < 256; level++) {
    const KDouble count = KDouble(counts[KSizeType(level - 1)]);
    lowerSize += count;
    lowerSum += count * (level - 1);
    if (lowerSize == 0 || lowerSize == size) continue;
    const KDouble distance = lowerSum / lowerSize - (sum - lowerSum) / (size - lowerSize);
    const KDouble variance = lowerSize * (size - lowerSize) * distance * distance;
    if (variance <= greatest) continue;
    greatest = variance;
    threshold = level;
  }
  return threshold;
}

class BusyPixels {  // counts them in windows of 16 x 16 pixels
 public:
  KResult Init(const KFWorkImage& map, KInt32 threshold) {
    width = map.Width();
    height = map.Height();
    K_TRY(sums.SetCount((width + 1) * (height + 1)));
    for (KInt32 y = 0; y < height; y++) {
      KInt32 rowSum = 0;
      for (KInt32 x = 0; x < width; x++) {
        rowSum += map[y][x] >= threshold;
        sums[(y + 1) * (width + 1) + x + 1] = At(x + 1, y) + rowSum;
      }
    }
    return 0;
  }
  KInt32 CountAround(KInt32 x, KInt32 y) const {
    constexpr KInt32 reach = 8;
    const KInt32 left = std::clamp(x - reach, 0, width), right = std::clamp(x + reach, 0, width),
                 top = std::clamp(y - reach, 0, height), bottom = std::clamp(y + reach, 0, height);
    return At(right, bottom) - At(left, bottom) - At(right, top) + At(left, top);
  }

 private:
  KInt32 At(KInt32 x, KInt32 y) const { return sums[y * (width + 1) + x]; }

  KInt32 width = 0, height = 0;
  KListOf<KInt32> sums;  // of all above and to the left
};

constexpr KInt32 cellLength = 8;

// Long runs of busy cells down the columns of a turned grid: the squares of their lengths.
KInt64 Project(const BusyPixels& pixels, KInt32 width, KInt32 height, KDouble angle, Profile& profile) {
  constexpr KInt32 leastBusy = 129;
  const KInt32 cellCount = (width + height) / cellLength, middle = (width + height) / 2;
  const KDouble cosine = std::cos(angle), sine = std::sin(angle);
  KInt64 total = 0;
  for (KInt32 column = 0; column < cellCount; column++) {
    KInt64 value = 0, run = 0;
    for (KInt32 row = 0; row < cellCount; row++) {
      const KInt32 u = column * cellLength - middle, v = row * cellLength - middle;
      const KInt32 x = KInt32(std::floor(width / 2 + u * cosine - v * sine)),
                   y = KInt32(std::floor(height / 2 + u * sine + v * cosine));
      const bool isBusy = pixels.CountAround(x, y) >= leastBusy;
      if (isBusy) value += 2 * run + 1;  // the next square
      run = isBusy ? run + 1 : 0;
    }
    profile[column] = value;
    total += value;
  }
  return total;
}

// At the angle that sets the fingers off best.
KResult FindProfile(const BusyPixels& pixels, KInt32 width, KInt32 height, Profile* pProfile) {
  constexpr KInt32 maxTurn = 32;  // in 256ths of a whole one
  Profile profile;
  K_TRY(profile.SetCount(width + height));
  K_TRY(pProfile->SetCount(width + height));
  KInt64 greatest = 0;
  for (KInt32 turn = -maxTurn; turn <= maxTurn; turn += 2) {
    const KInt64 total = Project(pixels, width, height, turn * M_PI / 128, profile);
    if (total <= greatest) continue;
    greatest = total;
    std::swap(profile, *pProfile);
  }
  return 0;
}

void Smooth(Profile& profile) {
  std::partial_sum(profile.begin(), profile.end(), profile.begin());
  const KInt32 last = profile.count - 1;
  KInt64 before[2] = {};  // the sums up to the two entries that were replaced last
  for (KInt32 k = 0; k <= last; k++) {
    const KInt64 own = profile[k];
    profile[k] = profile[std::min(last, k + 2)] - (k > 2 ? before[0] : 0);
    before[0] = std::exchange(before[1], own);
  }
}

// The highest ones, from left to right. Small changes on the way up or down make no peak.
KResult FindPeaks(const Profile& profile, KInt32 maxCount, KListOf<KInt32>* pPeaks) {
  bool isRising = true;
  KInt64 extreme = 0;
  for (KInt32 k = 0; k + 1 < profile.count; k++) {
    const KInt64 value = profile[k], step = profile[k + 1] - value;
    if (step == 0 || (step > 0) == isRising) continue;
    if (4 * std::abs(value - extreme) > std::max(value, extreme)) {
      extreme = value;
      if (isRising) K_TRY(pPeaks->Add(k));
    }
    isRising = !isRising;
  }
  std::ranges::stable_sort(*pPeaks, std::greater(), [&](KInt32 peak) { return profile[peak]; });
  K_TRY(pPeaks->SetCount(std::min(pPeaks->count, maxCount)));
  std::ranges::sort(*pPeaks);
  return 0;
}

KInt32 FindFoot(const Profile& profile, KInt32 peak, KInt32 end, KInt32 direction) {
  KInt32 foot = peak;
  for (KInt32 k = peak; (end - k) * direction >= 0; k += direction)
    if (profile[k] < profile[foot]) foot = k;
  return foot;
}

bool IsFinger(const Profile& profile, KInt32 left, KInt32 peak, KInt32 right) {
  constexpr KInt32 minWidth = 5, maxWidth = 20, minHeight = 50, minArea = 200;
  return right - left >= minWidth && right - left <= maxWidth && profile[peak] >= minHeight &&
         profile[peak] > std::max(profile[left], profile[right]) &&
         std::accumulate(&profile[left], &profile[right] + 1, KInt64(0)) >= minArea;
}

}  // namespace

KResult KFFindFrameFingers(HKImage hImage, KInt32 highCutPercent, KInt32 maxCount, KFFrameFingers* pFingers) {
  constexpr KInt32 reach = 12;  // of a finger to either side
  KFWorkImage map;
  BusyPixels pixels;
  Profile profile;
  KListOf<KInt32> peaks;
  K_TRY(MapActivity(hImage, &map));
  StretchContrast(map, highCutPercent);
  K_TRY(pixels.Init(map, FindThreshold(map)));
  K_TRY(FindProfile(pixels, map.Width(), map.Height(), &profile));
  Smooth(profile);
  K_TRY(FindPeaks(profile, maxCount, &peaks));
  K_TRY(pFingers->positions.Clear());
  pFingers->width = map.Width();
  KInt32 taken = 0;  // the right foot of the last finger
  for (const KInt32 peak : peaks) {
    const KInt32 left = FindFoot(profile, peak, std::max(taken, peak - reach), -1),
                 right = FindFoot(profile, peak, std::min(profile.count - 1, peak + reach), 1);
    if (!IsFinger(profile, left, peak, right)) continue;
    K_TRY(pFingers->positions.Add(std::clamp(peak * cellLength - map.Height() / 2, 0, map.Width())));
    taken = right;
  }
  return 0;
}
