#include "biometrics/fingers/pixels/KFRegions.h"

#include <utility>

KResult KFRegions::Take(KFWorkImage& marks) {
  const auto take = [&](KInt32 x, KInt32 y) -> KResult {
    return std::exchange(marks[y][x], 0) ? pixels.Add({x, y}) : KResult(0);
  };
  for (KInt32 y = 1; y < marks.Height() - 1; y++)
    for (KInt32 x = 1; x < marks.Width() - 1; x++) {
      if (!marks[y][x]) continue;
      KInt32 next = pixels.count;
      K_TRY(take(x, y));
      for (; next < pixels.count; next++) {
        const KFPixel p = pixels[next];
        K_TRY(take(p.x - 1, p.y));
        K_TRY(take(p.x, p.y - 1));
        K_TRY(take(p.x + 1, p.y));
        K_TRY(take(p.x, p.y + 1));
      }
      K_TRY(ends.Add(next));
    }
  return 0;
}
