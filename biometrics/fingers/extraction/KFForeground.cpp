#include "biometrics/fingers/extraction/KFForeground.h"

#include "biometrics/fingers/pixels/KFWindowRows.h"
#include "core/base/KVectorised.h"

K_VECTORISED static void MarkBackground(const KInt32* clear, KInt32 enough, KInt32 width,
                                        KUInt8* orientation) {
  for (KInt32 x = 0; x < width; x++)
    orientation[x] = (orientation[x] & ~kfBackground) | (clear[x] > enough ? 0 : kfBackground);
}

KResult KFForegroundMask(const KFWorkImage& coherence, const KFSingularPoints& points, KInt32 radius,
                         KInt32 coherenceThreshold, KInt32 singularPointMargin, KFWorkImage& orientation) {
  const KInt32 enough = (2 * radius + 1) * (2 * radius + 1) / 2;  // at the rim too
  K_TRY(KFCountBrighter(coherence, radius, coherenceThreshold, [&](KInt32 y, const KInt32* clear) {
    MarkBackground(clear, enough, coherence.Width(), orientation[y]);
  }));
  points.ForEachPixelNear(orientation, singularPointMargin,
                          [&](KInt32 x, KInt32 y) { orientation[y][x] &= ~kfBackground; });
  return 0;
}
