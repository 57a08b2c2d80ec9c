// What a BMP file says of itself, and what one is written with.

#pragma once

#include "media/formats/bmp/BmpHeader.h"
#include "media/image/KImage.h"

struct BmpInfo final : KImageInfo {
  BmpHeader header;

  KResult CopyFrom(HKObject hSrcObject) override;
  KResult FillFromImage(HKImage hImage, KUInt32 flags) override;
};
using HBmpInfo = BmpInfo*;
K_DECLARE_TYPE(BmpInfo);

KResult BmpCheckImage(HKImage hImage);  // whether a BMP file can hold it
