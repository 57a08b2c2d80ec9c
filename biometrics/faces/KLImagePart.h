// What the measures of liveness see of a part of an image.

#pragma once

#include <array>

#include "core/object/KRect.h"
#include "media/image/KImage.h"

KRect KLClipToImage(const KRect& part, const KImage& image);  // its size is 0 where it lies outside

// The mean of each channel of an 8-bit grey or 24-bit RGB image; 0 where there is nothing.
std::array<KSingle, 3> KLMeanColor(const KImage& image, const KRect& part);
