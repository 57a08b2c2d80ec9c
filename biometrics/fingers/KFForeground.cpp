/*
 * Marks as background each pixel around which too few pixels are coherent, unless a singular point
 * is near, where ridges bend and coherence may drop.
 */
#include "biometrics/fingers/KFForeground.h"

#include <algorithm>

#include "biometrics/fingers/KFWindowRows.h"

KResult KFForegroundMask(const KFWorkImage& coherence, const KFSingularPoints& points, KInt32 radius,
                         KInt32 coherenceThreshold, KInt32 singularPointMargin, KFWorkImage& orientation) {
  KFWorkImage clear;
  K_TRY(KFWorkImageCreate(coherence.Width(), coherence.Height(), &clear));
  std::transform(coherence.begin(), coherence.end(), clear.begin(),
                 [&](KInt32 value) { return value > coherenceThreshold; });
  KFWindowRows rows;
  K_TRY(rows.Init(clear, radius));
  // At radius 16 this is 1089 / 2 = 544, so 545 clear pixels are needed. The flag is added to the
  // direction, which survives.
  const KInt32 enough = (2 * radius + 1) * (2 * radius + 1) / 2;  // at the rim too
  for (KInt32 y = 0; y < coherence.Height(); y++) {
    const KInt32* sums = rows.NextSums();
    for (KInt32 x = 0; x < coherence.Width(); x++)
      if (sums[x] <= enough && !points.AreNear({x, y}, singularPointMargin))
        orientation[y][x] |= kfBackground;
  }
  return 0;
}
