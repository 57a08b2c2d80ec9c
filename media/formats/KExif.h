// What cameras write of a picture into its file: how it was held, and how large its pixels are.

#pragma once

#include <span>
#include <string>

#include "media/image/KImageRotateFlipType.h"

struct KExif {
  KImageRotateFlipType transform = KImageRotateFlipType::Unspecified;
  KSingle horzResolution = 0, vertResolution = 0;  // pixels per inch; 0: not known
};

inline constexpr std::string_view kExifPrefix("Exif\0\0", 6);  // before the block, in JPEG files only

KExif KExifRead(std::span<const KUInt8> block);  // with the prefix or without; a damaged block says nothing
std::string KExifWrite(KSingle horzResolution, KSingle vertResolution);  // without
