// What an image remembers of the file that it came from, and what a file is written with. Each file format
// has an info of its own, which says more.

#pragma once

#include "core/object/KObject.h"
#include "media/image/KImageRotateFlipType.h"

struct KImage;
using HKImage = KImage*;

struct KImageInfo : KObject {
  KUInt32 width = 0, height = 0;
  KImageRotateFlipType transform = KImageRotateFlipType::Unspecified;  // what sets the stored pixels upright
};
using HKImageInfo = KImageInfo*;
K_DECLARE_TYPE(KImageInfo);

KResult KImageInfoGetWidth(HKImageInfo hInfo, KUInt32* pValue);
KResult KImageInfoGetHeight(HKImageInfo hInfo, KUInt32* pValue);
KResult KImageInfoGetTransform(HKImageInfo hInfo, KImageRotateFlipType* pValue);
KResult KImageInfoSetTransform(HKImageInfo hInfo, KImageRotateFlipType value);
