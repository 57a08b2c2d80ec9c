// What a PNG file says of itself, and what one is written with.

#pragma once

#include "media/image/KImage.h"

K_ENUM(PngResolutionUnitType, "PNGRUT", Unknown = 0, Meter = 1);
K_ENUM_SET(PngColorType, "PNGCT", Gray = 0, Palette = 1, Color = 2, Alpha = 4);
K_ENUM(PngInterlaceMethod, "PNGIM", None = 0, Adam7 = 1);

struct PngInfo final : KImageInfo {
  KUInt32 resolutionX = 0, resolutionY = 0;  // pixels per unit; 0: not given
  PngResolutionUnitType resolutionUnitType = PngResolutionUnitType::Unknown;
  KInt32 compressionLevel = 6;
  KInt32 bitDepth = 0;  // of a channel, or of a palette index
  PngColorType colorType = PngColorType::Gray;
  PngInterlaceMethod interlaceMethod = PngInterlaceMethod::None;

  KResult Clone(HKObject* phClone) override;
  KResult FillFromImage(HKImage hImage, KUInt32 flags) override;
  KResult GetPixelFormat(KPixelFormat* pValue) const;
};
using HPngInfo = PngInfo*;
K_DECLARE_TYPE(PngInfo);

KResult PngInfoGetCompressionLevel(HPngInfo hInfo, KInt32* pValue);
KResult PngInfoSetCompressionLevel(HPngInfo hInfo, KInt32 value);  // 0 to 9

KResult PngCheckImage(HKImage hImage);  // whether a PNG file can hold it
