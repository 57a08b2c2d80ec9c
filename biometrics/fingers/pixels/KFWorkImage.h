// The 8-bit images that the stages of fingerprint extraction hand on to each other.
//
// Grey images go from black 0 to white 255. Binary ones hold only these two, and ridges are black.
// Orientation images hold in their low 7 bits the direction of the ridges, 128 for half a turn; their highest
// bit marks background.

#pragma once

#include <type_traits>

#include "core/base/KMemory.h"

inline constexpr KInt32 kfMaxWorkLength = 8192;  // of a side; a low resolution may ask for much more
inline constexpr KUInt8 kfRidge = 0, kfNoRidge = 255;
inline constexpr KUInt8 kfBackground = 0x80;  // in an orientation image

class KFWorkImage {
 public:
  KFWorkImage() = default;
  KFWorkImage(KFWorkImage&& other) noexcept { *this = std::move(other); }
  KFWorkImage& operator=(KFWorkImage&& other) noexcept;
  ~KFWorkImage() { KMemoryFree(pixels); }

  KInt32 Width() const { return width; }
  KInt32 Height() const { return height; }
  KInt32 Stride() const { return width; }
  KSizeType Size() const { return KSizeType(width) * KSizeType(height); }
  KUInt8* operator[](KInt32 row) { return pixels + KSSizeType(row) * width; }
  const KUInt8* operator[](KInt32 row) const { return pixels + KSSizeType(row) * width; }
  KUInt8* begin() { return pixels; }
  KUInt8* end() { return pixels + Size(); }
  const KUInt8* begin() const { return pixels; }
  const KUInt8* end() const { return pixels + Size(); }

 private:
  friend KResult KFWorkImageCreate(KInt32 width, KInt32 height, KFWorkImage* pImage);

  KInt32 width = 0, height = 0;
  KUInt8* pixels = nullptr;  // rows without gaps
};

// A rectangle of a work image, or all of it, for those who work on either.
template <class Pixel>
class KFPartOf {
 public:
  KFPartOf(Pixel* first, KInt32 pixelsToNextRow, KInt32 partWidth, KInt32 partHeight)
      : pixels(first), stride(pixelsToNextRow), width(partWidth), height(partHeight) {}
  template <class Image>
  requires(!std::is_same_v<std::remove_cvref_t<Image>, KFPartOf>) KFPartOf(Image&& image)
      : KFPartOf(image[0], image.Stride(), image.Width(), image.Height()) {}

  KInt32 Stride() const { return stride; }
  KInt32 Width() const { return width; }
  KInt32 Height() const { return height; }
  Pixel* operator[](KInt32 row) const { return pixels + KSSizeType(row) * stride; }

 private:
  Pixel* pixels;
  KInt32 stride, width, height;
};
using KFPart = KFPartOf<KUInt8>;
using KFConstPart = KFPartOf<const KUInt8>;

KResult KFWorkImageCreate(KInt32 width, KInt32 height, KFWorkImage* pImage);  // the pixels are not set

KResult KFWorkImageCopyOf(const KFWorkImage& image, KFWorkImage* pCopy);

// All images of one call have the same size.
void KFWorkImageCopy(KFWorkImage& target, const KFWorkImage& source);
void KFMaskImageBackground(KFWorkImage& image, const KFWorkImage& orientation);
