// Cuts a turned rectangle out of an 8-bit grey image and gives it another size.

#pragma once

#include "media/image/KImage.h"

// The rectangle has its centre and half its size in source pixels, and is turned by the angle, in radians,
// from the right towards the bottom. What lies outside the image gets the background: a grey from 0 to 255,
// or with -1 what the pixels beside it suggest.
KResult KImageRotateScaleInto(HKImage hImage, HKImage hDstImage, KDouble centerX, KDouble centerY,
                              KDouble angle, KDouble halfWidth, KDouble halfHeight, KInt32 backgroundColor);
KResult KImageRotateScale(HKImage hImage, KDouble centerX, KDouble centerY, KDouble angle, KDouble halfWidth,
                          KDouble halfHeight, KInt32 backgroundColor, KUInt32 width, KUInt32 height,
                          KUInt32 flags, HKImage* phResultImage);
