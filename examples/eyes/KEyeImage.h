// Drawn eyes as iris recognition takes them.

#pragma once

#include "biometrics/irises/segmentation/KEIrisEye.h"
#include "biometrics/irises/segmentation/KEIrisParams.h"
#include "examples/eyes/KDrawnEye.h"
#include "media/image/KImage.h"

struct KEyeImage {
  KRef<KImage> image, covered;  // in 8-bit grey
  KEIrisEye eye;                // with the points of its edges
};

KResult KEyeImageCreate(const KDrawnEye& drawn, KEyeImage* pImage);
KResult KEyeImageEncode(const KEyeImage& image, KTemplateSize size, HKERecord* phRecord);
