// What a reader says of pixels: on the image that has them, or as properties that it adds to the info when
// only that is asked for.

#pragma once

#include "media/image/KImage.h"

struct KPixelDescription {
  KPixelFormat pixelFormat;
  KImageCompressionAlgorithm compression = KImageCompressionAlgorithm::Unspecified;
  KSingle horzResolution = 0, vertResolution = 0;  // pixels per inch; 0: not known
  bool resolutionIsAspectRatio = false;

  KResult AddTo(HKImageInfo hInfo) const;
  void SetResolution(HKImage hImage) const;
};
