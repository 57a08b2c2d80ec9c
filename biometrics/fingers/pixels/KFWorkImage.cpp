#include "biometrics/fingers/pixels/KFWorkImage.h"

#include <algorithm>
#include <cstring>

KFWorkImage& KFWorkImage::operator=(KFWorkImage&& other) noexcept {
  std::swap(width, other.width);
  std::swap(height, other.height);
  std::swap(pixels, other.pixels);
  return *this;
}

KResult KFWorkImageCreate(KInt32 width, KInt32 height, KFWorkImage* pImage) {
  K_NOT_NULL(pImage);
  K_IN_RANGE(width, 0, kfMaxWorkLength);
  K_IN_RANGE(height, 0, kfMaxWorkLength);
  void* pPixels;
  K_TRY(KMemoryAllocArray(1, width * height, &pPixels));
  KMemoryFree(pImage->pixels);
  pImage->width = width;
  pImage->height = height;
  pImage->pixels = static_cast<KUInt8*>(pPixels);
  return 0;
}

KResult KFWorkImageCopyOf(const KFWorkImage& image, KFWorkImage* pCopy) {
  K_TRY(KFWorkImageCreate(image.Width(), image.Height(), pCopy));
  KFWorkImageCopy(*pCopy, image);
  return 0;
}

void KFWorkImageCopy(KFWorkImage& target, const KFWorkImage& source) {
  std::memcpy(target.begin(), source.begin(), source.Size());
}

void KFMaskImageBackground(KFWorkImage& image, const KFWorkImage& orientation) {
  std::transform(image.begin(), image.end(), orientation.begin(), image.begin(),
                 [](KUInt8 value, KUInt8 direction) { return direction & kfBackground ? kfNoRidge : value; });
}
