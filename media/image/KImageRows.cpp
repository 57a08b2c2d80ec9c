#include "media/image/KImageRows.h"

#include "media/image/KImageCopy.h"

KResult KImageRows::Init(HKImage hSrcImage, KPixelFormat dstPixelFormat, KBoolean isBlueFirst) {
  hImage = hSrcImage;
  pixelFormat = dstPixelFormat;
  isReverse = isBlueFirst;
  K_TRY(KPixelFormatGetRowSize(pixelFormat, hImage->width, 1, &size));
  K_TRY(KBufferCreate(size, row.Out()));
  return KImageConvertPalette(hImage, pixelFormat, nullptr, nullptr, 0, &paletteLength, palette.Out());
}

KResult KImageRows::Start(KBoolean isBottomUp) {
  const auto entries = KBufferBytes(palette);
  const KPixelRows rows{.pixelFormat = pixelFormat,
                        .pPalette = entries.data(),
                        .paletteSize = entries.size(),
                        .paletteLength = paletteLength,
                        .arpPlanes = &row->ptr,
                        .reverse = isReverse};
  return KImageCreatePixelFormatConversion(hImage, rows, isBottomUp * kifBottomUp, conversion.Out());
}

KResult KImageRows::Next(KUInt8** ppRow) {
  K_TRY(conversion->ConvertRow());
  *ppRow = static_cast<KUInt8*>(row->ptr);
  return 0;
}
