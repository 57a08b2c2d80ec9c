// An image: rows of pixels in one plane, or in a plane for each channel, with their resolution and origin.
//
// Every plane is a buffer, which belongs to the image, to the caller or to another image. Row r begins
// r x stride bytes into it; pixels narrower than a byte fill it from the high-order bits down.

#pragma once

#include "core/object/KArray.h"
#include "core/object/KBuffer.h"
#include "media/image/KImageInfo.h"
#include "media/image/KPixelFormat.h"

struct KImage final : KObject {
  KPixelFormat pixelFormat;
  KUInt32 width = 0, height = 0;
  KSizeType stride = 0;  // of every plane
  KInt32 planeCount = 0;
  KRef<KBuffer> planes[K_MAX_CHANNEL_COUNT];
  KRef<KArray> minValue, maxValue;  // of each channel; NULL: those of the pixel format
  KRef<KBuffer> palette;            // of an indexed format: its colours, as pixels of the unindexed one
  KInt32 paletteLength = 0;
  KSingle horzResolution = 0, vertResolution = 0;  // pixels per inch; 0: not known
  KBoolean resolutionIsAspectRatio;                // they say only how wide a pixel is for its height
  KRef<KImageInfo> info;                           // never NULL

  KResult Clone(HKObject* phClone) override;
  KResult Save(KStream* hStream, KUInt32 saveFlags) override;  // as a file of the format that it came in

  KUInt8* Row(KUInt32 y, KInt32 plane = 0) const {
    return static_cast<KUInt8*>(planes[plane]->ptr) + y * stride;
  }
};
K_DECLARE_TYPE(KImage);

// New images: with zeroed pixels, a copy of the caller's, or the caller's own memory. A stride of 0 asks for
// rows of whole 4 bytes. The flags are for callers that pass them on; no constructor has a use for them.
KResult KImageCreate(KPixelFormat pixelFormat, KUInt32 width, KUInt32 height, KSizeType stride, KUInt32 flags,
                     HKImage* phImage);
KResult KImageCreateFromData(KPixelFormat pixelFormat, KUInt32 width, KUInt32 height, KSizeType stride,
                             KSizeType srcStride, const void* pSrcPixels, KSizeType srcSize, KUInt32 flags,
                             HKImage* phImage);
KResult KImageCreateFromBuffer(KPixelFormat pixelFormat, KUInt32 width, KUInt32 height, KSizeType stride,
                               void* pPixels, KSizeType pixelsSize, KMemoryType memoryType, KUInt32 flags,
                               HKImage* phImage);  // a failure leaves the memory to the caller
KResult KImageCreateEx(KPixelFormat pixelFormat, KUInt32 width, KUInt32 height, KSizeType stride,
                       KImageRotateFlipType transform, const HKBuffer* arhPlanes, KInt32 planeCount,
                       KBoolean createPalette, KUInt32 flags, HKImage* phImage);

// For who writes every pixel at once: only what fills up the rows is cleared.
KResult KImageCreateUnwritten(KPixelFormat pixelFormat, KUInt32 width, KUInt32 height, KSizeType stride,
                              HKImage* phImage);
// So too, for pixels that mean the same as another image's: palette and resolution are copied, not the info.
KResult KImageCreateLike(HKImage hImage, KUInt32 width, KUInt32 height, HKImage* phImage);
KResult KImageCopyProperties(HKImage hSrcImage, HKImage hDstImage);

KResult KImageGetInfo(HKImage hImage, HKImageInfo* phValue);
KResult KImageGetPixelFormat(HKImage hImage, KPixelFormat* pValue);
KResult KImageGetWidth(HKImage hImage, KUInt32* pValue);
KResult KImageGetHeight(HKImage hImage, KUInt32* pValue);
KResult KImageGetStride(HKImage hImage, KSizeType* pValue);
KResult KImageGetPlaneSize(HKImage hImage, KSizeType* pValue);
KResult KImageGetImageSize(HKImage hImage, KSizeType* pValue);  // of all planes
KResult KImageGetHorzResolution(HKImage hImage, KSingle* pValue);
KResult KImageSetHorzResolution(HKImage hImage, KSingle value);
KResult KImageGetVertResolution(HKImage hImage, KSingle* pValue);
KResult KImageSetVertResolution(HKImage hImage, KSingle value);
KResult KImageGetResolutionIsAspectRatio(HKImage hImage, KBoolean* pValue);
KResult KImageSetResolutionIsAspectRatio(HKImage hImage, KBoolean value);

// Where the values of the channels begin and end: an element for each, of the channel's type.
KResult KImageGetMinValue(HKImage hImage, HKArray* phValue);
KResult KImageSetMinValue(HKImage hImage, HKArray hValue);
KResult KImageGetMaxValue(HKImage hImage, HKArray* phValue);
KResult KImageSetMaxValue(HKImage hImage, HKArray hValue);

// The image keeps a copy. Without a buffer or memory the colours are black.
KResult KImageGetPaletteLength(HKImage hImage, KInt32* pValue);
KResult KImageGetPalette(HKImage hImage, HKBuffer* phValue);  // NULL, here and below: it has none
KResult KImageGetPalettePtr(HKImage hImage, void** pValue);
KResult KImageSetPalette(HKImage hImage, HKBuffer hPalette, KInt32 paletteLength);
KResult KImageSetPaletteFromMemory(HKImage hImage, const void* pPalette, KSizeType paletteSize,
                                   KInt32 paletteLength);

KResult KImageGetPlaneCount(HKImage hImage, KInt32* pValue);
KResult KImageGetPlane(HKImage hImage, KInt32 index, HKBuffer* phPlane);
KResult KImageGetPlanesEx(HKImage hImage, HKBuffer** parhValues, KInt32* pValueCount);
KResult KImageGetPlanePtr(HKImage hImage, KInt32 index, void** pValue);
KResult KImageGetPlanePtrs(HKImage hImage, void** arValues, KInt32 valuesLength);  // how many there are

// Of an image with one plane.
KResult KImageGetPixels(HKImage hImage, void** pValue);
KResult KImageGetPixelsBuffer(HKImage hImage, HKBuffer* phValue);  // NULL when there are more
