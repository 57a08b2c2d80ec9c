// Signatures as a pen tablet has followed them, and the pictures that they make.

#pragma once

#include "media/image/KImage.h"

struct ANPenVector {     // where the pen has moved
  KUInt16 x = 0, y = 0;  // in thousandths of an inch, y upwards
  KUInt8 pressure = 0;   // 0: above the paper

  bool operator==(const ANPenVector&) const = default;
};
K_DECLARE_TYPE(ANPenVector);

inline constexpr KUInt8 anEndOfVectors = 255;  // the pressure of the last one, which draws nothing

// At 500 pixels per inch, in grey, with a margin.
KResult SignatureDrawingDraw(const ANPenVector* pPenVectors, KInt32 count, HKImage* phImage);
