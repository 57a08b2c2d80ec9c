#include "biometrics/fingers/pixels/KRowImageFilters.h"

#include <algorithm>

#include "core/base/KVectorised.h"

// Marks where the share of one mean in the other, in 256ths and rounded down, is at least so large.
K_VECTORISED static void MarkRow(const KUInt8* parts, const KUInt8* wholes, KInt32 leastShare, KInt32 width,
                                 KUInt8* marks) {
  for (KInt32 x = 0; x < width; x++)
    marks[x] |= parts[x] * 256 >= leastShare * std::max<KInt32>(1, wholes[x]) ? kfBackground : 0;
}

void KRowImageInvert(const KFWorkImage& source, KFWorkImage& target) {
  std::transform(source.begin(), source.end(), target.begin(), [](KUInt8 value) { return KUInt8(~value); });
}

KResult KRowImageMarkDisagreement(const KFWorkImage& image, KFWorkImage& other, KFWorkImage& mask,
                                  KInt32 radius, KInt32 limit, const KRowImageArea& area) {
  KFWorkImage foreground;
  K_TRY(KFWorkImageCreate(image.Width(), image.Height(), &foreground));
  const KFConstPart first = area.Of(image);
  const KFPart second = area.Of(other), marks = area.Of(mask), counted = area.Of(foreground);
  for (KInt32 y = 0; y < area.box.height; y++)
    for (KInt32 x = 0; x < area.box.width; x++) {
      const bool counts = !(marks[y][x] & kfBackground);
      second[y][x] = counts && first[y][x] != second[y][x] ? 255 : 0;
      counted[y][x] = counts ? 255 : 0;
    }
  K_TRY(KRowImageBoxMean(other, radius, area));
  K_TRY(KRowImageBoxMean(foreground, radius, area));
  for (KInt32 y = 0; y < area.box.height; y++)
    MarkRow(second[y], counted[y], 256 - limit, area.box.width, marks[y]);
  return 0;
}
