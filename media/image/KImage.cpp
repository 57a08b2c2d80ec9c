#include "media/image/KImage.h"

#include "core/object/KType.h"
#include "media/image/KPixelPalette.h"
#include "media/image/KPixelRange.h"

static constexpr KMember properties[] = {
    KPropertyOf<KImageGetInfo>(u"Info"),
    KPropertyOf<KImageGetMinValue, KImageSetMinValue>(u"MinValue"),
    KPropertyOf<KImageGetMaxValue, KImageSetMaxValue>(u"MaxValue"),
    KPropertyOf<KImageGetPalette>(u"Palette"),
    KPropertyOf<KImageGetPaletteLength>(u"PaletteLength"),
    KPropertyOf<KImageGetPixelFormat>(u"PixelFormat"),
    KPropertyOf<KImageGetWidth>(u"Width"),
    KPropertyOf<KImageGetHeight>(u"Height"),
    KPropertyOf<KImageGetStride>(u"Stride"),
    KPropertyOf<KImageGetPlaneSize>(u"PlaneSize"),
    KPropertyOf<KImageGetImageSize>(u"ImageSize"),
    KPropertyOf<KImageGetHorzResolution, KImageSetHorzResolution>(u"HorzResolution"),
    KPropertyOf<KImageGetVertResolution, KImageSetVertResolution>(u"VertResolution"),
    KPropertyOf<KImageGetResolutionIsAspectRatio, KImageSetResolutionIsAspectRatio>(
        u"ResolutionIsAspectRatio"),
};
static constexpr KCollectionMember collections[] = {
    KCollectionOf<KImageGetPlaneCount, KImageGetPlane>(u"Planes")};
static constexpr KMethod constructors[] = {
    KMethodOf<KImageCreate>(u"KImageCreate"),
    KMethodOf<KImageCreateFromData>(u"KImageCreateFromData"),
    KMethodOf<KImageCreateFromBuffer>(u"KImageCreateFromBuffer"),
    KMethodOf<KImageCreateEx>(u"KImageCreateEx"),
};
static constexpr KMethod methods[] = {
    KMethodOf<KImageGetPlaneCount>(u"KImageGetPlaneCount"),
    KMethodOf<KImageGetPlane>(u"KImageGetPlane"),
    KMethodOf<KImageGetPlanesEx>(u"KImageGetPlanesEx"),
};

K_OBJECT_TYPE(KImage, KObject, .constructors = constructors, .methods = methods, .properties = properties,
              .collections = collections)

namespace {

KResult CheckOnePlane(KPixelFormat pixelFormat) {
  K_VALID(KPixelFormatIsValid(pixelFormat), pixelFormat);
  K_ARGUMENT(!KSampleFormatIsSeparated(pixelFormat), pixelFormat, keArgument,
             "specifies more than one plane");
  return 0;
}

KResult TakePlanes(const HKBuffer* arhPlanes, KSizeType minPlaneSize, HKImage hImage) {
  for (KInt32 i = 0; i < hImage->planeCount; i++) {
    if (!arhPlanes[i])
      return KErrorReportW(keArgumentNull, u"One of arhPlanes elements is NULL", u"arhPlanes");
    if (arhPlanes[i]->size < minPlaneSize)
      return KErrorReportW(
          keArgument,
          u"One of arhPlanes elements size is less than expected for pixelFormat, width and height",
          u"arhPlanes");
    hImage->planes[i] = arhPlanes[i];
  }
  return 0;
}

enum class Pixels { Cleared, Unwritten };

void ClearRowEnds(const KImage& image) {  // what fills them up after the last pixel
  const KSizeType size = KSizeType(image.width) * KPixelFormatGetBitsPerPlanePixel(image.pixelFormat) / 8;
  if (size == image.stride) return;
  for (KInt32 plane = 0; plane < image.planeCount; plane++)
    for (KUInt32 y = 0; y < image.height; y++)
      std::memset(image.Row(y, plane) + size, 0, image.stride - size);
}

KResult MakePlanes(HKImage hImage, Pixels pixels) {
  const KSizeType size = hImage->stride * hImage->height;
  for (KInt32 i = 0; i < hImage->planeCount; i++) {
    void* pPixels;
    K_TRY(pixels == Pixels::Cleared ? KMemoryAllocZeroed(size, &pPixels) : KMemoryAlloc(size, &pPixels));
    if (const KResult result =
            KBufferCreateFromPtr(pPixels, size, KMemoryType::Default, hImage->planes[i].Out());
        result < 0) {
      KMemoryFree(pPixels);
      return result;
    }
  }
  if (pixels == Pixels::Unwritten) ClearRowEnds(*hImage);
  return 0;
}

KResult Create(KPixelFormat pixelFormat, KUInt32 width, KUInt32 height, KSizeType stride,
               const HKBuffer* arhPlanes, KInt32 planeCount, Pixels pixels, bool createPalette,
               HKImage* phImage) {
  K_VALID(KPixelFormatIsValid(pixelFormat), pixelFormat);
  K_NOT_ZERO(width);
  K_NOT_ZERO(height);
  const KInt32 expectedPlaneCount = KSampleFormatGetPlaneCount(pixelFormat);
  if (arhPlanes)
    K_ARGUMENT(planeCount == expectedPlaneCount, planeCount, keArgument, "do not match pixelFormat");
  else
    K_ARGUMENT(planeCount == 0, arhPlanes, keArgumentNull, "is NULL");
  K_NOT_NULL(phImage);

  KSizeType minRowSize;
  K_TRY(KPixelFormatGetRowSize(pixelFormat, width, 1, &minRowSize));
  if (stride == 0) {
    if (arhPlanes) K_NOT_ZERO(stride);
    K_TRY(KPixelFormatGetRowSize(pixelFormat, width, 4, &stride));
  }
  K_ARGUMENT(stride >= minRowSize, stride, keArgument, "is less than expected for pixelFormat and width");
  if (stride > K_MAX_BLOCK_SIZE / height / expectedPlaneCount) return KErrorReportW(keOverflow);

  KRef<KImage> image;
  K_TRY(KCreate(image.Out()));
  image->pixelFormat = pixelFormat;
  image->width = width;
  image->height = height;
  image->stride = stride;
  image->planeCount = expectedPlaneCount;
  K_TRY(arhPlanes ? TakePlanes(arhPlanes, (height - 1) * stride + minRowSize, image)
                  : MakePlanes(image, pixels));
  if (createPalette)
    K_TRY(KPixelFormatConvertPalette({}, {.pixelFormat = pixelFormat}, &image->paletteLength,
                                     image->palette.Out()));
  K_TRY(KCreate(image->info.Out()));
  image->info->width = width;
  image->info->height = height;
  *phImage = image.Detach();
  return 0;
}

}  // namespace

KResult KImageCreateEx(KPixelFormat pixelFormat, KUInt32 width, KUInt32 height, KSizeType stride,
                       KImageRotateFlipType transform, const HKBuffer* arhPlanes, KInt32 planeCount,
                       KBoolean createPalette, KUInt32, HKImage* phImage) {
  K_TRY(Create(pixelFormat, width, height, stride, arhPlanes, planeCount, Pixels::Cleared, createPalette,
               phImage));
  (*phImage)->info->transform = transform;
  return 0;
}

KResult KImageCreate(KPixelFormat pixelFormat, KUInt32 width, KUInt32 height, KSizeType stride, KUInt32 flags,
                     HKImage* phImage) {
  return KImageCreateEx(pixelFormat, width, height, stride, KImageRotateFlipType::Unspecified, nullptr, 0,
                        true, flags, phImage);
}

KResult KImageCreateUnwritten(KPixelFormat pixelFormat, KUInt32 width, KUInt32 height, KSizeType stride,
                              HKImage* phImage) {
  return Create(pixelFormat, width, height, stride, nullptr, 0, Pixels::Unwritten, true, phImage);
}

KResult KImageCreateFromData(KPixelFormat pixelFormat, KUInt32 width, KUInt32 height, KSizeType stride,
                             KSizeType srcStride, const void* pSrcPixels, KSizeType srcSize, KUInt32,
                             HKImage* phImage) {
  K_TRY(CheckOnePlane(pixelFormat));
  K_NOT_NULL(pSrcPixels);
  K_NOT_NULL(phImage);
  KRef<KImage> image;
  K_TRY(KImageCreateUnwritten(pixelFormat, width, height, stride, image.Out()));
  KSizeType rowSize;
  K_TRY(KPixelFormatGetRowSize(pixelFormat, width, 1, &rowSize));
  K_ARGUMENT(srcStride >= rowSize, srcStride, keArgument,
             "is less than expected for srcPixelFormat and srcWidth");
  if (srcSize < rowSize || (height > 1 && (srcSize - rowSize) / (height - 1) < srcStride))
    return KErrorReportW(keArgument,
                         u"One of arSrcPlaneSizes elements is less than expected for srcPixelFormat, "
                         u"srcWidth and srcHeight",
                         u"arSrcPlaneSizes");
  for (KUInt32 y = 0; y < height; y++)
    std::memcpy(image->Row(y), static_cast<const KUInt8*>(pSrcPixels) + y * srcStride, rowSize);
  *phImage = image.Detach();
  return 0;
}

KResult KImageCreateFromBuffer(KPixelFormat pixelFormat, KUInt32 width, KUInt32 height, KSizeType stride,
                               void* pPixels, KSizeType pixelsSize, KMemoryType memoryType, KUInt32 flags,
                               HKImage* phImage) {
  K_TRY(CheckOnePlane(pixelFormat));
  if (!pPixels) return KErrorReportW(keArgumentNull, u"hPixels is NULL", u"hPixels");
  KRef<KBuffer> plane;
  K_TRY(KBufferCreateFromPtr(pPixels, pixelsSize, KMemoryType::None, plane.Out()));
  const HKBuffer hPlane = plane;
  K_TRY(KImageCreateEx(pixelFormat, width, height, stride, KImageRotateFlipType::Unspecified, &hPlane, 1,
                       true, flags, phImage));
  plane->memoryType = memoryType;  // only now, so that a failure frees nothing
  return 0;
}

KResult KImageCreateLike(HKImage hImage, KUInt32 width, KUInt32 height, HKImage* phImage) {
  K_NOT_NULL(hImage);
  KRef<KImage> image;
  K_TRY(Create(hImage->pixelFormat, width, height, 0, nullptr, 0, Pixels::Unwritten, false, image.Out()));
  K_TRY(KImageCopyProperties(hImage, image));
  *phImage = image.Detach();
  return 0;
}

KResult KImageCopyProperties(HKImage hSrcImage, HKImage hDstImage) {
  K_TRY(KImageSetPalette(hDstImage, hSrcImage->palette, hSrcImage->paletteLength));
  hDstImage->minValue = hSrcImage->minValue;
  hDstImage->maxValue = hSrcImage->maxValue;
  hDstImage->horzResolution = hSrcImage->horzResolution;
  hDstImage->vertResolution = hSrcImage->vertResolution;
  hDstImage->resolutionIsAspectRatio = hSrcImage->resolutionIsAspectRatio;
  return 0;
}

KResult KImageGetInfo(HKImage hImage, HKImageInfo* phValue) { K_GET(hImage, info, phValue); }
KResult KImageGetPixelFormat(HKImage hImage, KPixelFormat* pValue) { K_GET(hImage, pixelFormat, pValue); }
KResult KImageGetWidth(HKImage hImage, KUInt32* pValue) { K_GET(hImage, width, pValue); }
KResult KImageGetHeight(HKImage hImage, KUInt32* pValue) { K_GET(hImage, height, pValue); }
KResult KImageGetStride(HKImage hImage, KSizeType* pValue) { K_GET(hImage, stride, pValue); }
KResult KImageGetHorzResolution(HKImage hImage, KSingle* pValue) { K_GET(hImage, horzResolution, pValue); }
KResult KImageGetVertResolution(HKImage hImage, KSingle* pValue) { K_GET(hImage, vertResolution, pValue); }
KResult KImageGetResolutionIsAspectRatio(HKImage hImage, KBoolean* pValue) {
  K_GET(hImage, resolutionIsAspectRatio, pValue);
}
KResult KImageGetPlaneCount(HKImage hImage, KInt32* pValue) { K_GET(hImage, planeCount, pValue); }

KResult KImageGetMinValue(HKImage hImage, HKArray* phValue) {
  K_NOT_NULL(hImage);
  K_NOT_NULL(phValue);
  if (hImage->minValue) return KCopyOut(hImage->minValue, phValue);
  return KPixelFormatConvertMinValue(phValue, false, false, nullptr, false, false, hImage->pixelFormat);
}

KResult KImageGetMaxValue(HKImage hImage, HKArray* phValue) {
  K_NOT_NULL(hImage);
  K_NOT_NULL(phValue);
  if (hImage->maxValue) return KCopyOut(hImage->maxValue, phValue);
  return KPixelFormatConvertMaxValue(phValue, false, false, nullptr, false, false, hImage->pixelFormat);
}

KResult KImageSetMinValue(HKImage hImage, HKArray hValue) {
  K_NOT_NULL(hImage);
  KRef<KArray> value;
  K_TRY(KPixelFormatConvertMinValue(value.Out(), false, false, hValue, false, false, hImage->pixelFormat));
  hImage->minValue = value;
  return KObjectOnPropertyChangedW(hImage, u"MinValue");
}

KResult KImageSetMaxValue(HKImage hImage, HKArray hValue) {
  K_NOT_NULL(hImage);
  KRef<KArray> value;
  K_TRY(KPixelFormatConvertMaxValue(value.Out(), false, false, hValue, false, false, hImage->pixelFormat));
  hImage->maxValue = value;
  return KObjectOnPropertyChangedW(hImage, u"MaxValue");
}

KResult KImageGetPaletteLength(HKImage hImage, KInt32* pValue) { K_GET(hImage, paletteLength, pValue); }
KResult KImageGetPalette(HKImage hImage, HKBuffer* phValue) { K_GET(hImage, palette, phValue); }

KResult KImageGetPalettePtr(HKImage hImage, void** pValue) {
  K_NOT_NULL(hImage);
  K_NOT_NULL(pValue);
  *pValue = hImage->palette ? hImage->palette->ptr : nullptr;
  return 0;
}

KResult KImageSetPalette(HKImage hImage, HKBuffer hPalette, KInt32 paletteLength) {
  K_NOT_NULL(hImage);
  K_NOT_NEGATIVE(paletteLength);
  K_IN_RANGE(paletteLength, 0, KSampleFormatGetMaxPaletteLength(hImage->pixelFormat));
  KSizeType size;
  K_TRY(KPixelFormatGetPaletteSize(hImage->pixelFormat, paletteLength, &size));
  if (hPalette && hPalette->size != size)
    return KErrorReportW(keArgument, u"palette size do not match paletteLength and hImage pixel format");
  KRef<KBuffer> palette;
  if (KSampleFormatIsIndexed(hImage->pixelFormat)) {
    K_TRY(KBufferCreate(size, palette.Out()));
    K_TRY(hPalette ? KBufferCopy(hPalette, 0, palette, 0, size) : KMemoryFill(palette->ptr, 0, size));
  }
  hImage->palette = palette;
  hImage->paletteLength = paletteLength;
  return 0;
}

KResult KImageSetPaletteFromMemory(HKImage hImage, const void* pPalette, KSizeType paletteSize,
                                   KInt32 paletteLength) {
  K_NOT_NULL(hImage);
  KRef<KBuffer> palette;
  if (paletteSize > 0) {
    K_NOT_NULL(pPalette);
    K_TRY(KBufferCreateFromPtr(const_cast<void*>(pPalette), paletteSize, KMemoryType::None, palette.Out()));
  }
  return KImageSetPalette(hImage, palette, paletteLength);
}

KResult KImageGetPlaneSize(HKImage hImage, KSizeType* pValue) {
  K_NOT_NULL(hImage);
  K_NOT_NULL(pValue);
  *pValue = hImage->stride * hImage->height;
  return 0;
}

KResult KImageGetImageSize(HKImage hImage, KSizeType* pValue) {
  K_TRY(KImageGetPlaneSize(hImage, pValue));
  *pValue *= hImage->planeCount;
  return 0;
}

KResult KImageSetHorzResolution(HKImage hImage, KSingle value) {
  K_NOT_NULL(hImage);
  K_NOT_NEGATIVE(value);
  return KSet(hImage, hImage->horzResolution, value, u"HorzResolution");
}

KResult KImageSetVertResolution(HKImage hImage, KSingle value) {
  K_NOT_NULL(hImage);
  K_NOT_NEGATIVE(value);
  return KSet(hImage, hImage->vertResolution, value, u"VertResolution");
}

KResult KImageSetResolutionIsAspectRatio(HKImage hImage, KBoolean value) {
  K_NOT_NULL(hImage);
  return KSet(hImage, hImage->resolutionIsAspectRatio, value, u"ResolutionIsAspectRatio");
}

KResult KImageGetPlane(HKImage hImage, KInt32 index, HKBuffer* phPlane) {
  K_NOT_NULL(hImage);
  K_INDEX(index, hImage->planeCount);
  K_NOT_NULL(phPlane);
  return KCopyOut(hImage->planes[index], phPlane);
}

KResult KImageGetPlanesEx(HKImage hImage, HKBuffer** parhValues, KInt32* pValueCount) {
  K_NOT_NULL(hImage);
  K_NOT_NULL(parhValues);
  K_NOT_NULL(pValueCount);
  void* pValues;
  K_TRY(KMemoryCopyValuesAlloc(sizeof(HKBuffer), KValueOperationsOf<KRef<KBuffer>>.copy, hImage->planes,
                               hImage->planeCount, &pValues, pValueCount));
  *parhValues = static_cast<HKBuffer*>(pValues);
  return 0;
}

KResult KImageGetPlanePtr(HKImage hImage, KInt32 index, void** pValue) {
  K_NOT_NULL(hImage);
  K_INDEX(index, hImage->planeCount);
  K_NOT_NULL(pValue);
  *pValue = hImage->planes[index]->ptr;
  return 0;
}

KResult KImageGetPlanePtrs(HKImage hImage, void** arValues, KInt32 valuesLength) {
  K_NOT_NULL(hImage);
  if (!arValues) return hImage->planeCount;
  K_ARGUMENT(valuesLength >= hImage->planeCount, valuesLength, keArgument, "is insufficient");
  for (KInt32 i = 0; i < hImage->planeCount; i++) arValues[i] = hImage->planes[i]->ptr;
  return hImage->planeCount;
}

KResult KImageGetPixels(HKImage hImage, void** pValue) {
  K_NOT_NULL(hImage);
  K_NOT_NULL(pValue);
  if (hImage->planeCount > 1)
    return KErrorReportW(keInvalidOperation, u"hImage contains more than one plane");
  *pValue = hImage->planes[0]->ptr;
  return 0;
}

KResult KImageGetPixelsBuffer(HKImage hImage, HKBuffer* phValue) {
  K_NOT_NULL(hImage);
  K_NOT_NULL(phValue);
  return KCopyOut(hImage->planeCount == 1 ? hImage->planes[0] : KRef<KBuffer>(), phValue);
}
