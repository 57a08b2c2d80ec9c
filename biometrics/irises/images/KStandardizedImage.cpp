#include "biometrics/irises/images/KStandardizedImage.h"

#include <algorithm>
#include <cmath>

#include "core/services/lists/KList.h"
#include "media/image/KImageFilter.h"

namespace {

constexpr KInt32 boxCount = 3;

// Means over the box round each pixel of a line; at its ends the last pixel goes on.
void BlurLine(const KUInt8* source, KUInt8* result, KSizeType step, KInt32 count, KInt32 radius) {
  const KSingle part = 1 / KSingle(2 * radius + 1);
  const auto at = [=](KInt32 i) -> KInt32 { return source[KSizeType(std::clamp(i, 0, count - 1)) * step]; };
  KInt32 sum = 0;
  for (KInt32 i = -radius - 1; i < radius; i++) sum += at(i);
  for (KInt32 i = 0; i < count; i++) {
    sum += at(i + radius) - at(i - radius - 1);
    result[KSizeType(i) * step] = KUInt8(std::round(KSingle(sum) * part));
  }
}

}  // namespace

KInt32 KBoxBlurRadius(KInt32 sigma, KInt32 count, KInt32 index) {
  const KInt32 variance = 12 * sigma * sigma;
  KInt32 narrow = KInt32(std::sqrt(KSingle(variance / count + 1)));
  if (narrow % 2 == 0) narrow--;
  const KInt32 narrowCount = KInt32(
      std::round(KSingle(variance - count * (narrow * narrow + 4 * narrow + 3)) / KSingle(-4 * narrow - 4)));
  return (narrow + (std::clamp(index, 0, count - 1) < narrowCount ? 0 : 2) - 1) / 2;
}

KResult KImageGaussianBlur(HKImage hImage, KInt32 sigma, HKImage* phImage) {
  K_PIXEL_FORMAT(hImage, kpfGrayscale8U);
  K_IN_RANGE(sigma, 1, 1000);
  K_NOT_NULL(phImage);
  const KInt32 width = KInt32(hImage->width), height = KInt32(hImage->height);
  KRef<KImage> across, result;
  K_TRY(KImageCreateLike(hImage, hImage->width, hImage->height, across.Out()));
  K_TRY(KImageCreateLike(hImage, hImage->width, hImage->height, result.Out()));
  for (KInt32 i = 0; i < boxCount; i++) {
    const KInt32 radius = KBoxBlurRadius(sigma, boxCount, i);
    HKImage hSource = i == 0 ? hImage : HKImage(result);
    for (KInt32 y = 0; y < height; y++)
      BlurLine(hSource->Row(KUInt32(y)), across->Row(KUInt32(y)), 1, width, radius);
    for (KInt32 x = 0; x < width; x++)
      BlurLine(across->Row(0) + x, result->Row(0) + x, across->stride, height, radius);
  }
  *phImage = result.Detach();
  return 0;
}

KResult KImageToStandardizedFloats(HKImage hImage, KLightMode mode, KSingle* arResult) {
  constexpr KSingle darkest = -5, lightest = 1.5f;
  K_PIXEL_FORMAT(hImage, kpfGrayscale8U);
  K_NOT_NULL(arResult);
  const bool isEven = mode == KLightMode::Even;
  KRef<KImage> near, far;
  KUInt8 mean = 0;
  if (isEven) {
    K_TRY(KImageGaussianBlur(hImage, 4, near.Out()));
    K_TRY(KImageGaussianBlur(hImage, 8, far.Out()));
    K_TRY(KImageGetMeanGray(hImage, &mean));
  }
  KSingle* pValue = arResult;
  for (KUInt32 y = 0; y < hImage->height; y++)
    for (KUInt32 x = 0; x < hImage->width; x++) {
      const KInt32 white = isEven ? near->Row(y)[x] + far->Row(y)[x] + mean : 255;
      *pValue++ = KSingle(hImage->Row(y)[x]) / KSingle(std::max(white, 1));
    }
  const KDouble count = KDouble(pValue - arResult);
  KDouble sum = 0, squares = 0;
  std::for_each(arResult, pValue, [&](KSingle value) { sum += value; });
  const KSingle middle = KSingle(sum / count);
  std::for_each(arResult, pValue, [&](KSingle value) { squares += (value - middle) * (value - middle); });
  const KSingle deviation = KSingle(std::sqrt(squares / count)), unit = deviation < 0x1p-23f ? 1 : deviation;
  std::transform(arResult, pValue, arResult, [=](KSingle value) {
    const KSingle standardized = std::min((value - middle) / unit, lightest);
    return isEven ? std::max(standardized, darkest) : standardized;
  });
  return 0;
}
