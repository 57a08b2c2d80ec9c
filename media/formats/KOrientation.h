// How pixels of a file stand to the picture that they show, as TIFF files and EXIF blocks number it.

#pragma once

#include <iterator>

#include "media/image/KImageRotateFlipType.h"

constexpr KImageRotateFlipType KTransformOfOrientation(
    KUInt32 orientation) {  // an unknown one changes nothing
  using enum KImageRotateFlipType;
  constexpr KImageRotateFlipType transforms[] = {
      None,     None, FlipX, Rotate180, Rotate180 | FlipX, Rotate90 | FlipX, Rotate90, Rotate270 | FlipX,
      Rotate270};
  return orientation < std::size(transforms) ? transforms[orientation] : None;
}
