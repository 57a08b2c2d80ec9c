#include "media/image/KImageRows.h"

#include <algorithm>

#include "media/image/KImageCopy.h"

namespace {

KInt32 FindHighestIndex(const KImage& image) {
  const KUInt32 bits = KUInt32(KSampleFormatGetBitsPerIndex(image.pixelFormat));
  KInt32 highest = 0;
  for (KUInt32 y = 0; y < image.height; y++) {
    const KUInt8* row = image.Row(y);
    for (KSizeType bit = 0; bit < KSizeType(image.width) * bits; bit += bits)
      highest = std::max(highest, (row[bit / 8] << bit % 8 & 0xFF) >> (8 - bits));
  }
  return highest;
}

// An index beyond the palette is black. Other programs refuse files that have no entry for it.
KResult CoverIndices(KRef<KImage>& image) {
  const KInt32 length = image->paletteLength;
  if (length == KSampleFormatGetMaxPaletteLength(image->pixelFormat)) return 0;
  const KInt32 coveredLength = FindHighestIndex(*image) + 1;
  if (coveredLength <= length) return 0;
  KRef<KImage> covered;
  K_TRY(KImageCreateFromImageRect(image, 0, 0, image->width, image->height, 0, covered.Out()));
  K_TRY(KImageSetPalette(covered, nullptr, coveredLength));
  std::ranges::copy(KBufferBytes(image->palette), KBufferBytes(covered->palette).begin());
  image = covered;
  return 0;
}

}  // namespace

KResult KImageRows::Init(HKImage hImage, KPixelFormat dstPixelFormat, KBoolean isBlueFirst) {
  image = hImage;
  if (KSampleFormatIsIndexed(hImage->pixelFormat) && KSampleFormatIsIndexed(dstPixelFormat))
    K_TRY(CoverIndices(image));
  pixelFormat = dstPixelFormat;
  isReverse = isBlueFirst;
  const bool isPlain = !KSampleFormatIsIndexed(pixelFormat) && !KSampleFormatIsSeparated(pixelFormat) &&
                       KPixelFormatGetBitsPerPlanePixel(pixelFormat) % 8 == 0;
  isReady =
      image->pixelFormat == pixelFormat && isPlain && !isReverse && !image->minValue && !image->maxValue;
  K_TRY(KPixelFormatGetRowSize(pixelFormat, image->width, 1, &size));
  K_TRY(KBufferCreate(size, row.Out()));
  std::ranges::fill(KBufferBytes(row), 0);  // no pixel writes the bits that fill up the last byte
  return KImageConvertPalette(image, pixelFormat, nullptr, nullptr, 0, &paletteLength, palette.Out());
}

KResult KImageRows::Start(KBoolean isBottomUp) {
  if (isReady) {
    pNextRow = image->Row(isBottomUp ? image->height - 1 : 0);
    step = isBottomUp ? -KSSizeType(image->stride) : KSSizeType(image->stride);
    return 0;
  }
  const auto entries = KBufferBytes(palette);
  const KPixelRows rows{.pixelFormat = pixelFormat,
                        .pPalette = entries.data(),
                        .paletteSize = entries.size(),
                        .paletteLength = paletteLength,
                        .arpPlanes = &row->ptr,
                        .reverse = isReverse};
  return KImageCreatePixelFormatConversion(image, rows, isBottomUp * kifBottomUp, conversion.Out());
}

KResult KImageRows::Next(const KUInt8** ppRow) {
  if (isReady) {
    *ppRow = pNextRow;
    pNextRow += step;
    return 0;
  }
  K_TRY(conversion->ConvertRow());
  *ppRow = static_cast<const KUInt8*>(row->ptr);
  return 0;
}
