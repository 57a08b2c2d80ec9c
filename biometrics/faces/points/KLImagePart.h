// What measures of faces see of a part of an image.

#pragma once

#include <array>
#include <cmath>

#include "core/object/KRect.h"
#include "media/image/KImage.h"

inline KRect KLWholeOf(const KImage& image) { return {0, 0, KInt32(image.width), KInt32(image.height)}; }
KRect KLClipToImage(const KRect& part, const KImage& image);  // its size is 0 where it lies outside
inline bool KLTouchesImage(const KRect& part, const KImage& image) {
  const KRect seen = KLClipToImage(part, image);
  return seen.width > 0 && seen.height > 0;
}

void KLFillRect(const KImage& image, const KRect& part, KUInt8 value);  // of 8-bit grey

// How many quarters the stored pixels have to turn to stand upright, and what is left of a roll, in degrees.
inline KInt32 KLUprightTurns(KImageRotateFlipType transform) {
  return KInt32(KImageRotateFlipTypeGetRotation(KImageRotateFlipTypeNormalize(transform)));
}
inline KSingle KLUprightRoll(KSingle roll, KImageRotateFlipType transform) {
  return std::remainder(roll + 90 * KSingle(KLUprightTurns(transform)), 360.f);
}

// The mean of each channel of an 8-bit grey or 24-bit RGB image; 0 where there is nothing.
std::array<KSingle, 3> KLMeanColor(const KImage& image, const KRect& part);

template <class Act>
void KLEachPixel(const KRect& part, Act act) {
  for (KInt32 y = part.y; y < part.y + part.height; y++)
    for (KInt32 x = part.x; x < part.x + part.width; x++) act(x, y);
}
