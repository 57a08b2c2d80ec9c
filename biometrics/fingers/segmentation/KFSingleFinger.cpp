#include "biometrics/fingers/segmentation/KFSingleFinger.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "biometrics/fingers/pixels/KFRegions.h"
#include "biometrics/fingers/pixels/KRowImage.h"
#include "biometrics/fingers/segmentation/KFRidgePattern.h"
#include "media/image/KImageCopy.h"

namespace {

constexpr KInt32 blockResolution = 125;  // the work image has 250 pixels an inch, a block 2 x 2 of them

// Adds up, for each block, how regular the ridges and how dark the ink of its pixels are.
KResult RateBlocks(const KFWorkImage& image, KFFloatMap* pBlocks) {
  KRef<KSmoothExpo> smooth;
  K_TRY(KSmoothExpoCreate(smooth.Out()));
  KFFloatMap map;
  K_TRY(map.Init(image.Width(), image.Height()));
  std::copy(image.begin(), image.end(), map.values.begin());
  K_TRY(KSmoothExpoSetSigma(smooth, 2.0 / 3));
  K_TRY(map.Smooth(smooth));

  KFOrientationField field;
  KFWorkImage ranks, regularity;
  K_TRY(KSmoothExpoSetSigma(smooth, 4));
  K_TRY(KFSegmentComputeOrientations(map, smooth, &field));
  K_TRY(KFSegmentComputeRanks(map, 2, &ranks));
  K_TRY(KFSegmentComputeRegularity(field, ranks, 2, 4, &regularity));

  K_TRY(pBlocks->Init(image.Width() / 2, image.Height() / 2));
  for (KInt32 y = 2; y < image.Height() - 2; y++)
    for (KInt32 x = 2; x < image.Width() - 2; x++) {
      const double change =
          std::fabs(double(map[y + 1][x]) - map[y - 1][x]) + std::fabs(double(map[y][x + 1]) - map[y][x - 1]);
      if (change + 0x1p-52 >= 2)
        (*pBlocks)[y / 2][x / 2] += KSingle((3 * regularity[y][x] - 2 * image[y][x] + 510) / 5);
    }
  K_TRY(KSmoothExpoSetSigma(smooth, 5));
  return pBlocks->Smooth(smooth);
}

struct Mask {
  KFWorkImage levels;     // of the blocks: 255 for those beyond the threshold
  KInt32 least = 255;     // level of a finger's block
  KFBox box{0, 0, 0, 0};  // around the finger; all 0: none

  bool IsEmptyAround(KInt32 x, KInt32 y) const {
    const auto has = [&](KInt32 column, KInt32 row) {
      return levels[std::clamp(row, 0, levels.Height() - 1)][std::clamp(column, 0, levels.Width() - 1)] >=
             least;
    };
    return !has(x, y) && !has(x - 1, y) && !has(x + 1, y) && !has(x, y - 1) && !has(x, y + 1);
  }
};

// Lets the finger grow over levels below the threshold, by the greater a part the smaller it is.
KInt32 FindLeastLevel(const KFWorkImage& levels) {
  KInt64 counts[256] = {};
  for (const KUInt8 level : levels) counts[level]++;
  const KInt64 full = counts[255],
               target = std::min<KInt64>(KInt64(levels.Size()), full + std::llround(50 * std::sqrt(full)));
  KInt32 level = 256;
  for (KInt64 sum = 0; sum < target && level > 0;) sum += counts[--level];
  return level - 1;
}

KResult MakeLevels(const KFFloatMap& blocks, Mask* pMask) {
  KSingle threshold;
  K_TRY(KFSegmentIsodataThreshold(blocks, &threshold));
  K_TRY(KFWorkImageCreate(blocks.width, blocks.height, &pMask->levels));
  std::transform(blocks.values.begin(), blocks.values.end(), pMask->levels.begin(), [=](KSingle value) {
    return threshold <= 0       ? KUInt8(0)
           : value >= threshold ? KUInt8(255)
                                : KUInt8(std::max(0.f, value * 255 / threshold + 0.5f));
  });
  pMask->least = FindLeastLevel(pMask->levels);
  return 0;
}

KFBox WidenByBlock(const KFBox& box, KInt32 width, KInt32 height) {
  if (box.left + 1 >= box.right || box.top + 1 >= box.bottom) return {0, 0, 0, 0};
  const auto widenStart = [](KInt32 start) { return start <= 2 ? 0 : start - 1; };
  const auto widenEnd = [](KInt32 end, KInt32 length) { return end + 1 > length - 2 ? length : end + 1; };
  return {widenStart(box.left), widenStart(box.top), widenEnd(box.right, width),
          widenEnd(box.bottom, height)};
}

// Takes away what is much smaller than the largest region. Blocks at the rim belong to none.
KResult KeepFinger(Mask& mask) {
  const KInt32 width = mask.levels.Width(), height = mask.levels.Height();
  KFWorkImage marks;
  K_TRY(KFWorkImageCreate(width, height, &marks));
  const KFBox inner{1, 1, width - 2, height - 2};
  for (KInt32 y = 0; y < height; y++)
    for (KInt32 x = 0; x < width; x++) {
      KUInt8& level = mask.levels[y][x];
      if (!inner.Holds({x, y}) && level < 255) level = 0;
      marks[y][x] = inner.Holds({x, y}) && level >= mask.least;
    }
  KFRegions regions;
  K_TRY(regions.Take(marks));
  KSizeType largest = 0;
  for (KInt32 i = 0; i < regions.Count(); i++) largest = std::max(largest, regions[i].size());

  KFBox box{width, height, 0, 0};
  for (KInt32 i = 0; i < regions.Count(); i++) {
    const bool isSmudge = regions[i].size() <= KSizeType(0.33 * double(largest));
    for (const KFPixel p : regions[i])
      if (isSmudge)
        mask.levels[p.y][p.x] = 0;
      else
        box = {std::min(box.left, p.x), std::min(box.top, p.y), std::max(box.right, p.x),
               std::max(box.bottom, p.y)};
  }
  mask.box = WidenByBlock(box, width, height);
  return 0;
}

// Where a side of the box lies in the source.
struct Side {
  double blockLength;
  KInt32 start, length, center;

  Side(KInt32 first, KInt32 last, double resolution, KUInt32 sourceLength)
      : blockLength(resolution / blockResolution), start(KInt32(first * blockLength)) {
    length = std::min(KInt32((last - first + 1) * blockLength + 0.5), KInt32(sourceLength) - start);
    center = KInt32(std::lround((first + last) / 2.0 * blockLength));
  }
  KInt32 BlockAt(KInt32 offset) const { return KInt32((start + offset) / blockLength); }
};

KResult CutOut(HKImage hSource, const Mask& mask, HKFSegment hSegment) {
  const Side across(mask.box.left, mask.box.right, hSource->horzResolution, hSource->width);
  const Side along(mask.box.top, mask.box.bottom, hSource->vertResolution, hSource->height);
  if (across.length <= 0 || along.length <= 0) return 0;
  KRef<KImage> image;
  K_TRY(KImageCrop(hSource, KUInt32(across.start), KUInt32(along.start), KUInt32(across.length),
                   KUInt32(along.length), image.Out()));
  for (KInt32 y = 0; y < along.length; y++)
    for (KInt32 x = 0; x < across.length; x++)
      if (mask.IsEmptyAround(across.BlockAt(x), along.BlockAt(y))) image->Row(KUInt32(y))[x] = 255;

  const KInt32 right = across.start + across.length, bottom = along.start + along.length;
  const KPoint corners[] = {
      {across.start, along.start}, {right, along.start}, {right, bottom}, {across.start, bottom}};
  std::copy(std::begin(corners), std::end(corners), hSegment->corners);
  hSegment->image = std::move(image);
  hSegment->center = {across.center, along.center};
  hSegment->size = {across.length, along.length};
  hSegment->rotation = std::numbers::pi / 2;
  return 0;
}

}  // namespace

KResult KFSegmentSingleFinger(HKImage hImage500, HKImage hSource, HKFSegment hSegment) {
  K_PIXEL_FORMAT(hImage500, kpfGrayscale8U);
  K_PIXEL_FORMAT(hSource, kpfGrayscale8U);
  K_VALID(hSource->horzResolution > 0 && hSource->vertResolution > 0, hSource);
  K_NOT_NULL(hSegment);
  const KInt32 width = KInt32(hImage500->width / 2), height = KInt32(hImage500->height / 2);
  constexpr KInt32 smallest = 8;  // with a few blocks inside its rim
  if (width < smallest || height < smallest) return 0;
  KFWorkImage image;
  K_TRY(KFWorkImageCreate(width, height, &image));
  KRef<KImage> half;
  K_TRY(KRowImageAsImage(image, half.Out()));
  K_TRY(KImageTwoImageOp(hImage500, 0, 0, 2 * width, 2 * height, half, 0, 0, width, height,
                         KInterpolationMode::NearestNeighbor));
  KFFloatMap blocks;
  Mask mask;
  K_TRY(RateBlocks(image, &blocks));
  K_TRY(MakeLevels(blocks, &mask));
  K_TRY(KeepFinger(mask));
  return mask.box.right > 0 && mask.box.bottom > 0 ? CutOut(hSource, mask, hSegment) : KResult(0);
}
