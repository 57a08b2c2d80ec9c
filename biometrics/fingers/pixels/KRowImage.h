// Work images and the images of the media library, and what is drawn into work images.

#pragma once

#include "biometrics/fingers/pixels/KFPixel.h"
#include "biometrics/fingers/pixels/KFWorkImage.h"
#include "media/image/KImageResample.h"

// Copies of the pixels, from and into the top left corner of what is larger.
KResult KRowImageFromImage(KFWorkImage& dstImage, HKImage hSrcImage);
KResult KRowImageToImage(HKImage hDstImage, const KFWorkImage& srcImage);

// The same pixels: the work image has to live longer.
KResult KRowImageAsImage(KFWorkImage& srcImage, HKImage* phDstImage);

KResult KFResampleRowImage(const KFWorkImage& srcImage, KFWorkImage& dstImage,
                           KInterpolationMode interpolationMode);

// Both ends lie in the image. One that begins where it ends has no pixel.
void KRowImageDrawLine(KFPixel from, KFPixel to, KFWorkImage& image, KUInt8 value);

// Darkens a disc, as far as its spokes reach, to the value or below.
void KFDrawDisc(KFWorkImage& image, KUInt8 value, KFPixel center, KInt32 radius);
