// Work images and the images of the media library, and what is drawn into work images.

#pragma once

#include <algorithm>
#include <cstdlib>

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

// Visits the pixels behind `from`, one a step along the longer axis, up to the one that is dx and dy away.
template <class Visit>
void KFWalkSpoke(KFPixel from, KInt32 dx, KInt32 dy, Visit visit) {
  const KInt32 width = std::abs(dx), height = std::abs(dy), steps = std::max(width, height);
  const KInt32 shorter = std::min(width, height), stepX = dx < 0 ? -1 : 1, stepY = dy < 0 ? -1 : 1;
  KFPixel at = from;
  for (KInt32 i = 0, error = steps / 2; i < steps; i++) {
    error -= shorter;
    const bool turns = error < 0;
    if (turns) error += steps;
    if (turns || width >= height) at.x += stepX;
    if (turns || width < height) at.y += stepY;
    visit(at);
  }
}
