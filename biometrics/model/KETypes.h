// The words of iris recognition.

#pragma once

#include "core/base/KEnum.h"

K_ENUM(KEPosition, "KEP", Unknown = 0, Right = 1, Left = 2, Both = 3);
K_ENUM(KEImageType, "KEIT", Uncropped = 1, Vga = 2, Cropped = 3, CroppedAndMasked = 7);

constexpr bool KEPositionIsValid(KEPosition value) { return KEnumIsValid(value); }
constexpr bool KEPositionIsBoth(KEPosition value) { return value == KEPosition::Both; }
constexpr bool KEPositionIsEye(KEPosition value) {
  return KEPositionIsValid(value) && !KEPositionIsBoth(value);
}
KResult KEPositionIsSupported(KEPosition value, const KEPosition* arSupportedPositions, KInt32 count,
                              KBoolean* pResult);
