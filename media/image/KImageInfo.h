// What an image remembers of the file that it came from, and what a file is written with. Each file format
// has an info of its own, which says more.

#pragma once

#include "core/object/KExpandableObject.h"
#include "media/image/KImageFormat.h"
#include "media/image/KImageRotateFlipType.h"

using HKImage = KImage*;

// How the pixels are packed in a file, as the property "CompressionAlgorithm" of an info tells.
K_ENUM(KImageCompressionAlgorithm, "KICA", Unspecified = -1, None = 0, Wsq20 = 1, Jpeg = 2, JpegL = 3,
       JP2 = 4, JP2L = 5, Png = 6, Unknown = 255);

struct KImageInfo : KExpandableObject {
  KRef<KImageFormat> format;  // NULL: the image comes from no file
  KUInt32 width = 0, height = 0;
  KImageRotateFlipType transform = KImageRotateFlipType::Unspecified;  // what sets the stored pixels upright

  virtual KResult FillFromImage(HKImage hImage, KUInt32 flags);  // for a file that is to hold the image
  KResult Clone(HKObject* phClone) override;
};
using HKImageInfo = KImageInfo*;
K_DECLARE_TYPE(KImageInfo);

KResult KImageInfoCreateForFormat(HKImageFormat hImageFormat, HKImageInfo* phInfo);
KResult KImageInfoGetFormat(HKImageInfo hInfo, HKImageFormat* phValue);
KResult KImageInfoGetWidth(HKImageInfo hInfo, KUInt32* pValue);
KResult KImageInfoGetHeight(HKImageInfo hInfo, KUInt32* pValue);
KResult KImageInfoGetTransform(HKImageInfo hInfo, KImageRotateFlipType* pValue);
KResult KImageInfoSetTransform(HKImageInfo hInfo, KImageRotateFlipType value);
