#include "media/image/KImages.h"

#include <algorithm>

#include "core/object/KType.h"
#include "media/image/KImageCopy.h"
#include "media/image/KPixelRange.h"

static constexpr KMethod methods[] = {KMethodOf<KImagesConvert>(u"KImagesConvert")};

K_STATIC_TYPE(KImages, .methods = methods)

namespace {

struct Range {
  KRef<KArray> minValue, maxValue;

  KResult IsEqual(HKArray hMinValue, HKArray hMaxValue, bool* pResult) const {
    KBoolean isMinEqual, isMaxEqual;
    K_TRY(KObjectEquals(minValue, hMinValue, &isMinEqual));
    K_TRY(KObjectEquals(maxValue, hMaxValue, &isMaxEqual));
    *pResult = isMinEqual && isMaxEqual;
    return 0;
  }
};

KResult GetRange(KPixelFormat pixelFormat, HKArray hMinValue, HKArray hMaxValue, Range* pRange) {
  K_TRY(KPixelFormatConvertMinValue(pRange->minValue.Out(), false, false, hMinValue, false, false,
                                    pixelFormat));
  return KPixelFormatConvertMaxValue(pRange->maxValue.Out(), false, false, hMaxValue, false, false,
                                     pixelFormat);
}

enum class Indices { None, AsPixels, AsPixelsFromTheEnd };

// Whether the pixels can stay and become indices, of a palette that may run backwards.
KResult CompareWithIndices(HKImage hImage, const Range& range, KPixelFormat dstPixelFormat,
                           Indices* pResult) {
  const KPixelFormat pixelFormat = hImage->pixelFormat;
  const KInt32 bitsPerIndex = KSampleFormatGetBitsPerIndex(dstPixelFormat);
  *pResult = Indices::None;
  if (bitsPerIndex == 0) return 0;
  if (KSampleFormatIsIndexed(pixelFormat)) {
    if (KSampleFormatGetBitsPerIndex(pixelFormat) == bitsPerIndex) *pResult = Indices::AsPixels;
    return 0;
  }
  if (KPixelFormatGetPixelType(pixelFormat) != KPixelType::Grayscale ||
      KSampleFormatGetExtraChannel(pixelFormat) != KExtraChannel::None ||
      KSampleFormatGetChannelFormat(pixelFormat) != KChannelFormat::UnsignedInteger ||
      KSampleFormatGetBitsPerChannel(pixelFormat) != bitsPerIndex)
    return 0;
  Range own;
  K_TRY(GetRange(pixelFormat, nullptr, nullptr, &own));
  bool isOwn, isReverse;
  K_TRY(range.IsEqual(own.minValue, own.maxValue, &isOwn));
  K_TRY(range.IsEqual(own.maxValue, own.minValue, &isReverse));
  *pResult = isOwn ? Indices::AsPixels : isReverse ? Indices::AsPixelsFromTheEnd : Indices::None;
  return 0;
}

void ReversePalette(KPixelFormat pixelFormat, KInt32 length, HKBuffer hPalette) {
  const KInt32 size = KSampleFormatGetBytesPerPixel(pixelFormat);
  KUInt8* pEntries = KBufferBytes(hPalette).data();
  for (KInt32 i = 0; i < length / 2; i++)
    std::swap_ranges(pEntries + i * size, pEntries + (i + 1) * size, pEntries + (length - 1 - i) * size);
}

}  // namespace

KResult KImagesConvert(HKImage hImage, KPixelFormat pixelFormat, HKArray hMinValue, HKArray hMaxValue,
                       HKImage* phDstImage) {
  K_NOT_NULL(hImage);
  K_NOT_NULL(phDstImage);
  K_VALID(KPixelFormatIsValid(pixelFormat), pixelFormat);
  Range range, srcRange;
  K_TRY(GetRange(pixelFormat, hMinValue, hMaxValue, &range));
  K_TRY(GetRange(hImage->pixelFormat, hImage->minValue, hImage->maxValue, &srcRange));
  bool isSameRange;
  K_TRY(range.IsEqual(srcRange.minValue, srcRange.maxValue, &isSameRange));
  if (pixelFormat == hImage->pixelFormat && isSameRange) {
    *phDstImage = KRef<KImage>(hImage).Detach();
    return 0;
  }

  Indices indices;
  K_TRY(CompareWithIndices(hImage, srcRange, pixelFormat, &indices));
  KInt32 paletteLength;
  KRef<KBuffer> palette;
  K_TRY(KImageConvertPalette(hImage, pixelFormat, range.minValue, range.maxValue, 0, &paletteLength,
                             palette.Out()));
  if (indices == Indices::AsPixelsFromTheEnd) ReversePalette(pixelFormat, paletteLength, palette);

  KRef<KImage> image;
  const KSizeType stride = indices == Indices::None ? 0 : hImage->stride;
  K_TRY(KImageCreateUnwritten(pixelFormat, hImage->width, hImage->height, stride, image.Out()));
  if (hMinValue) K_TRY(KImageSetMinValue(image, range.minValue));
  if (hMaxValue) K_TRY(KImageSetMaxValue(image, range.maxValue));
  K_TRY(KImageSetPalette(image, palette, paletteLength));
  if (indices == Indices::None) {
    K_TRY(KImageCopy(hImage, image, 0, 0));
  } else {
    KSizeType rowSize;
    K_TRY(KPixelFormatGetRowSize(pixelFormat, hImage->width, 1, &rowSize));
    for (KUInt32 y = 0; y < hImage->height; y++) std::copy_n(hImage->Row(y), rowSize, image->Row(y));
  }
  K_TRY(KImageSetHorzResolution(image, hImage->horzResolution));
  K_TRY(KImageSetVertResolution(image, hImage->vertResolution));
  K_TRY(KImageSetResolutionIsAspectRatio(image, hImage->resolutionIsAspectRatio));
  K_TRY(KImageInfoSetTransform(image->info, hImage->info->transform));
  *phDstImage = image.Detach();
  return 0;
}
