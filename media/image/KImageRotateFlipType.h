// How an image stands to the one that is meant: quarter turns clockwise, then flips.

#pragma once

#include "core/base/KEnum.h"

K_ENUM_SET(KImageRotateFlipType, "KIRFT", RotateNone = 0, Rotate90 = 1, Rotate180 = 2, Rotate270 = 3,
           FlipNone = 0, FlipX = 4, FlipY = 8, FlipXY = 12, None = 0, Unspecified = -1);
K_ENUM(KImageRotateFlipType_Alternative, "KIRFT", RotateNoneFlipNone = 0, Rotate90FlipNone = 1,
       Rotate180FlipNone = 2, Rotate270FlipNone = 3, RotateNoneFlipX = 4, Rotate90FlipX = 5,
       Rotate180FlipX = 6, Rotate270FlipX = 7, RotateNoneFlipY = 8, Rotate90FlipY = 9, Rotate180FlipY = 10,
       Rotate270FlipY = 11, RotateNoneFlipXY = 12, Rotate90FlipXY = 13, Rotate180FlipXY = 14,
       Rotate270FlipXY = 15, Unspecified = -1);

constexpr bool KImageRotateFlipTypeIsValid(KImageRotateFlipType value) { return KUInt32(value) < 16; }
constexpr bool KEnumIsValid(KImageRotateFlipType value) {
  return KImageRotateFlipTypeIsValid(value) || value == KImageRotateFlipType::Unspecified;
}

KResult KImageRotateFlipTypeCreate(KImageRotateFlipType rotate, KImageRotateFlipType flip,
                                   KImageRotateFlipType* pValue);

// The parts of a value; an unspecified one has none.
constexpr KImageRotateFlipType KImageRotateFlipTypeGetRotation(KImageRotateFlipType value) {
  return value == KImageRotateFlipType::Unspecified ? KImageRotateFlipType::None
                                                    : value & KImageRotateFlipType::Rotate270;
}
constexpr KImageRotateFlipType KImageRotateFlipTypeGetFlip(KImageRotateFlipType value) {
  return value == KImageRotateFlipType::Unspecified ? KImageRotateFlipType::None
                                                    : value & KImageRotateFlipType::FlipXY;
}

// The same change of an image with at most one quarter turn, and with at most a flip in X.
constexpr KImageRotateFlipType KImageRotateFlipTypeReduce(KImageRotateFlipType value) {
  if (value == KImageRotateFlipType::Unspecified) return KImageRotateFlipType::None;
  return KHas(value, KImageRotateFlipType::Rotate180) ? KImageRotateFlipType(KInt32(value) ^ 14) : value;
}
constexpr KImageRotateFlipType KImageRotateFlipTypeNormalize(KImageRotateFlipType value) {
  if (value == KImageRotateFlipType::Unspecified) return KImageRotateFlipType::None;
  return KHas(value, KImageRotateFlipType::FlipY) ? KImageRotateFlipType(KInt32(value) ^ 14) : value;
}
