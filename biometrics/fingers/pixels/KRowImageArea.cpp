#include "biometrics/fingers/pixels/KRowImageArea.h"

#include <algorithm>

namespace {

constexpr KInt32 margin = 16;

bool IsEmpty(KFColumns columns) { return columns.first >= columns.end; }

KFColumns Unite(KFColumns a, KFColumns b) {
  if (IsEmpty(a)) return b;
  return IsEmpty(b) ? a : KFColumns{std::min(a.first, b.first), std::max(a.end, b.end)};
}

KFColumns Widen(KFColumns range, KInt32 length) {
  return IsEmpty(range) ? KFColumns{0, 0}
                        : KFColumns{std::max(0, range.first - margin), std::min(length, range.end + margin)};
}

KFColumns RoundToBlocks(KFColumns range, KInt32 length) {
  return IsEmpty(range) ? KFColumns{0, 0}
                        : KFColumns{range.first / margin * margin,
                                    std::min(length, range.end / margin * margin + margin)};
}

KFColumns ForegroundOf(const KUInt8* mask, KInt32 width) {
  const auto isForeground = [](KUInt8 value) { return !(value & kfBackground); };
  const KUInt8* first = std::find_if(mask, mask + width, isForeground);
  const KUInt8* end = mask + width;
  while (end > first && !isForeground(end[-1])) end--;
  return {KInt32(first - mask), KInt32(end - mask)};
}

}  // namespace

KResult KFRegionBoundsInit(KInt32 width, KInt32 height, KRowImageArea* pRegion) {
  K_NOT_NULL(pRegion);
  pRegion->box = {0, 0, width, height};
  pRegion->band.first = 0;
  pRegion->band.end = height;
  K_TRY(pRegion->band.columns.SetCount(height));
  std::fill(pRegion->band.columns.begin(), pRegion->band.columns.end(), KFColumns{0, width});
  return 0;
}

KResult KFRegionBoundsFromMask(const KFWorkImage& mask, KRowImageArea* pRegion) {
  K_NOT_NULL(pRegion);
  const KInt32 width = mask.Width(), height = mask.Height();
  KListOf<KFColumns> foreground;
  K_TRY(foreground.SetCount(height));
  KFColumns rows{0, 0}, columns{0, 0};
  for (KInt32 y = 0; y < height; y++) {
    foreground[y] = ForegroundOf(mask[y], width);
    if (!IsEmpty(foreground[y])) rows = Unite(rows, {y, y + 1});
    columns = Unite(columns, foreground[y]);
  }
  rows = Widen(rows, height);
  columns = RoundToBlocks(Widen(columns, width), width);

  K_TRY(pRegion->band.columns.SetCount(height));
  for (KInt32 y = 0; y < height; y++) {
    KFColumns near{0, 0};
    for (KInt32 i = std::max(0, y - margin); i <= std::min(height - 1, y + margin); i++)
      near = Unite(near, foreground[i]);
    pRegion->band.columns[y] = Widen(near, width);
  }
  pRegion->band.first = rows.first;
  pRegion->band.end = rows.end;
  const KFColumns boxRows = RoundToBlocks(rows, height);
  pRegion->box = {columns.first, boxRows.first, columns.end - columns.first, boxRows.end - boxRows.first};
  return 0;
}
