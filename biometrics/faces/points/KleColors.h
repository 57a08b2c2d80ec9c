// The pixels of 24-bit colour images, which may have a plane for each colour.

#pragma once

#include <algorithm>

#include "media/image/KImage.h"

inline constexpr KPixelFormat kpfRgb8UPlanes{0x10303003};

struct KleHsv {
  KUInt8 hue, saturation, value;  // the hue in steps of two degrees
};

inline bool KleIsInColors(const KImage& image) {  // of any format
  return KPixelFormatGetPixelType(image.pixelFormat) == KPixelType::Rgb;
}

struct KleColors {
  const KImage& image;

  static bool AreIn(const KImage& image) {
    return image.pixelFormat == kpfRgb8U || image.pixelFormat == kpfRgb8UPlanes;
  }
  // What was made of a grey photo has none that tell anything.
  static bool AreIn(const KImage& token, const KImage& photo) { return AreIn(token) && KleIsInColors(photo); }

  KUInt8& At(KInt32 x, KInt32 y, KInt32 channel) const {
    return image.planeCount == 1 ? image.Row(KUInt32(y))[3 * x + channel] : image.Row(KUInt32(y), channel)[x];
  }

  KleHsv HsvAt(KInt32 x, KInt32 y) const {
    const KInt32 red = At(x, y, 0), green = At(x, y, 1), blue = At(x, y, 2);
    const auto [min, max] = std::minmax({red, green, blue});
    const KDouble range = max - min;
    if (range == 0) return {0, 0, KUInt8(max)};
    KDouble hue = max == red     ? 60 * (green - blue) / range
                  : max == green ? 60 * (blue - red) / range + 120
                                 : 60 * (red - green) / range + 240;
    if (hue < 0) hue += 360;
    return {KUInt8(hue / 2), KUInt8(255 * range / max), KUInt8(max)};
  }
};
