// What a JPEG file says of itself, and what one is written with.

#pragma once

#include "media/image/KImage.h"

K_ENUM(JpegColorSpace, "JPEGCS", Unknown = 0, Grayscale = 1, RGB = 2, YCbCr = 3, CMYK = 4, YCCK = 5);
K_ENUM(JpegDensityUnit, "JPEGDU", None = 0, PPI = 1, PPCM = 2);

struct JpegInfo final : KImageInfo {
  KBoolean isLossless = false;
  KInt32 quality = 75;  // of lossy files
  JpegColorSpace colorSpace = JpegColorSpace::Unknown;
  KInt32 numberOfComponents = 0;
  KUInt16 xDensity = 0, yDensity = 0;  // pixels per unit
  JpegDensityUnit densityUnit = JpegDensityUnit::None;

  KResult Clone(HKObject* phClone) override;
  KResult FillFromImage(HKImage hImage, KUInt32 flags) override;
  KResult GetPixelFormat(KUInt32 readFlags, KPixelFormat* pValue) const;
};
using HJpegInfo = JpegInfo*;
K_DECLARE_TYPE(JpegInfo);

KResult JpegInfoGetIsLossless(HJpegInfo hInfo, KBoolean* pValue);
KResult JpegInfoSetIsLossless(HJpegInfo hInfo, KBoolean value);
KResult JpegInfoGetQuality(HJpegInfo hInfo, KInt32* pValue);
KResult JpegInfoSetQuality(HJpegInfo hInfo, KInt32 value);  // 1 to 100

KResult JpegCheckImage(HKImage hImage);  // whether a JPEG file can hold it
