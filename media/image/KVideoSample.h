// Images from the frames that cameras and video files deliver.

#pragma once

#include "media/image/KImage.h"

enum : KInt32 {   // video subtypes
  kvsRgb24 = 20,  // all of these have blue first in memory
  kvsArgb32 = 21,
  kvsRgb32 = 22,
  kvsRgb565 = 23,
  kvsRgb555 = 24,
  kvsL8 = 50,
  kvsL16 = 81,
  kvsNV12 = 0x3231564E,  // a plane of luma, and one of half the size with pairs of chroma: U, V
  kvsNV21 = 0x3132564E,  // V, U
};

struct KVideoSampleFormat {
  KInt32 subtype = 0;
  KUInt32 width = 0, height = 0;
  KSSizeType stride = 0;  // negative: the last row first; 0: that of rows of whole 4 bytes
  KUInt32 pixelAspectX = 0, pixelAspectY = 0;  // 0: not known
};

KResult KImageGetSupportedVideoSubtypes(KInt32** parValues, KInt32* pValueCount);
KResult KImageIsVideoSubtypeSupported(KInt32 value, KBoolean* pResult);
KResult KImageCreateFromVideoSample(const KVideoSampleFormat& format, const void* pSample,
                                    KSizeType sampleSize, HKImage* phImage);
