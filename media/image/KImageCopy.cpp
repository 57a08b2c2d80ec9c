#include "media/image/KImageCopy.h"

#include "media/image/KBits.h"

static KResult CheckRect(KUInt32 left, KUInt32 top, KUInt32 width, KUInt32 height, HKImage hImage,
                         const KWChar* tooWide, const KWChar* tooHigh) {
  if (width > K_UINT_MAX - left || height > K_UINT_MAX - top) return KErrorReportW(keOverflow);
  if (left + width > hImage->width) return KErrorReportW(keArgument, tooWide);
  if (top + height > hImage->height) return KErrorReportW(keArgument, tooHigh);
  return 0;
}

KResult KImageCrop(HKImage hImage, KUInt32 left, KUInt32 top, KUInt32 width, KUInt32 height,
                   HKImage* phResultImage) {
  K_NOT_NULL(hImage);
  K_ARGUMENT(left <= hImage->width, left, keArgumentOutOfRange, "is out of range");
  K_ARGUMENT(top <= hImage->height, top, keArgumentOutOfRange, "is out of range");
  K_ARGUMENT(width <= hImage->width, width, keArgumentOutOfRange, "is out of range");
  K_ARGUMENT(height <= hImage->height, height, keArgumentOutOfRange, "is out of range");
  K_TRY(CheckRect(left, top, width, height, hImage, u"left plus width is greater than image width",
                  u"top plus height is greater than image height"));
  K_NOT_NULL(phResultImage);
  KRef<KImage> result;
  K_TRY(KImageCreateLike(hImage, width, height, result.Out()));
  const KSizeType bitsPerPixel = KPixelFormatGetBitsPerPlanePixel(hImage->pixelFormat);
  for (KInt32 plane = 0; plane < hImage->planeCount; plane++)
    for (KUInt32 y = 0; y < height; y++)
      KCopyBits(result->Row(y, plane), 0, hImage->Row(top + y, plane), left * bitsPerPixel,
                width * bitsPerPixel);
  *phResultImage = result.Detach();
  return 0;
}

KResult KImageCreateFromImageRect(HKImage hSrcImage, KUInt32 left, KUInt32 top, KUInt32 width, KUInt32 height,
                                  KUInt32 flags, HKImage* phImage) {
  K_NOT_NULL(hSrcImage);
  K_TRY(CheckRect(left, top, width, height, hSrcImage, u"left plus width is greater than hSrcImage width",
                  u"top plus height is greater than hSrcImage height"));
  K_NOT_NULL(phImage);
  K_NOT_ZERO(width);
  K_NOT_ZERO(height);
  const KSizeType leftBits = KSizeType(left) * KPixelFormatGetBitsPerPlanePixel(hSrcImage->pixelFormat);
  if (leftBits % 8 != 0) return KErrorReportW(keArgument, u"left does not start on byte boundary", u"left");
  KSizeType rowSize;
  K_TRY(KPixelFormatGetRowSize(hSrcImage->pixelFormat, width, 1, &rowSize));

  KRef<KBuffer> views[K_MAX_CHANNEL_COUNT];
  HKBuffer planes[K_MAX_CHANNEL_COUNT];
  for (KInt32 i = 0; i < hSrcImage->planeCount; i++) {
    K_TRY(KBufferCreateSubBuffer(hSrcImage->planes[i], top * hSrcImage->stride + leftBits / 8,
                                 (height - 1) * hSrcImage->stride + rowSize, views[i].Out()));
    planes[i] = views[i];
  }
  KRef<KImage> image;
  K_TRY(KImageCreateEx(hSrcImage->pixelFormat, width, height, hSrcImage->stride,
                       KImageRotateFlipType::Unspecified, planes, hSrcImage->planeCount, false, flags,
                       image.Out()));
  K_TRY(KImageCopyProperties(hSrcImage, image));
  *phImage = image.Detach();
  return 0;
}
