// Images as wholes in other pixel formats.

#pragma once

#include "media/image/KImage.h"

KResult KImagesTypeOf(HKType* phType);

// The same image when nothing changes. Without ranges of values, those of the pixel format.
KResult KImagesConvert(HKImage hImage, KPixelFormat pixelFormat, HKArray hMinValue, HKArray hMaxValue,
                       HKImage* phDstImage);
