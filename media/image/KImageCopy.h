// Parts of images: copied, or shared with the image that they belong to.

#pragma once

#include "media/image/KImage.h"

KResult KImageCrop(HKImage hImage, KUInt32 left, KUInt32 top, KUInt32 width, KUInt32 height,
                   HKImage* phResultImage);
KResult KImageCreateFromImageRect(HKImage hSrcImage, KUInt32 left, KUInt32 top, KUInt32 width, KUInt32 height,
                                  KUInt32 flags, HKImage* phImage);  // over the same memory
