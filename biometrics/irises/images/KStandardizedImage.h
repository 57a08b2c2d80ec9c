// Evens out the light of images, as networks expect it.

#pragma once

#include "media/image/KImage.h"

// By three boxes one after the other, so that the cost doesn't grow with sigma.
KResult KImageGaussianBlur(HKImage hImage, KInt32 sigma, HKImage* phImage);
KInt32 KBoxBlurRadius(KInt32 sigma, KInt32 boxCount, KInt32 index);

enum class KLightMode {
  Plain = 0,
  Even = 1  // compared with the surroundings
};
// As many values as pixels, around 0 and with a deviation of 1. The few that are much lighter, and with even
// light those much darker, are cut off.
KResult KImageToStandardizedFloats(HKImage hImage, KLightMode mode, KSingle* arResult);
