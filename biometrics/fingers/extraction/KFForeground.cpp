#include "biometrics/fingers/extraction/KFForeground.h"

#include "biometrics/fingers/pixels/KFWindowRows.h"
#include "core/base/KVectorised.h"

K_VECTORISED static void FindClear(const KUInt8* coherence, KInt32 threshold, KInt32 width, KUInt8* clear) {
  for (KInt32 x = 0; x < width; x++) clear[x] = coherence[x] > threshold;
}

K_VECTORISED static void MarkBackground(const KInt32* clear, KInt32 enough, KInt32 width,
                                        KUInt8* orientation) {
  for (KInt32 x = 0; x < width; x++)
    orientation[x] = (orientation[x] & ~kfBackground) | (clear[x] > enough ? 0 : kfBackground);
}

KResult KFForegroundMask(const KFWorkImage& coherence, const KFSingularPoints& points, KInt32 radius,
                         KInt32 coherenceThreshold, KInt32 singularPointMargin, KFWorkImage& orientation) {
  KFWindowRows rows;
  KListOf<KUInt8> clear;
  K_TRY(rows.Init(coherence, radius));
  K_TRY(clear.SetCount(coherence.Width()));
  const auto clearAt = [&](KInt32 y) {
    FindClear(coherence[y], coherenceThreshold, coherence.Width(), clear.begin());
    return clear.begin();
  };
  const KInt32 enough = (2 * radius + 1) * (2 * radius + 1) / 2;  // at the rim too
  for (KInt32 y = 0; y < coherence.Height(); y++)
    MarkBackground(rows.NextSums(clearAt), enough, coherence.Width(), orientation[y]);
  points.ForEachPixelNear(orientation, singularPointMargin,
                          [&](KInt32 x, KInt32 y) { orientation[y][x] &= ~kfBackground; });
  return 0;
}
