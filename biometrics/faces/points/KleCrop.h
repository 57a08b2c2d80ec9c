// Turned parts of colour images, as the networks for faces and documents want them.

#pragma once

#include "media/image/KImage.h"

// As KImageRotateScale cuts them (media/image/KImageRotateScale.h), as a 24-bit RGB image. What lies outside
// the source continues its border, or has the fill colour: red in the lowest byte, then green and blue.
KResult KleCropRotatedColor(HKImage hImage, KDouble centerX, KDouble centerY, KDouble angle,
                            KDouble halfWidth, KDouble halfHeight, KBoolean extrapolate, KUInt32 fillColor,
                            KUInt32 width, KUInt32 height, KSizeType stride, HKImage* phResultImage);

// The same with a plane for each of the three colours.
KResult KleCropRotatedPlanes(HKImage hImage, KDouble centerX, KDouble centerY, KDouble angle,
                             KDouble halfWidth, KDouble halfHeight, KBoolean extrapolate, KUInt32 fillColor,
                             KUInt32 width, KUInt32 height, HKImage* phResultImage);
