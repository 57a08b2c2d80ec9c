#include "biometrics/fingers/pixels/KBitDilation.h"

#include "biometrics/fingers/pixels/KFWindowRows.h"
#include "core/object/KBuffer.h"

KResult KImageDilateBits(KInt32 width, KInt32 height, KUInt8* pSrc, KUInt8* pDst, KInt32 radius,
                         KUInt8 mask) {
  K_NOT_NEGATIVE(width);
  K_NOT_NEGATIVE(height);
  K_NOT_NULL(pSrc);
  K_NOT_NEGATIVE(radius);
  const KSizeType size = KSizeType(width) * KSizeType(height);
  const KUInt8* pSource = pSrc;
  KRef<KBuffer> copy;
  if (!pDst || pDst == pSrc) {
    K_TRY(KBufferCreate(size, copy.Out()));
    pSource = std::copy_n(pSrc, size, static_cast<KUInt8*>(copy->ptr)) - size;
    pDst = pSrc;
  }
  const KInt32 reach = std::min(radius, std::max(width, height));
  KFWindowColumns<KInt32> columns;  // the marked pixels of each
  KListOf<KInt32> counts;
  K_TRY(columns.Init(width, reach));
  K_TRY(counts.SetCount(width));
  const auto count = [&](KInt32 y, KInt32 step) {
    if (y < 0 || y >= height) return;
    const KUInt8* row = pSource + KSizeType(y) * KSizeType(width);
    for (KInt32 x = 0; x < width; x++) columns.begin()[x] += row[x] & mask ? step : 0;
  };
  for (KInt32 y = 0; y < reach; y++) count(y, 1);
  for (KInt32 y = 0; y < height; y++) {
    count(y + reach, 1);
    count(y - reach - 1, -1);
    columns.Sum(width, counts.begin());
    const KSizeType row = KSizeType(y) * KSizeType(width);
    for (KInt32 x = 0; x < width; x++) pDst[row + x] = pSource[row + x] | (counts[x] > 0 ? mask : 0);
  }
  return 0;
}
