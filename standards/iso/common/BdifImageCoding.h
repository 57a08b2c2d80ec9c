// Pictures that stand in records as files of an image format.

#pragma once

#include "media/formats/jpeg2000/Jpeg2KLayout.h"
#include "media/image/KImage.h"

struct BdifImageCoding {                                         // and what a standard asks of the files
  KResult (*getFormat)(HKImageFormat* phImageFormat) = nullptr;  // NULL: whatever the data are, to decode
  KInt32 jpegQuality = 0;
  Jpeg2KProfile jpeg2KProfile = Jpeg2KProfile::None;
  bool isJpegLossless = false, isJpeg2KLossless = false;  // the latter without a profile
};

KResult BdifImageEncode(HKImage hImage, const BdifImageCoding& coding, HKBuffer* phData);
KResult BdifImageDecode(HKBuffer hData, const BdifImageCoding& coding, KUInt32 flags, HKImage* phImage);

// Records have no place for a transform, and 16 bits for width and height: the image as it is meant.
KResult BdifImageGetUpright(HKImage hImage, HKImage* phUpright);

// In unsigned samples and one plane, without an extra channel.
KResult BdifImageGetPixelFormat(KPixelType pixelType, KInt32 bitsPerChannel, KPixelFormat* pValue);
KResult BdifImageGetPlain(HKImage hImage, KPixelFormat pixelFormat, HKImage* phPlain);  // may be the same one
KResult BdifImageCheckRange(HKImage hImage);  // of its values: records can't tell of another one
