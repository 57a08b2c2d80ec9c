#include "biometrics/fingers/extraction/KFOrientation.h"

#include <algorithm>

KResult KFRefineOrientation(const KFWorkImage& image, const KFSingularPoints& points, const KFRefinement& r,
                            KFWorkImage& orientation, KFWorkImage& density) {
  KUInt8 counts[256];
  const KInt32 range = r.ceiling - r.floor;
  for (KInt32 clarity = 0; clarity < 256; clarity++) {
    const KInt32 missing = std::max(0, r.ceiling - std::max(clarity, r.floor));
    counts[clarity] = (range ? r.base + (missing * r.steps + range / 2) / range : r.base) & kfSmoothingCount;
  }
  KFWorkImage refined, clarity;
  for (KFWorkImage* result : {&refined, &clarity})
    K_TRY(KFWorkImageCreate(image.Width(), image.Height(), result));
  KFWorkImageCopy(clarity, image);
  K_TRY(KFPixelOrientation(clarity, r.radius, 0, refined));
  for (KInt32 y = 0; y < image.Height(); y++) {
    KUInt8 *direction = orientation[y], *code = density[y];
    for (KInt32 x = 0; x < image.Width(); x++) {
      const KUInt8 background = direction[x] & kfBackground;
      direction[x] = background | refined[y][x];
      code[x] = (code[x] & ~kfSmoothingCount) | (background ? 0 : counts[clarity[y][x]]);
    }
  }
  points.ForEachPixelNear(image, r.margin, [&](KInt32 x, KInt32 y) { density[y][x] &= ~kfSmoothingCount; });
  return 0;
}
