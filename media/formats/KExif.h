// What cameras write of a picture into its file: how it was held, and how large its pixels are.

#pragma once

#include <span>
#include <string>

#include "media/image/KImageRotateFlipType.h"

struct KExif {
  KImageRotateFlipType transform = KImageRotateFlipType::Unspecified;
  KSingle horzResolution = 0, vertResolution = 0;  // pixels per inch; 0: not known
};

// JPEG files put "Exif" and two zero bytes before the block, others don't: it is read with them and without,
// and written without. A damaged block says nothing.
KExif KExifRead(std::span<const KUInt8> block);
std::string KExifWrite(KSingle horzResolution, KSingle vertResolution);
