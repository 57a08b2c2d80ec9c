#include "media/image/KImageFilter.h"

#include <algorithm>
#include <cstdlib>
#include <numeric>

#include "core/base/KVectorised.h"
#include "media/image/KImageCopy.h"

KResult KImageGetMeanGray(HKImage hImage, KUInt8* pValue) {
  K_PIXEL_FORMAT(hImage, kpfGrayscale8U);
  K_NOT_NULL(pValue);
  KUInt64 sum = 0;
  for (KUInt32 y = 0; y < hImage->height; y++)
    sum += std::accumulate(hImage->Row(y), hImage->Row(y) + hImage->width, KUInt64(0));
  const KUInt64 count = KUInt64(hImage->width) * hImage->height;
  *pValue = KUInt8((sum + count / 2) / count);
  return 0;
}

K_VECTORISED static void Subtract(const KUInt8* __restrict pRow1, const KUInt8* __restrict pRow2,
                                  KUInt8* __restrict pResult, KUInt32 width) {
  for (KUInt32 x = 0; x < width; x++) pResult[x] = KUInt8(std::abs(pRow1[x] - pRow2[x]));
}

KResult KImageAbsDiff(HKImage hImage1, HKImage hImage2, HKImage* pHResultImage) {
  K_PIXEL_FORMAT(hImage1, kpfGrayscale8U);
  K_PIXEL_FORMAT(hImage2, kpfGrayscale8U);
  if (hImage1->width != hImage2->width || hImage1->height != hImage2->height)
    return KErrorReportW(keArgument, u"Images specified by hImage1 and hImage2 are not similar");
  K_NOT_NULL(pHResultImage);
  KRef<KImage> result;
  K_TRY(KImageCreateLike(hImage1, hImage1->width, hImage1->height, result.Out()));
  for (KUInt32 y = 0; y < hImage1->height; y++)
    Subtract(hImage1->Row(y), hImage2->Row(y), result->Row(y), hImage1->width);
  *pHResultImage = result.Detach();
  return 0;
}

K_VECTORISED static void KeepGreatest(KUInt8* __restrict pRow, const KUInt8* __restrict pOther,
                                      KInt32 width) {
  for (KInt32 x = 0; x < width; x++) pRow[x] = std::max(pRow[x], pOther[x]);
}

K_VECTORISED static void KeepLeast(KUInt8* __restrict pRow, const KUInt8* __restrict pOther, KInt32 width) {
  for (KInt32 x = 0; x < width; x++) pRow[x] = std::min(pRow[x], pOther[x]);
}

// The extremes of each row's stretches, then those of the columns of these.
static KResult KeepExtremes(decltype(KeepLeast)* keep, HKImage hImage, KInt32 window,
                            HKImage* phResultImage) {
  K_PIXEL_FORMAT(hImage, kpfGrayscale8U);
  K_NOT_NEGATIVE(window);
  K_NOT_NULL(phResultImage);
  const KInt32 width = KInt32(hImage->width), height = KInt32(hImage->height);
  KRef<KImage> rows, result;
  K_TRY(KImageCrop(hImage, 0, 0, hImage->width, hImage->height, rows.Out()));
  for (KInt32 y = 0; y < height; y++)
    for (KInt32 step = 1; step <= std::min(window, width - 1); step++) {
      keep(rows->Row(KUInt32(y)), hImage->Row(KUInt32(y)) + step, width - step);
      keep(rows->Row(KUInt32(y)) + step, hImage->Row(KUInt32(y)), width - step);
    }
  K_TRY(KImageCrop(rows, 0, 0, hImage->width, hImage->height, result.Out()));
  for (KInt32 y = 0; y < height; y++)
    for (KInt32 other = std::max(y - window, 0); other <= std::min(KInt64(y) + window, KInt64(height - 1));
         other++)
      keep(result->Row(KUInt32(y)), rows->Row(KUInt32(other)), width);
  *phResultImage = result.Detach();
  return 0;
}

KResult KImageErode(HKImage hImage, KInt32 window, HKImage* phResultImage) {
  return KeepExtremes(KeepLeast, hImage, window, phResultImage);
}

KResult KImageDilate(HKImage hImage, KInt32 window, HKImage* phResultImage) {
  return KeepExtremes(KeepGreatest, hImage, window, phResultImage);
}
